import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault, panelClosed, password, save, unlock } from "./vault"

const backupPassword = "battery staple"

/** Enters a path into the system's file dialog. */
async function chooseFile(app: App, title: string, path: string) {
  await app.withWindow(`^${title}$`, "windowfocus", "--sync")
  // The first key opens the field, which misses some of the next ones. Additional slashes do no harm.
  app.xdotool("type", "--delay", 20, `//////${path}`)
  app.xdotool("key", "--delay", 50, "Return")
}

/** Locks the vault. That ends the page, which may then not confirm the keys. */
async function lock(app: App) {
  await app.strike([keys.control, keys.shift, "l"]).catch(() => {})
  await app.press("Switch vault")
}

/** Creates a host, and in a folder another one that uses the first as its jump host. */
async function makeHosts(app: App, server: Sshd) {
  await app.type("Address", `${server.user}@127.0.0.1:${server.port}`)
  await app.choose("Sign in with", "Key")
  await app.paste("Private key", server.key)
  await save(app)
  await app.press("Menu")
  await app.press("New folder")
  await app.type("Name", "Office")
  await save(app)
  await app.press("New host")
  await app.type("Address", `${server.user}@localhost:${server.port}`)
  await app.choose("Sign in with", "Key")
  await app.choose("Key", "key")
  await app.type("Name", "inner")
  await app.choose("Folder", "Office")
  await app.type("Jump hosts", "127")
  await app.strike(keys.enter)
  await save(app)
  await app.press("Forwards")
  await app.press("New port forward")
  await app.choose("Host", "inner")
  await app.type("Name", "Database")
  await app.type("Remote port", "5432")
  await app.press("Start")
  await app.press("Stop")
}

test.concurrent("a backup restores hosts in another vault with their folders, keys and routes", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await createVault(app)
  await makeHosts(app, server)

  await app.strike([keys.control, ","])
  await app.press("Back up daily")
  await app.type("Vault password", password)
  await app.type("Backup password", backupPassword)
  await app.type("Confirm", backupPassword)
  await app.press("Turn on")
  await app.sees(/today at \d\d:\d\d/)
  const folder = join(app.home, "vostel backups")
  const files = readdirSync(folder)
  expect(files).toHaveLength(1)

  await lock(app)
  await app.press("New vault")
  await app.press("Restore backup…")
  await chooseFile(app, "Choose backup", join(folder, files[0]!))
  await app.sees("You can restore the backup once the vault is created.")
  await createVault(app)
  await app.type("Backup password", backupPassword)
  await app.press("Open backup")
  await app.sees(/Hosts\s+2 127.0.0.1, inner\s+Keys\s+1 key\s+Identities\s+0\s+Folders\s+1 Office/)
  await app.press("Restore")
  await app.sees(/Office\s+1 host/)

  // Restoring it again adds nothing.
  await app.strike([keys.control, ","])
  await app.press("Choose backup to restore")
  await chooseFile(app, "Choose backup", join(folder, files[0]!))
  await app.type("Backup password", backupPassword)
  await app.press("Open backup")
  await app.sees("Skip 4 items already in this vault")
  await app.press("Restore")
  await panelClosed(app)

  await app.sees(/Office\s+1 host/)
  await app.press("Forwards")
  await app.sees("Database")
  await app.press("Hosts")
  await app.strike("inner", keys.enter)
  await app.sees(/[$#]\s*$/)
})

test.concurrent("an unreadable entry is shown, and backups work again once it's deleted", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.type("Address", "root@web-1")
  await save(app)
  await app.run(`await __VOSTEL__.invoke("cache_execute_sql", {
    sql: "UPDATE cache_encrypted_host SET encryptedPayload = 'AAAA'", params: [], method: "run" })`)
  await app.strike([keys.control, keys.shift, "l"]).catch(() => {})
  await unlock(app)
  await app.sees("Unreadable host")

  await app.strike([keys.control, ","])
  await app.press("Back up daily")
  await app.type("Vault password", password)
  await app.type("Backup password", backupPassword)
  await app.type("Confirm", backupPassword)
  await app.press("Turn on")
  await app.sees("The vault has an unreadable host.")
  await app.press("Delete unreadable host")
  await app.sees("Delete unreadable host?")
  await new Promise((resolve) => setTimeout(resolve, 600)) // answers are ignored until then
  await app.strike(keys.tab, keys.enter)
  await app.sees(/today at \d\d:\d\d/)
  await app.press("Hosts")
  await app.sees("No hosts yet")
})

test.concurrent("with the maximum number of vaults, a forgotten one can be deleted", async () => {
  await using app = await App.start()
  await app.type("Name", "First")
  await createVault(app)
  await lock(app)
  await app.press("New vault")
  await app.type("Name", "Second")
  await createVault(app)
  const { path } = await app.run<{ path: string }>("return __VOSTEL__.invoke('session_log_folder')")
  mkdirSync(path, { recursive: true })
  writeFileSync(join(path, "web-1.log"), "what a host has shown")
  await lock(app)
  await app.press("New vault")
  await app.press("Create vault")
  await app.sees("You’ve reached the maximum number of vaults on this computer.")

  await app.press("Other vaults")
  await app.press("Delete Second")
  await app.type("Password", "a wrong one")
  await app.press("Delete vault")
  await app.sees("Wrong vault password.")
  await app.press("Forgot password?")
  await app.press("Delete vault")
  await app.sees("Type “Second” to confirm.")
  await app.type("Vault name", "Second")
  await app.press("Delete vault")
  await app.sees(/Choose a vault\s+First/)
  expect(await app.text()).not.toContain("Second")
  expect(existsSync(path)).toBe(false)
})
