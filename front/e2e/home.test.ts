import { expect, test } from "vitest"

import { App, keys } from "./app"
import { createVault, password } from "./vault"

test("what somebody types in home stays until they are done, and Enter takes no password away", async () => {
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
  await expect.poll(notes, { timeout: 5000 }).toBe("Never reboot it")

  // The same line finds it again.
  await app.strike(keys.escape)
  await app.type("Find a host", "ssh -p 22 deploy@web-1.example.org")
  await app.sees(/^web-1\.example\.org$/m)

  await app.press("Settings")
  await app.press("Change …")
  await app.type("Old password", password)
  await app.strike(keys.enter)
  await app.sees("Write the new password.")
  await app.strike(keys.escape, [keys.control, keys.shift, "l"])
  await app.sees("Personal is locked")
  await app.type("Password", password)
})
