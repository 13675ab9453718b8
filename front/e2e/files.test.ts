import { execFileSync } from "node:child_process"
import { existsSync, mkdirSync, readFileSync, readdirSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd, farAway } from "./sshd"
import { openTerminal } from "./vault"
import { until } from "./wait"

const becomes = (what: string, is: () => boolean) =>
  until(`${what} didn't happen`, async () => ({ done: is(), state: "" }))

const becomesTrue = (app: App, condition: string) =>
  until(`${condition} never became true`, async () => ({
    done: await app.run<boolean>(`return !!(${condition})`),
    state: "",
  }))

test.concurrent("the file list opens in the terminal's folder and changes the host's files", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const shop = join(server.folder, "shop")
  mkdirSync(join(shop, "public"), { recursive: true })
  writeFileSync(join(shop, "public", "index.html"), "<h1>Lamps</h1>")
  const hurts = Buffer.from(`${shop}/it's "a" \n \xff `, "latin1")
  for (const file of ["notes.txt", "draft.txt", hurts])
    writeFileSync(typeof file === "string" ? join(shop, file) : file, "hello")

  mkdirSync(join(shop, "many"))
  for (let index = 0; index < 99; index++) writeFileSync(join(shop, "many", `file ${index}`), "")
  symlinkSync("releases/42", join(shop, "current"))
  execFileSync("tar", ["czf", join(shop, "site.tar.gz"), "public"], { cwd: shop })

  await openTerminal(app, server)
  await app.strike(`cd ${shop}`, [keys.enter])
  await app.strike([keys.control, keys.shift, "o"])
  await app.sees("notes.txt")

  await app.strike("typo", keys.enter, "pub", keys.enter) // opens nothing
  await app.strike(keys.escape, "pub", keys.enter)
  await app.sees("index.html")
  await app.strike(keys.backspace)
  await app.sees("notes.txt")

  await app.strike("site", keys.enter)
  await app.sees("public/index.html")
  await app.answer("Extract here")
  await becomes("the extraction", () => existsSync(join(shop, "site/public/index.html")))
  await app.sees(/site\s*\//)

  await app.strike("curr")
  await app.sees(/current\s*→\s*releases\/42/)

  await app.strike(keys.escape, "notes", keys.f2) // Escape begins another name
  await app.strike("read me", keys.enter) // replaces the name without its extension
  await app.sees("read me.txt")
  expect(readdirSync(shop)).toContain("read me.txt")

  // A name that is being typed stays when its row leaves the visible part, as when other files arrive, and while
  // another tab is shown.
  await app.strike(keys.escape, "many", keys.enter)
  await app.sees("file 0")
  await app.strike("file 98", keys.f2, "still ")
  await app.run("document.querySelector('[data-side=remote] .rows').scrollTop = 0")
  await app.sees("file 0")
  await app.strike([keys.alt, "1"])
  await becomesTrue(app, "!document.querySelector('.files')")
  await app.strike([keys.alt, "2"])
  await app.sees("file 97")
  await app.strike("whole", keys.enter)
  await becomes("the new name", () => existsSync(join(shop, "many", "still whole")))
  await app.strike(keys.backspace)
  await app.sees("read me.txt")

  await app.strike("draft", keys.remove)
  await app.sees("Deletes one file on 127.0.0.1")
  await app.answer("Delete")
  await becomes("the deletion", () => !existsSync(join(shop, "draft.txt")))

  await app.strike("it's", keys.f5)
  const copy = Buffer.concat([Buffer.from(`${app.home}/`), hurts.subarray(shop.length + 1)])
  await becomes("the copy", () => existsSync(copy))
  expect(readFileSync(copy, "utf8")).toBe("hello")
  await app.sees(/it's[^]*many/) // also in this computer's list
  await app.strike(keys.tab, "it's", keys.remove)
  await app.answer("Move to trash")
  await becomes("the deletion", () => !existsSync(copy))
  expect(readdirSync(join(app.home, ".local/share/Trash/files")).length).toBe(1)
  await app.strike(keys.tab)

  server.drop()
  await app.sees("Reconnect")
  await app.strike("read", keys.enter) // was meant for the file
  await new Promise((resolve) => setTimeout(resolve, 1100))
  await app.sees("Disconnected")
  await app.strike(keys.enter)
  await app.sees(/read me.txt(?![^]*Reconnect)[^]*Copied to this computer[^]* at \d\d:\d\d/)

  await app.strike("read me", keys.f4)
  await app.sees("hello")

  for (let file = 0; file < 100; ++file) writeFileSync(join(shop, `image ${file}`), "\0")
  await app.strike([keys.alt, "2"])
  await app.sees("image 99")
  const rows = "document.querySelector('[data-side=remote] .rows')"
  const height = await app.run<number>(`${rows}.scrollTop = 500; return ${rows}.scrollHeight`)
  writeFileSync(join(shop, "an image of another program"), "")
  await app.run("window.dispatchEvent(new Event('focus'))")
  await becomesTrue(app, `${rows}.scrollHeight > ${height}`)
  expect(await app.run(`return ${rows}.scrollTop`)).toBe(500)

  // A double click is for the row under the first click, whatever has come there since.
  const name = await app.run<string>(`
    const [first, other] = document.querySelectorAll("[data-side=remote] .row")
    const press = (row, type, detail) => row.dispatchEvent(new MouseEvent(type, { detail, bubbles: true }))
    press(first, "mousedown", 1)
    press(other, "mousedown", 2)
    press(other, "dblclick", 2)
    return first.querySelector(".beginning").textContent`)
  await app.sees(`Open ${name} on this computer?`)
})

test.concurrent("files are moved with the mouse and with Ctrl+X, and replace nothing", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const shop = join(server.folder, "shop")
  const old = join(shop, "old")
  mkdirSync(old, { recursive: true })
  for (const file of ["a.txt", "b.txt", "c.txt"]) writeFileSync(join(shop, file), "new")
  writeFileSync(join(old, "c.txt"), "old")

  type Point = [x: number, y: number]
  const row = (name: string) =>
    app.run<Point>(
      `const rows = [...document.querySelectorAll("[data-side=remote] .row")]
      const { x, y } = rows.find((row) => row.textContent.startsWith(args[0])).getBoundingClientRect()
      return [screenX + x + 30, screenY + y + 12]`,
      name,
    )
  /** Returns the end of a folder's name in the path. */
  const inPath = (folder: string) =>
    app.run<Point>(
      `const field = document.querySelector("[data-side=remote] [data-path]")
      const text = document.createElement("canvas").getContext("2d")
      text.font = getComputedStyle(field).font
      const path = field.value.slice(0, field.value.lastIndexOf(args[0]) + args[0].length)
      const { x, y } = field.getBoundingClientRect()
      return [screenX + x + 6 + text.measureText(path).width - field.scrollLeft, screenY + y + 10]`,
      folder,
    )
  const drag = async ([fromX, fromY]: Point, [x, y]: Point) => {
    app.xdotool("mousemove", fromX, fromY, "mousedown", 1, "sleep", 0.1, "mousemove", fromX + 10, fromY + 2)
    app.xdotool("sleep", 0.1, "mousemove", Math.round(x), Math.round(y))
    await becomesTrue(app, "document.querySelector('.drop-area')")
    app.xdotool("mouseup", 1)
  }

  await openTerminal(app, server)
  await app.strike(`cd ${shop}`, [keys.enter])
  await app.strike([keys.control, keys.shift, "o"])
  await app.sees("a.txt")
  await drag(await row("a.txt"), await row("old"))
  await becomes("the move into a folder", () => existsSync(join(old, "a.txt")))

  // After a double click, the mouse drags nothing.
  const [x, y] = await row("old")
  app.xdotool("mousemove", x, y, "click", "--repeat", 2, 1)
  await becomesTrue(app, "document.querySelector('[data-side=remote] [data-path]').value.endsWith('/old')")
  app.xdotool("mousemove", 200, y)
  await becomesTrue(app, "document.querySelector('[data-side=local]').matches(':hover')")
  expect(await app.run("return document.querySelector('.drop-area')")).toBe(null)
  await app.strike(keys.backspace)
  await app.sees("b.txt")

  const isCut = "document.querySelectorAll('.is-cut').length"
  await app.strike("b.txt", [keys.shift, keys.down], [keys.control, "x"])
  await becomesTrue(app, `${isCut} === 2`)
  await app.strike(keys.escape)
  await becomesTrue(app, `${isCut} === 0`)
  await app.strike([keys.control, "x"], "old", keys.enter)
  await becomesTrue(app, "document.querySelector('[data-side=remote] [data-path]').value.endsWith('/old')")
  await app.strike([keys.control, "v"])
  await app.sees("“c.txt” already exists in “old”.")
  expect(readdirSync(shop)).toEqual(["c.txt", "old"])
  expect(readFileSync(join(old, "c.txt"), "utf8")).toBe("old")

  await drag(await row("b.txt"), await inPath("shop"))
  await becomes("the move out of the folder", () => existsSync(join(shop, "b.txt")))

  server.drop()
  await app.sees("Reconnect")
  await app.strike([keys.control, "l"], shop, keys.enter)
  await app.press("Reconnect Enter")
  await app.sees(/old[^]*b.txt/)
})

test.concurrent("keys wait for the folder or the file that they are for", async () => {
  await using server = await Sshd.start()
  await using far = await farAway(server.port, 75)
  await using app = await App.start()
  const shop = join(server.folder, "shop")
  mkdirSync(join(shop, "public"), { recursive: true })
  writeFileSync(join(shop, "config"), "old")
  writeFileSync(join(shop, "public", "config"), "new")
  const { user, key } = server

  await openTerminal(app, { user, key, port: far.port })
  await app.strike(`cd ${shop}`, [keys.enter])
  await app.strike([keys.control, keys.shift, "o"], "pub", keys.enter, "conf", keys.f5)
  const copy = join(app.home, "config")
  await becomes("the copy", () => existsSync(copy))
  expect(readFileSync(copy, "utf8")).toBe("new")

  await app.strike(keys.backspace, "pub", keys.enter, [keys.control, "l"], "..", keys.enter, "conf", keys.f2)
  await app.strike("settings", keys.enter, keys.f4, "very ", [keys.control, "s"])
  const settings = join(shop, "settings")
  await becomes("the change", () => existsSync(settings) && readFileSync(settings, "utf8") === "very old")

  await app.strike([keys.alt, "2"])
  await app.sees("public")
  await app.strike("pub", keys.enter)
  await becomesTrue(app, "document.querySelector('[data-side=remote] [data-path]').value.endsWith('/public')")
  await app.strike(keys.f4, [keys.alt, "1"])
  await app.sees("config") // the tab of its editor, behind the terminal
  await app.strike("touch here", keys.enter)
  await becomes("the command", () => existsSync(join(shop, "here")))
})

test.concurrent("what was entered in a question is still there after a look at another tab", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  writeFileSync(join(server.folder, "notes.txt"), "")
  await openTerminal(app, server)
  await app.strike(`cd ${server.folder}`, [keys.enter])
  await app.strike([keys.control, keys.shift, "o"])
  await app.sees("notes.txt")
  await app.strike("notes")
  await app.press("Menu")
  await app.press("Permissions")
  const field = "Permissions as an octal number"
  await app.sees("Permissions for notes.txt")
  app.xdotool("sleep", 0.6) // questions ignore keys at first
  // As a user replaces it: the driver's own command doesn't tell the page, which may restore the old text meanwhile.
  await app.run(`document.querySelector("input[aria-label='${field}']").select()`)
  await app.strike("75")
  await app.press("Home")
  await app.sees("New host")
  await app.strike([keys.alt, "2"])
  await app.sees("Permissions for notes.txt")
  expect(await app.run(`return document.querySelector("input[aria-label='${field}']").value`)).toBe("75")
})
