import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault, openTerminal, unlock } from "./vault"

const home = [keys.control, keys.shift, "h"]
const system = /^(debian|ubuntu|linux)$/m
const trust = "Trust the host key of shop"

test("a host accepts another identity, and its host key must be trusted again once forgotten", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "k"])
  await app.press("New identity")
  await app.type("User", server.user)
  await app.choose("Key", "key")
  await app.type("Name", "Me")
  await app.press("Save")
  await app.sees(/^Me$/m)

  await app.strike(home)
  await app.press("New host")
  await app.type("Address", `nobody@localhost:${server.port}`)
  await app.type("Password", "a wrong one")
  await app.type("Name", "shop")
  await app.press("Save")
  await app.sees(/^shop$/m)

  await app.strike(keys.enter)
  await app.sees(trust)
  await app.answer("Trust and connect")
  await app.sees("Password for nobody@shop")
  await app.answer("Cancel")
  await app.sees("Connection failed")
  await app.press("Reconnect Enter")
  await app.sees("Password for nobody@shop")
  expect(await app.text()).not.toContain("Reconnect") // the failed attempt before this one offers nothing

  await app.strike(home)
  await app.press("Menu")
  await app.press("Connect as…")
  await app.choose("Identity", "Me")
  await app.answer("Connect")
  await app.sees("Use your identity on shop?")
  await app.answer("Use identity")
  await app.sees(/[$#]\s*$/)
  await app.strike("echo $((6 * 7)) things", [keys.enter])
  await app.sees("42 things")

  // After this, only the prompt is left, even if the page is reloaded.
  await app.press("Menu")
  await app.press("Clear terminal")
  await expect.poll(() => app.text(), { timeout: 40_000 }).not.toContain("42 things")
  await app.reload()
  await app.sees(/[$#]\s*$/)
  expect(await app.text()).not.toContain("42 things")

  await app.strike(home)
  await app.sees(system)
  await app.strike(keys.f2)
  await app.sees("first seen today")
  await app.press("Forget…")
  await app.answer("Forget")
  await expect.poll(() => app.text(), { timeout: 40_000 }).not.toContain("first seen today")

  await app.strike(keys.escape)
  await app.press("Menu")
  await app.press("Duplicate")
  await app.sees("shop (copy)")

  await server.restart()
  await app.restart()
  await unlock(app)
  await app.sees(system)
  await app.type("Find a host", "shop")
  await app.strike(keys.enter)
  await app.sees(trust)
})

/** Creates a vault with the hosts "one", "two" and "three". */
async function createHosts(app: App) {
  await createVault(app)
  for (const name of ["one", "two", "three"]) {
    if (name !== "one") await app.press("New host")
    await app.type("Address", `me@${name}.example.com`)
    await app.type("Name", name)
    if (name === "three") await app.type("Password", "secret")
    await app.press("Save")
    await app.sees(`me@${name}.example.com`)
  }
}

test("a host found by typing stays chosen after Escape, and Delete at the end of the text is about it", async () => {
  await using app = await App.start()
  await createHosts(app)
  const address = () => app.run("return document.querySelector('.panel input')?.value")
  await app.strike(keys.up, keys.up, "two", keys.escape, keys.f2)
  await expect.poll(address).toContain("two")
  await app.strike(keys.escape, "three", [keys.shift, keys.left], keys.remove)
  await app.sees("me@three.example.com")
  expect(await app.text()).not.toContain("Delete three?")
  await app.strike(keys.remove)
  await app.sees("Delete three?")
  await app.sees("Its saved password will be deleted, too.")
})

test("after Delete, the next host is selected, and F2 with a name and Enter twice only renames it", async () => {
  await using app = await App.start()
  await createHosts(app)
  await app.strike("one", keys.escape, keys.remove)
  await app.sees("Delete one?")
  await app.answer("Delete")
  await expect.poll(() => app.text(), { timeout: 40_000 }).not.toContain("me@one.example.com")
  await app.strike(keys.f2)
  await expect.poll(() => app.run("return document.activeElement.value"), { timeout: 40_000 }).toBe("three")
  await app.strike("shop", keys.enter, keys.enter)
  await app.sees(/^shop$/m)
  await app.sees("me@three.example.com")
  expect(await app.run("return Object.keys((await __VOSTEL__.invoke('session_get_state')).tabs)")).toEqual([])
})

test("Ctrl with arrow keys and Space selects hosts that aren't next to each other", async () => {
  await using app = await App.start()
  await createHosts(app)
  const down = [keys.control, keys.down]
  await app.strike("one", keys.escape, down, down, keys.remove)
  await app.sees("Delete one?")
  await app.answer("Cancel")
  await app.strike([keys.control, " "], keys.remove)
  await app.sees("Delete 2 hosts?")
  await app.sees("one, two.")
})

test("what is typed just before a click on another field or button is complete", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.press("New host")
  const fields = () =>
    app.run("return [...document.querySelectorAll('.panel input')].map(({ value }) => value)")
  const places = await app.run<[number, number][]>(`
    const places = ["input[type=password]", "[placeholder='Same as address']", ".main"]
    return places.map((place) => {
      const { x, y } = document.querySelector(".panel " + place).getBoundingClientRect()
      return [screenX + x + 20, screenY + y + 10]
    })
  `)
  const [password, name, connect] = places.map((place) => ["mousemove", ...place, "click", 1])
  // Keys wait until the page has processed the previous one; clicks don't. So keep the page busy.
  await app.run("setInterval(() => { for (const end = performance.now() + 50; performance.now() < end; ); })")
  app.xdotool("type", "--delay", 10, "alice@web-1:2291")
  app.xdotool(...password!, "type", "--delay", 10, "secret")
  await expect
    .poll(fields, { timeout: 40_000 })
    .toEqual(expect.arrayContaining(["web-1", "alice", "2291", "secret"]))

  app.xdotool(...name!, "type", "--delay", 10, "the first of all")
  app.xdotool(...connect!)
  await app.sees("the first of all")
})
