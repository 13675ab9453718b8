import { readFileSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { openTerminal } from "./vault"
import { until } from "./wait"

/** Output that a hostile host may print, as arguments for `printf`. */
const output = [
  ...[..."STLMIZb"].map((final) => `x\\033[2147483647${final}`),
  "\\033[99999S%.0s\\033[99999T%.0s", // repeated for each argument of `printf`
  "\\033c%.0s",
  "e%.0s\\314\\201%.0s\\314\\201%.0s",
  "%.0s" + "\\314\\201".repeat(40),
  "\\033]4;1;#123456\\a%.0s",
]
/** The same as a file. */
const longSequences = [
  `0;${"a@".repeat(200_000)}`,
  `4${";1;#123".repeat(200_000)}`,
  ...Array<string>(50_000).fill("4;1;#123"),
]

test.concurrent("the window stays responsive whatever a host prints", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.run(`
    window.longest = 0
    let last = performance.now()
    setInterval(() => {
      const now = performance.now()
      window.longest = Math.max(window.longest, now - last)
      last = now
    }, 10)
  `)
  const file = join(server.folder, "sequences")
  writeFileSync(file, longSequences.map((text) => `\x1b]${text}\x07`).join(""))
  const commands = [...output.map((text) => `printf '${text}' {1..3000}`), `cat ${file}`]
  for (const [index, command] of commands.entries()) {
    await app.strike(`${command}; printf '\\nround %s\\n' ${index}`, [keys.enter])
    await app.sees(`round ${index}\n`)
  }
  expect(await app.run("return window.longest")).toBeLessThan(1000)
})

test.concurrent("a terminal stays usable when a file asks for 200,000 replies", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const file = join(server.folder, "queries")
  writeFileSync(file, "\x1b[c".repeat(200_000))
  await app.strike(`cat ${file}`, [keys.enter])
  await until("the shell never responded", async () => {
    await app.strike([keys.control, "c"], "clear; echo $((6 * 7)) things", [keys.enter])
    const state = await app.text()
    return { done: /^42 things/m.test(state), state: state.slice(0, 1000) }
  })
})

test.concurrent("the middle button pastes the selection, and not the clipboard", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server) // by way of the clipboard, which still holds the private key
  await app.strike("clear; echo chosen; cat", [keys.enter])
  await app.sees(/chosen\n/)
  const [x, y] = await app.run<[number, number]>(`
    const line = [...document.querySelectorAll(".xterm-rows > div")].find((row) => row.innerText.trim() === "chosen")
    const { x, y } = line.getBoundingClientRect()
    return [Math.round(x) + 12, Math.round(y) + 8]
  `)
  app.xdotool("mousemove", x, y, "click", "--repeat", 2, "--delay", 60, 1)
  app.xdotool("mousemove", 400, 400, "click", 2)
  await app.sees(/chosen\s+chosen/)
  expect(await app.text()).not.toContain("PRIVATE")

  // Includes text that was only reached by scrolling.
  await app.strike([keys.control, "c"], "clear; seq 400", [keys.enter])
  await app.sees(/400\n/)
  app.xdotool("mousemove", 400, 400, "mousedown", 1, "mousemove", 400, 300, "mousemove", 400, 1)
  await until("the drag doesn't scroll to the first line", async () => {
    const state = await app.run<string>(`return document.querySelector(".xterm-rows > div").innerText.trim()`)
    return { done: state === "1", state }
  })
  app.xdotool("mouseup", 1)
  const selected = await app.run<string>(`return document.querySelector(".xterm-helper-textarea").value`)
  expect(selected).toMatch(/^1\n2\n/)
})

test.concurrent("a middle click that a program takes pastes only with Shift", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  // The program is told of clicks, and shows what it receives.
  await app.strike("clear; printf '\\033[?1000;1006h'; echo chosen; cat -v", [keys.enter])
  await app.sees(/chosen\n/)
  const [x, y] = await app.run<[number, number]>(`
    const line = [...document.querySelectorAll(".xterm-rows > div")].find((row) => row.innerText.trim() === "chosen")
    const { x, y } = line.getBoundingClientRect()
    return [Math.round(x) + 12, Math.round(y) + 8]
  `)
  app.xdotool("keydown", "shift", "mousemove", x, y)
  app.xdotool("click", "--repeat", 2, "--delay", 60, 1, "keyup", "shift")
  app.xdotool("mousemove", 400, 400, "click", 2)
  await app.strike([keys.enter])
  await app.sees(/\^\[\[<1;/)
  expect((await app.text()).match(/chosen/g)).toHaveLength(1)
  app.xdotool("keydown", "shift", "click", 2, "keyup", "shift")
  await app.sees(/chosen[^]*chosen/)
})

test.concurrent("typed and pasted text goes only to the visible tab or field", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server) // by way of the clipboard, which still holds the private key

  // Tab moves within the search field, even with another shell beside it.
  await app.strike([keys.control, keys.shift, "r"])
  await app.sees(/[$#]\s[^]*[$#]\s*$/)
  await app.strike([keys.control, keys.shift, "f"], keys.tab, keys.tab, keys.tab, "here")
  expect(await app.run("return document.querySelector('.find input').value")).toBe("here")
  await app.strike(keys.escape)

  // The middle button closes a tab, and pastes nothing into the other one.
  await app.strike([keys.control, keys.shift, "t"])
  await app.sees("New tab")
  await app.strike([keys.alt, "1"])
  const [x, y] = await app.run<[number, number]>(`
    const { x, y } = document.querySelectorAll("[data-tab]")[1].getBoundingClientRect()
    return [screenX + x + 30, screenY + y + 18]
  `)
  app.xdotool("mousemove", x, y, "click", 2)
  await until("the tab is still there", async () => {
    const state = await app.text()
    return { done: !state.includes("New tab"), state }
  })
  await app.strike("echo $((6 * 7)) things", [keys.enter])
  await app.sees(/^42 things/m)
  expect(await app.text()).not.toMatch(/PRIVATE|Paste|possibilities/)

  // Text that is typed on a question's buttons answers nothing, until the user pauses.
  const wait = (time: number) => new Promise((resolve) => setTimeout(resolve, time))
  await app.strike([keys.control, keys.shift, "l"])
  await app.sees("Lock vault?")
  await wait(700)
  await app.strike("correct horse", keys.enter)
  await wait(1200)
  expect(await app.text()).toContain("Lock vault?")
  await app.strike(keys.enter, "# for the host")
  await app.sees("# for the host")
  expect(await app.text()).not.toMatch(/Lock vault|horse/)
})

test.concurrent("pasting removes control characters, and asks before several lines", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const paste = async (text: string) => {
    await app.run("await __VOSTEL__.invoke('clipboard-manager.write_text', { text: args[0] })", text)
    await app.strike([keys.control, keys.shift, "v"])
  }

  await paste("echo safe\x1b[201~\recho run; #")
  await app.sees("echo safe[201~")
  expect(await app.text()).not.toMatch(/^run/m)

  await app.strike([keys.control, "c"])
  await app.sees(/\^C\n.*[$#]\s*$/)
  await app.strike("clear; echo cat hears; cat -v", [keys.enter])
  await app.sees(/^cat hears\n/m)
  // Time stands still in the page, since Enter may take long on a busy computer.
  await app.run("const now = performance.now(); performance.now = () => now")
  await paste("one\x03\x9b\ntwo")
  await app.sees("Paste 2 lines?")
  await app.strike(keys.enter) // ignored: too soon after the question appeared
  await app.sees("Paste 2 lines?")
  await app.run("delete performance.now")
  await app.answer("Paste")
  await app.sees(/one\s+two/)
  expect(await app.text()).not.toMatch(/one\^C/)
})

/** Returns the oldest process that draws pages, which belongs to the first window. */
function pageProcess({ home }: App): number {
  const read = (pid: string, file: string) => {
    try {
      return readFileSync(`/proc/${pid}/${file}`, "utf8")
    } catch {
      return "" // the process has ended meanwhile
    }
  }
  const pids = readdirSync("/proc").filter(
    (pid) => read(pid, "comm").startsWith("WebKitWebProc") && read(pid, "environ").includes(home),
  )
  return Math.min(...pids.map(Number))
}

test.concurrent(
  "when the page's process ends while a line is typed, the host gets only the beginning of that line",
  async () => {
    await using server = await Sshd.start()
    await using app = await App.start()
    await openTerminal(app, server)
    const file = join(server.folder, "typed")
    await app.strike(`clear; echo cat hears; cat > ${file}`, [keys.enter])
    await app.sees(/^cat hears\n/m)

    // WebDriver can't reach the page after this.
    const line = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJ"
    app.xdotool("type", "--delay", 20, line.slice(0, 9))
    process.kill(pageProcess(app), "SIGKILL")
    app.xdotool("type", "--delay", 60, `${line.slice(9)}\n`)
    const typed = () => readFileSync(file, "utf8")
    await until("the terminal never took keys again", async () => {
      app.xdotool("sleep", 0.6, "key", "Return", "type", "1\n")
      return { done: typed().includes("\n1\n"), state: typed() }
    })
    const [begun] = typed().split(/[1\n]/)
    expect(line.startsWith(begun!), begun).toBe(true)
  },
)
