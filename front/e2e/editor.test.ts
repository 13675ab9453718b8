import { execFileSync } from "node:child_process"
import { readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd, farAway } from "./sshd"
import { createVault, openTerminal } from "./vault"
import { until } from "./wait"

/** Opens a file on the server in a tab, as the file list does. */
const edit = (app: App, path: string) =>
  app.run(
    `
    const invoke = __VOSTEL__.invoke
    const { tabs } = await invoke("session_get_state")
    const { hostId, metadata } = Object.values(tabs)[0]
    const input = { hostEntryId: hostId, connectionId: crypto.randomUUID() }
    const { sessionId } = await invoke("sftp_open_session", { input })
    const config = {
      title: args[0].split("/").at(-1), tabType: "file-editor", status: "connected", hostId,
      metadata: { ...metadata, remotePath: args[0], fileSessionId: sessionId },
    }
    const { id } = await invoke("session_create_tab", { windowId: null, config })
    await invoke("session_set_active_tab", { windowId: null, tabId: id })
  `,
    path,
  )

test("a file on a host's new server opens beside the same one on the old server", async () => {
  await using server = await Sshd.start()
  await using moved = await Sshd.start()
  writeFileSync(join(moved.folder, "key.pub"), readFileSync(join(server.folder, "key.pub")))
  await using app = await App.start()
  await openTerminal(app, server)
  writeFileSync(join(server.folder, "notes.txt"), "mine")
  const openNotes = async () => {
    await app.strike([keys.alt, "1"], [keys.control, keys.shift, "o"])
    await app.sees(/Modified[^]*Modified[^]*\d\d:\d\d/)
    await app.strike([keys.control, "l"], [keys.control, "a"], server.folder, keys.enter)
    await app.sees("notes.txt\n")
    await app.strike("notes", keys.enter)
    await app.sees("Line 1, column 1")
  }
  await openNotes()

  await app.strike([keys.control, keys.shift, "h"], keys.f2)
  await app.sees("Jump hosts")
  await app.type("Address", `${server.user}@127.0.0.1:${moved.port}`)
  await app.press("Save")
  await app.sees(`127.0.0.1:${moved.port}`)
  await openNotes()
  await app.sees(`notes.txt on 127.0.0.1:${moved.port}`)
})

test("with a Russian keyboard, Ctrl+C interrupts a program, and Ctrl+A selects a whole file", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("sleep 1000", keys.enter)
  execFileSync("setxkbmap", ["-display", app.display, "ru"])
  const key = { a: 38, s: 39, c: 54 } // by their place
  app.xdotool("key", `ctrl+${key.c}`)
  await app.sees("^C")

  const path = join(server.folder, "long.txt")
  writeFileSync(path, "line\n".repeat(5000))
  await edit(app, path)
  await app.sees("Line 1, column 1")
  app.xdotool("key", `ctrl+${key.a}`, "Delete", `ctrl+${key.s}`)
  await until("the file isn't empty", async () => {
    const state = readFileSync(path, "utf8").slice(0, 100)
    return { done: state === "", state }
  })
})

test("unsaved text survives a reload and a change of the file on the host", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const path = join(server.folder, "tool.py")
  writeFileSync(path, "import os\r\n\r\nos.exit(1)")
  await edit(app, path)
  await app.sees("os.exit")
  await app.strike("# Mine", [keys.alt, "1"])
  await app.sees(/[$#]\s*$/)
  await app.strike([keys.alt, "2"])
  await app.sees("os.exit")
  await app.strike(keys.enter) // at the old cursor position
  await app.sees("unsaved")

  writeFileSync(path, "# Theirs\r\n")
  await app.strike([keys.control, "s"])
  await app.sees("tool.py was also changed on 127.0.0.1")
  await app.answer("Don’t save")
  await app.sees("Changed on 127.0.0.1")
  await app.reload()
  await app.sees(/# Mine\n+import os/)
  expect(readFileSync(path, "utf8")).toBe("# Theirs\r\n")

  await app.strike([keys.control, "s"])
  await app.answer("Replace")
  await until("it was never saved", async () => {
    const state = await app.text()
    return { done: !/unsaved|needs input/.test(state), state }
  })
  expect(readFileSync(path, "utf8")).toBe("# Mine\r\nimport os\r\n\r\nos.exit(1)")

  const saveAndClose = async () => {
    await app.strike([keys.control, keys.shift, "w"])
    await app.answer("Save and close")
  }
  await app.strike("# Last words")
  writeFileSync(path, "# Theirs\r\n")
  await saveAndClose()
  await app.answer("Don’t save")
  await app.sees("Last words")
  app.xdotool("mousemove", 640, 400, "key", "ctrl+s", "type", "--delay", 60, " that take\na while to type")
  await app.sees("tool.py was also changed on 127.0.0.1")
  await saveAndClose() // while the question is open
  await app.answer("Replace")
  await app.sees(/[$#]\s*$/)
  expect(readFileSync(path, "utf8")).toContain("# Last words that take\r\na while to type")
})

test("text typed at the end of a long line lands there, and is saved before its tab closes", async () => {
  await using server = await Sshd.start()
  await using far = await farAway(server.port, 75)
  await using app = await App.start()
  await openTerminal(app, { user: server.user, key: server.key, port: far.port })
  const path = join(server.folder, "lamps.csv")
  const line = "lamp,".repeat(4000)
  writeFileSync(path, line)
  await edit(app, path)
  await app.sees("lamp,lamp")
  await app.strike(keys.end, "new", [keys.control, "s"])
  await until("it was never saved", async () => {
    const state = await app.text()
    return { done: readFileSync(path, "utf8") !== line && !state.includes("unsaved"), state }
  })
  expect(readFileSync(path, "utf8").slice(-8)).toBe("lamp,new")

  await app.strike("er", [keys.control, "s"], [keys.control, keys.shift, "w"], "# for the host")
  await app.sees(/[$#] # for the host\s*$/)
  await until("the tab never closed", async () => {
    const state = await app.text()
    return { done: !state.includes("lamps.csv"), state }
  })
  expect(readFileSync(path, "utf8").slice(-10)).toBe("lamp,newer")
})

test("text typed while a tab moves to another window stays in its file", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ size: "1900x1100", hasManager: true })
  await openTerminal(app, server)
  await app.strike("cat", [keys.enter])
  await app.sees(/cat\s*$/)
  const path = join(server.folder, "notes")
  writeFileSync(path, "the end")
  await edit(app, path)
  await app.sees("the end")
  await app.strike("discarded")
  await app.press("Menu")
  await app.press("Reload")
  await app.answer("Reload")
  await app.sees(/\nthe end/)
  await app.strike(keys.left.repeat("the end".length), "begun, ")
  await app.sees("unsaved")
  // Keys wait until the page has processed the previous one; the change of the focus doesn't. So keep the page busy.
  await app.run("setInterval(() => { for (const end = performance.now() + 50; performance.now() < end; ); })")
  app.xdotool("key", "ctrl+shift+n", "type", "--delay", 40, "typed on while the new window opens, ")
  await app.turnToOther()
  await app.sees("begun, typed on while the new window opens, the end")

  await app.press("Menu")
  await app.press("Move to main window")
  app.xdotool("type", "--delay", 40, "and back again, ")
  await app.turnTo(null)
  await app.sees("begun, typed on while the new window opens, and back again, the end")
  await app.strike([keys.alt, "1"])
  await app.sees(/cat\s*$/)
})

test("Find and Replace stay open while another tab is shown, and no notice covers them", async () => {
  await using app = await App.start()
  await createVault(app)
  const path = join(app.home, "notes")
  writeFileSync(path, "port 1, port 2")
  const metadata = { localCurrentDirectory: path }
  const config = { title: "notes", tabType: "file-editor", status: "connected", metadata }
  await app.run("await __VOSTEL__.invoke('session_create_tab', { windowId: null, config: args[0] })", config)
  await app.press("notes")
  await app.sees("port 2")
  await app.strike([keys.control, "h"], "port", keys.tab, keys.tab, "door")
  await app.press("Home")
  await app.sees("No hosts yet")
  await app.press("notes")
  await app.press("Replace all")
  await app.sees("door 1, door 2")

  const watch = { watchId: "1", sessionId: "1", localPath: "/a/b.txt", remotePath: "/b.txt" }
  const event = { event: "sftp://file-watcher-kept", payload: { ...watch, hasChanges: true } }
  await app.run("await __VOSTEL__.invoke('event.emit', args[0])", event)
  await app.sees("b.txt")
  const overlap = await app.run<number>(`
    const rectangle = (selector) => document.querySelector(selector).getBoundingClientRect()
    return rectangle(".find").bottom - rectangle(".question").top`)
  expect(overlap).toBeLessThan(0)
})
