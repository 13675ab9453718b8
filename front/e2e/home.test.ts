import { expect, test } from "vitest"

import { App, keys } from "./app"
import { createVault, panelClosed, password, save, unlock } from "./vault"

test("unsaved input is kept until the user discards it, and Enter doesn't remove the vault's password", async () => {
  await using app = await App.start()
  await createVault(app)

  await app.type("Address", "deploy@web-1.example.org")
  await app.type("Notes", "Never reboot it")
  await app.press("Keys")
  await app.sees("Identities")
  await app.press("Hosts")
  await app.press("Save")
  await app.sees("deploy@web-1.example.org")
  await app.strike(keys.f2)
  const notes = () => app.run("return document.querySelector('.panel textarea')?.value")
  await expect.poll(notes, { timeout: 40_000 }).toBe("Never reboot it")

  await app.press("New host")
  await app.type("Address", "root@db-1")
  await app.press("Save")
  await app.sees("root@db-1")
  app.xdotool("mousemove", 400, 500, "click", 3) // beside the rows
  await app.sees("New folder")
  expect(await app.text()).not.toContain("Duplicate")
  await app.strike(keys.escape)

  // The panel shows the selected host, unless it has unsaved input.
  await app.strike(keys.f2)
  const title = () => app.run("return document.querySelector('.panel h2')?.textContent")
  await expect.poll(title, { timeout: 40_000 }).toBe("db-1")
  const pressRow = (row: number) => app.xdotool("mousemove", 400, 94 + 28 * row, "click", 1)
  pressRow(1)
  await expect.poll(title, { timeout: 40_000 }).toBe("web-1.example.org")
  await app.type("Tags", "shop")
  pressRow(0)
  const first = () => app.run("return document.querySelector('[role=option]').ariaSelected")
  await expect.poll(first, { timeout: 40_000 }).toBe("true")
  expect(await title()).toBe("web-1.example.org")

  const discard = async () => {
    await app.strike(keys.escape)
    await app.answer("Discard")
    await expect.poll(title, { timeout: 40_000 }).toBeFalsy()
  }
  await discard()
  await app.press("Keys")
  await app.press("New identity")
  await app.type("User", "mira")
  await app.press("Hosts")
  await app.press("Keys")
  const firstField = () => app.run("return document.querySelector('.panel input')?.value")
  await expect.poll(firstField, { timeout: 40_000 }).toBe("mira")
  await discard()
  await app.press("Hosts")

  // The command that connects to a host also finds it.
  await app.type("Find a host", "ssh -p 22 deploy@web-1.example.org")
  await app.sees(/^web-1\.example\.org$/m)

  await app.press("Settings")
  await app.press("Change…")
  await app.type("Old password", password)
  await app.press("Hosts")
  await app.press("Settings")
  await expect.poll(firstField, { timeout: 40_000 }).toBe("") // somebody else may use the computer by now
  await app.type("Old password", password)
  await app.strike(keys.enter)
  await app.sees("Enter a new password.")
  await app.strike(keys.escape, [keys.control, keys.shift, "l"])
  await app.sees("Personal is locked")
  await app.type("Password", password)
})

test("Ctrl+C leaves the clipboard alone when nothing is selected", async () => {
  await using app = await App.start()
  await app.paste("Password", "copied before")
  await app.strike(keys.tab, keys.tab, [keys.control, "c"])
  expect(await app.run("return document.activeElement.textContent")).toBe("Restore backup…")
  expect(await app.run("return __VOSTEL__.invoke('clipboard-manager.read_text')")).toBe("copied before")
})

test("a new recovery key stays on the screen until the user has saved it", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.press("Settings")
  await app.press("Create new key…")
  await app.type("Password", password)
  await app.press("Create")
  await app.sees("They won’t be shown again.")
  await app.sees("Not saved yet")
  await app.press("Hosts")
  await app.sees("They won’t be shown again.")
  await app.press("Settings")
  await app.run("location.reload()")
  await app.sees("They won’t be shown again.")
  await app.answer("I’ve saved it")
  await app.press("Settings")
  await app.sees("Recovery key")
  await expect.poll(() => app.text(), { timeout: 40_000 }).not.toContain("Not saved yet")
})

test("a new password turns off unlocking without it, and the settings say so", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.press("Settings")
  const label = "Unlock without the password on this computer"
  const isOn = () =>
    app.run(
      "return [...document.querySelectorAll('label')].find((each) => each.textContent === args[0])?.control.checked",
      label,
    )
  await app.press(label)
  await expect.poll(isOn, { timeout: 40_000 }).toBe(true)
  await app.press("Change…")
  await app.type("Old password", password)
  await app.type("New password", "another horse")
  await app.type("Confirm", "another horse")
  await app.press("Change")
  await app.press("Rename…") // while the new password is being processed
  await expect.poll(isOn, { timeout: 30_000 }).toBe(false)
  await app.sees("Rename vault")
})

test("a stored password can be removed from its host", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.type("Address", "root@web-1")
  await app.type("Password", "a secret")
  await save(app)
  await app.strike(keys.f2)
  await app.press("Remove password")
  await app.strike(keys.escape)
  await app.answer("Discard")
  await panelClosed(app)
  await app.strike(keys.f2)
  await app.press("Remove password")
  await save(app)

  await app.strike([keys.control, keys.shift, "l"]).catch(() => {})
  await unlock(app)
  await app.sees("root@web-1")
  await app.strike(keys.f2)
  await app.sees("Jump hosts")
  expect(await app.text()).not.toContain("Remove password")
})
