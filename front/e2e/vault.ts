import type { App } from "./app"
import type { Sshd } from "./sshd"

/** What it takes to connect to a server. */
type Account = Pick<Sshd, "user" | "key" | "port">

export const password = "correct horse battery"

/** Creates a vault in a new home folder and returns the words of its recovery key. */
export async function createVault(app: App): Promise<string> {
  await app.type("Password", password)
  await app.type("Confirm", password)
  await app.press("Create vault")
  await app.sees("Recovery key")
  const words = await app.run<string>(
    "return [...document.querySelectorAll('.recovery-words li')].map((word) => word.textContent).join(' ')",
  )
  await app.answer("I’ve saved it")
  await app.sees("No hosts yet")
  return words
}

/** Waits until the panel has closed, which it does once everything is saved. */
export const panelClosed = (app: App) =>
  app.run("while (document.querySelector('.panel')) await new Promise((resolve) => setTimeout(resolve, 10))")

/** Saves the entry in the panel. */
export async function save(app: App) {
  await app.press("Save")
  await panelClosed(app)
}

/** Creates a host for the server and opens a terminal on it. */
export async function connect(app: App, server: Account) {
  await app.type("Address", `${server.user}@127.0.0.1:${server.port}`)
  await app.choose("Sign in with", "Key")
  await app.paste("Private key", server.key)
  await app.press("Connect")
  await app.sees(/[$#]\s*$/)
}

/** Creates a vault and a host for the server in it, and opens a terminal there. */
export async function openTerminal(app: App, server: Account) {
  await createVault(app)
  await connect(app, server)
}

/** Opens the locked vault. */
export async function unlock(app: App) {
  await app.type("Password", password)
  await app.press("Unlock")
}
