import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  renameSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, onTestFinished, test } from "vitest"

import { App, keys, program } from "./app"
import { createVault, password, save, unlock } from "./vault"
import { until } from "./wait"

const data = ".local/share/com.corvane.vostel"

test("a vault whose key is missing opens once the key is back", async () => {
  await using app = await App.start()
  await createVault(app)
  const [key] = readdirSync(join(app.home, data, "secrets"))
  const place = join(app.home, data, "secrets", key!)
  const elsewhere = join(app.home, "key")
  renameSync(place, elsewhere)
  await app.restart()
  await app.sees("doesn’t have the key to your vaults")
  await app.press("Try again")
  await app.sees("doesn’t have the key to your vaults")
  renameSync(elsewhere, place)
  await app.press("Try again")
  await app.sees("Personal is locked")
})

test("a vault stops opening without its password even if the keyring refuses to forget its key", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.strike([keys.control, ","])
  const toggle = async (on: boolean) => {
    await app.press("Unlock without the password on this computer")
    await until(`the setting doesn’t change to ${on}`, async () => ({
      done: (await app.run("return !!document.querySelector('.check :checked')")) === on,
      state: await app.text(),
    }))
  }
  await toggle(true)

  const [key] = readdirSync(join(app.home, data, "secrets"))
  const place = join(app.home, data, "secrets", key!)
  const elsewhere = join(app.home, "key")
  renameSync(place, elsewhere)
  mkdirSync(place) // can be neither read nor replaced
  await toggle(false)
  rmdirSync(place)
  renameSync(elsewhere, place)
  await app.restart()
  await app.sees("Personal is locked")
})

test("closing a notice on the first page returns the focus to the password field", async () => {
  // Damages the database before its second start.
  const folder = mkdtempSync(join(tmpdir(), "vostel-damage-"))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const binary = join(folder, "vostel")
  const damage = `cd "$HOME/${data}" && [ -f cache.db ] && rm -f cache.db-* && echo broken >cache.db`
  writeFileSync(binary, `#!/bin/sh\n(${damage})\nexec '${program}' "$@"\n`)
  chmodSync(binary, 0o700)

  await using app = await App.start({ binary })
  await createVault(app)
  await app.restart()
  await app.sees(/couldn’t be read[^]*cache\.db\.set-aside-/)
  await new Promise((resolve) => setTimeout(resolve, 600)) // answers are ignored for half a second
  await app.strike([keys.enter])
  await until("the notice stays", async () => {
    const text = await app.text()
    return { done: !text.includes("couldn’t be read"), state: text }
  })
  await app.strike(password)
  expect(await app.run("return [document.activeElement.type, document.activeElement.value]")).toEqual([
    "password",
    password,
  ])
})

test("damage that is found only when the vault is read is reported", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.type("Address", "alice@web-1")
  await app.paste("Notes", "x".repeat(100_000)) // the last pages of the database
  await save(app)

  const database = join(app.home, data, "cache.db")
  await app.run("__VOSTEL__.invoke('process.exit', {})").catch(() => {}) // it may end before it responds
  await until("the database stays open", async () => ({ done: !existsSync(`${database}-wal`), state: "" }))
  const content = readFileSync(database)
  content[content.length - 50_000]! ^= 1
  writeFileSync(database, content)
  await app.restart()
  await app.sees("Personal is locked")
  await unlock(app)
  await app.sees("The vault database was damaged")
})

test("a password that is typed while a wrong one is still being checked opens the vault", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.strike([keys.control, keys.shift, "l"])
  await app.sees("Personal is locked")
  await app.type("Password", "a wrong one")
  app.xdotool("key", "Return", "type", "--delay", 5, password)
  app.xdotool("key", "Return")
  await app.sees("No hosts yet")
})
