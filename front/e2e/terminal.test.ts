import { writeFileSync } from "node:fs"
import { join } from "node:path"

import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault, openTerminal, password, unlock } from "./vault"
import { until } from "./wait"

test.concurrent("a new vault connects to a host, and warns when the host key has changed", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("echo $((6 * 7)) things", [keys.enter])
  await app.sees("42 things")
  await app.strike([keys.control, keys.shift, "f"], "THINGS")
  await app.sees("2 of 2")
  await app.strike(keys.escape, "exit 3", [keys.enter])
  await app.sees("The shell exited with status 3.")

  await server.restart()
  app.xdotool("sleep", 0.6) // ignored if it came too soon after the end
  await app.strike(keys.enter)
  await app.sees("The host key of 127.0.0.1 has changed")
  await app.answer("Don’t connect")
  await app.sees("User rejected the new fingerprint")
})

test.concurrent("a vault opens only with its password or its recovery key", async () => {
  await using app = await App.start()
  const words = await createVault(app)
  await app.type("Address", "root@web-1.example.com")
  await app.press("Save")
  await app.sees("root@web-1.example.com")

  await app.restart()
  await app.type("Password", "a wrong one")
  await app.press("Unlock")
  await app.sees("Wrong vault password.")
  await unlock(app)
  await app.sees("root@web-1.example.com")

  // Locking the vault ends the page, which may then not confirm the keys.
  await app.strike([keys.control, keys.shift, "l"]).catch(() => {})
  await app.press("Forgot password?")
  await app.paste("24 words", words)
  await app.type("New password", "another horse")
  await app.type("Confirm", "another horse")
  await app.press("Unlock")
  await app.sees("root@web-1.example.com")
  expect(await app.text()).not.toContain("Unlock")
})

test.concurrent("a reloaded page restores its terminal, and the keyboard to the same pane", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  app.useAccents()
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "r"])
  await app.sees(/[$#]\s[^]*[$#]\s*$/)
  await app.strike("echo $((6 * 7)) things; bash -c 'trap \"echo re''sized\" WINCH; cat; echo t''he end'", [
    keys.enter,
  ])
  await app.sees("42 things")
  await app.run("window.requestAnimationFrame = () => 1")
  await app.strike("drawn without a frame")
  await app.sees("drawn without a frame")
  await app.reload()
  await app.sees("42 things")
  await app.strike("still here")
  await app.sees(/things\s+[^$#]*still here/)

  app.xdotool("mousemove", 900, 400, "click", 1, "key", "space", "dead_acute", "e")
  await app.sees("still here é")
  await app.strike(".")
  await app.sees("still here é.")
  await app.strike([keys.control, "d"], [keys.control, "d"])
  await app.sees("the end")
  expect(await app.text()).not.toContain("resized")
})

test.concurrent("a released key leaves the keyboard to the pane that has just got it", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "r"])
  await app.sees(/[$#]\s[^]*[$#]\s*$/)
  // The web view has chosen an event's element before the back end's response moves the focus.
  const hasKeyboard = await app.run(`
    const [before, now] = document.querySelectorAll(".xterm-helper-textarea")
    now.focus()
    before.dispatchEvent(new KeyboardEvent("keyup", { key: "a", keyCode: 65, bubbles: true }))
    return document.activeElement === now`)
  expect(hasKeyboard).toBe(true)
})

test.concurrent("text from an input method reaches the host exactly once, even if typed fast", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)

  await app.restart({ GTK_IM_MODULE: "viqr" }) // GTK's built-in input method for Vietnamese
  await app.sees("Unlock")
  const type = (text: string) => {
    app.xdotool("type", "--delay", 2, text)
    app.xdotool("key", "Return")
  }
  app.xdotool("mousemove", 640, 200, "click", 1)
  type(password)
  await app.sees("just now")
  type("127")
  await app.sees(/[$#]\s*$/)
  type("cat")
  type("tie^'ng Vie^.t, Vie^.t Nam.")
  await until("the host never got it", async () => {
    const state = await app.text()
    return { done: state.split("tiếng Việt, Việt Nam.").length === 3, state } // once typed and once printed by cat
  })
})

test.concurrent("after a flood of output, the last 10,000 lines are in the scroll-back", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const signal = join(server.folder, "go-on")
  await app.strike(`seq 1000000; echo $((6 * 7)) things; until [ -e ${signal} ]; do sleep .1; done; seq 99`, [
    keys.enter,
  ])
  await app.sees(/^42 things/m)
  await app.run(`document.querySelector(".xterm-screen")
    .dispatchEvent(new WheelEvent("wheel", { deltaY: -1e7, bubbles: true, cancelable: true }))`)
  const firstLine = () =>
    app.run<string>(`return document.querySelector(".xterm-rows").firstElementChild.textContent`)
  let oldest = 0
  await until("the window didn't scroll up:", async () => {
    oldest = Number(await firstLine())
    return { done: oldest > 989_900 && oldest < 990_000, state: String(oldest) }
  })
  // More lines push out the oldest ones, which the user is looking at.
  writeFileSync(signal, "")
  await until("the first line is still", async () => {
    const line = await firstLine()
    return { done: Number(line) === oldest + 99, state: line }
  })
})

test.concurrent.each([
  ["its line has left the scroll-back", "seq 20000", /^20000$/m],
  ["a program has replaced it", "printf '\\e[Aworthless\\n'", /^worthless$/m],
])("a selected word isn't copied any more once %s", async (_, command, output) => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const signal = join(server.folder, "go-on")
  await app.strike(`clear; echo precious; until [ -e ${signal} ]; do sleep .1; done; ${command}`, [
    keys.enter,
  ])
  await app.sees(/^precious$/m)
  const [x, y] = await app.run<[number, number]>(`
    const lines = [...document.querySelectorAll(".xterm-rows > div")]
    const { left, top } = lines.find((line) => line.textContent === "precious").getBoundingClientRect()
    return [left + 20, top + 8]`)
  const copied = () => app.run("return __VOSTEL__.invoke('clipboard-manager.read_text')")
  app.xdotool("mousemove", x, y, "click", "--repeat", 2, "--delay", 50, 1, "key", "ctrl+shift+c")
  await until("the clipboard has", async () => {
    const state = String(await copied())
    return { done: state === "precious", state }
  })
  writeFileSync(signal, "")
  await app.sees(output)
  await app.strike([keys.control, keys.shift, "c"])
  expect(await copied()).toBe("precious")
})

test.concurrent("a click that ends a selection selects nothing once the terminal is cleared", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("seq 100", [keys.enter])
  await app.sees(/^100$/m)
  app.xdotool("mousemove", 15, 300, "click", "--repeat", 2, "--delay", 50, 1)
  app.xdotool("sleep", 0.6, "mousemove", 600, 400, "click", 1) // not a third click
  await app.strike("clear; seq 30", [keys.enter])
  await app.sees(/^1$[^]*^30$/m)
  const selected = await app.run("return document.querySelectorAll('.xterm-decoration-top').length")
  expect(selected).toBe(0)
})

test.concurrent("the menu of a disconnected terminal reconnects it, or all", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "r"])
  await app.sees(/[$#]\s[^]*[$#]\s*$/)
  server.drop()
  await app.sees(/Disconnected[^]*Disconnected/)
  await app.press("Menu")
  await app.press("Reconnect all")
  await app.sees(/reconnected[^]*reconnected/)
})

test.concurrent("one click answers a question in another pane", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "r"])
  await app.sees(/[$#]\s[^]*[$#]\s*$/)
  await server.stop({ cut: true })
  await server.restart()
  await app.sees(/Disconnected[^]*Disconnected/)
  await app.press("Menu")
  await app.press("Reconnect all")
  await app.sees(/has changed[^]*has changed/)
  const [x, y] = await app.run<number[]>(`
    const { x, bottom } = document.querySelector(".call + .buttons .main").getBoundingClientRect()
    return [Math.round(x) + 9, Math.round(bottom) - 9]`)
  app.xdotool("sleep", 0.6, "mousemove", x!, y!, "mousedown", 1, "sleep", 0.1, "mouseup", 1)
  await app.sees("User rejected the new fingerprint")
})

test.concurrent("a notch of the wheel moves three lines in a pager", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("seq 500 | less", [keys.enter])
  await app.sees(/^1$/m)
  app.xdotool("mousemove", 500, 400, "click", 5)
  await until("the first line is", async () => {
    const state = await app.run<string>(`return document.querySelector(".xterm-rows").innerText.trim()`)
    return { done: state.startsWith("4\n"), state }
  })
})

test.concurrent("only the lines of a terminal that have changed are drawn again", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("clear; seq 20", [keys.enter])
  await app.sees(/^20$/m)
  await app.run(`
    window.drawn = new Set()
    const lines = document.querySelector(".xterm-rows")
    const note = ({ target }) => drawn.add([...lines.children].indexOf(target))
    new MutationObserver((changes) => changes.forEach(note)).observe(lines, { childList: true, subtree: true })`)
  await app.strike("printf '\\e7\\e[Hfirst\\e8'", [keys.enter])
  await app.sees(/^first$/m)
  const drawn: number[] = await app.run("return [...drawn]")
  expect(drawn).toContain(0)
  expect(drawn.filter((line) => line > 0 && line < 20)).toEqual([])
})

test.concurrent(
  "a search stays while another tab is shown, but leaves the keyboard to the terminal",
  async () => {
    await using server = await Sshd.start()
    await using app = await App.start()
    await openTerminal(app, server)
    await app.strike("clear; echo $((6 * 7)) lines", [keys.enter])
    await app.sees("42 lines")
    await app.strike([keys.control, keys.shift, "f"])
    await app.strike("42 l")
    await app.sees("1 of 1")
    await app.strike([keys.control, keys.shift, "t"])
    await app.sees("New tab")
    await app.strike([keys.control, keys.shift, keys.tab])
    await app.sees("1 of 1")
    await app.strike("echo $((7 * 7)) more", [keys.enter])
    await app.sees("49 more")
    await app.strike([keys.control, keys.shift, "f"], "49")
    await app.sees("1 of 1")
  },
)

test.concurrent("the lines that are being read stay in sight when the terminal's size changes", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("clear; for n in {100..299}; do printf '%d%0110d\\n' $n; done", [keys.enter])
  await app.sees("2990")
  app.xdotool("key", "shift+Prior", "shift+Prior", "shift+Prior")
  const top = () =>
    app.run<string>("return document.querySelector('.xterm-rows').innerText.trim().slice(0, 3)")
  let before = ""
  await until("the terminal never stood still", async () => {
    const last = before
    before = await top()
    return { done: last === before && Number(before) < 200, state: before }
  })
  const size = () => app.run<number>("return document.querySelector('.xterm-rows').children.length")
  const rows = await size()
  for (let press = 0; press < 6; press++) await app.strike([keys.control, "+"]) // then each line needs two rows
  await until("the text never became larger", async () => ({ done: (await size()) < rows / 1.3, state: "" }))
  const stays = () =>
    until("the terminal jumped", async () => {
      const state = await top()
      return { done: state === before, state: `${before} ${state}` }
    })
  await stays()
  for (const height of [500, 700, 500]) {
    const rows = await size()
    app.xdotool("search", "--onlyvisible", "--name", "vostel", "windowsize", 900, height)
    await until("the window never changed", async () => ({ done: (await size()) !== rows, state: "" }))
    await new Promise((resolve) => setTimeout(resolve, 300)) // it would jump only now
    await stays()
  }
})

test.concurrent("a terminal that was resized while it was hidden still shows new output", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  const beats = "while sleep .1; do printf '\\033[H%d beats' $((++n)); done"
  await app.strike(`clear; printf '%0150d\\n' {1..40}; ${beats}`, [keys.enter])
  await app.sees(/\d beats/)
  await app.strike([keys.control, keys.shift, "t"])
  await app.sees("New tab")
  await app.withWindow("vostel", "windowsize", 800, 560)
  await app.sees(`${server.user}@`) // the list of hosts
  await app.strike([keys.control, keys.shift, keys.tab])
  const beat = async () => Number(/(\d+) beats/.exec(await app.text())?.[1])
  await until("the terminal stands still", async () => {
    const before = await beat()
    await new Promise((resolve) => setTimeout(resolve, 500))
    const after = await beat()
    return { done: after > before, state: await app.text() }
  })
})

test.concurrent(
  "typed text goes to a tab that is just being opened, but not into a prompt that appears meanwhile",
  async () => {
    await using server = await Sshd.start()
    await using app = await App.start()
    app.useAccents()
    await createVault(app)
    await app.type("Address", `${server.user}@127.0.0.1:${server.port}`)
    await app.press("Connect")
    await app.sees("Password for")
    await app.answer("Cancel")
    await app.sees("Connection failed at")
    const field = () => app.run("return document.activeElement.value")
    const becomes = (text: string) =>
      until(`what was typed never became ${text}`, async () => {
        const state = String(await field())
        return { done: state === text, state }
      })
    app.xdotool("mousemove", 500, 600, "click", 1, "sleep", 0.6, "key", "Return")
    app.xdotool("type", "--delay", 100, "a command that takes its time")
    await app.sees("Password for")
    await app.run("await new Promise((resolve) => setTimeout(resolve, 1000))") // measured by the page's own clock
    expect(await field()).toBe("")
    app.xdotool("type", "secret")
    await becomes("secret")

    await app.answer("Cancel")
    app.xdotool("key", "ctrl+shift+t", "type", "--delay", 5, "Web-é")
    await becomes("Web-é")
  },
)

test.concurrent("the menu of a link in a terminal copies its address", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike("clear; echo https://example.com/$((6 * 7))", [keys.enter])
  await app.sees("example.com/42")
  const [x, y] = await app.run<[number, number]>(`
    const row = [...document.querySelectorAll(".xterm-rows > div")].find((row) => row.textContent.includes("/42"))
    const { left, top, height } = row.getBoundingClientRect()
    return [left + 60, top + height / 2]
  `)
  app.xdotool("mousemove", x, y)
  await app.sees("(Ctrl+click to open)")
  app.xdotool("click", 3)
  await app.sees("Open link")
  await app.press("Copy link")
  await until("the address was never copied", async () => {
    const state = await app.run<string>("return __VOSTEL__.invoke('clipboard-manager.read_text')")
    return { done: state === "https://example.com/42", state }
  })
})

test.concurrent(
  "typing in all panes doesn't complete what is half typed in one, but knows an idle prompt",
  async () => {
    await using server = await Sshd.start()
    await using app = await App.start()
    await openTerminal(app, server)
    await app.strike("seq 99 | less -X", [keys.enter])
    await app.sees(/\n:\s*$/)
    await app.strike(" q")
    await app.sees(/[$#]\s*$/)
    await app.strike([keys.control, keys.shift, "r"])
    await app.sees(/[$#]\s[^$#]*[$#]\s*$/)
    await app.strike("echo half ")
    await app.strike([keys.control, keys.shift, "r"])
    await app.sees(/half\s[^$#]*[$#]\s*$/)
    await app.strike([keys.control, keys.shift, "g"])
    await app.sees("Typing in 2 of 3 panes")
    await app.strike("echo $((6 * 7)) things", [keys.enter])
    await app.sees(/^42 things[^]*half\s*\n[^]*^42 things/m)
    expect(await app.text()).not.toContain("half 42")
  },
)

test.concurrent(
  "typing in all panes doesn't include the mouse wheel, nor the Escape that ends a drag",
  async () => {
    await using server = await Sshd.start()
    await using app = await App.start()
    await openTerminal(app, server)
    await app.strike("clear; printf '\\e[?1049h'; cat -v", [keys.enter]) // the wheel becomes arrow keys there
    await app.strike([keys.control, keys.shift, "r"])
    await app.sees(/[$#]\s*$/)
    await app.strike("clear; cat -v", [keys.enter], [keys.control, keys.shift, "g"])
    await app.sees("Typing in all 2 panes")
    const panes = () =>
      app.run<string[]>(
        "return [...document.querySelectorAll('.xterm-rows')].map((rows) => rows.innerText.trim())",
      )
    const become = (...wanted: RegExp[]) =>
      until(`the panes never became ${wanted.join(" and ")} but`, async () => {
        const state = await panes()
        return { done: wanted.every((text, index) => text.test(state[index]!)), state: state.join(" and ") }
      })
    app.xdotool("mousemove", 300, 400, "click", 4)
    await become(/^(\^\[.A)+$/, /^$/)

    const [x, y] = await app.run<[number, number]>(`
    const { x, y, height } = document.querySelector("[role=separator]").getBoundingClientRect()
    return [x + 1, y + height / 2]`)
    const cancelDrag = (...way: [number, number][]) => {
      app.xdotool("mousemove", ...way[0]!, "mousedown", 1, ...way.flatMap((point) => ["mousemove", ...point]))
      app.xdotool("sleep", 0.5, "keydown", "Escape", "sleep", 1, "keyup", "Escape", "mouseup", 1) // long enough to repeat
    }
    cancelDrag([x, y], [x + 50, y])
    cancelDrag([100, 18], [120, 18], [160, 300])
    app.xdotool("type", "typed")
    await become(/^(\^\[.A)+typed$/, /^typed$/)
  },
)
