import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"

const password = "correct horse battery"

/** Makes a vault on a new computer and gives its recovery words. */
async function createVault(app: App): Promise<string> {
  await app.type("Password", password)
  await app.type("Once more", password)
  await app.press("Create vault")
  await app.sees("Recovery words")
  const words = await app.run<string>(
    "return [...document.querySelectorAll('.recovery-words li')].map((word) => word.textContent).join(' ')",
  )
  await app.press("I have kept them")
  await app.sees("No hosts yet")
  return words
}

test.concurrent("from the first start to a shell, but not to a host whose key has changed", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await createVault(app)

  await app.type("Address", `${server.user}@127.0.0.1:${server.port}`)
  await app.choose("Sign in with", "Key")
  await app.paste("Private key", server.key)
  await app.press("Save and connect")
  await app.sees(/[$#]\s*$/)
  await app.strike("echo $((6 * 7)) things", [keys.enter])
  await app.sees("42 things")
  await app.strike("exit 3", [keys.enter])
  await app.sees("The session ended with status 3.")

  await server.restart()
  await app.press("Connect again")
  await app.sees("The key of 127.0.0.1 has changed")
  await app.press("Don't connect")
  await app.sees("User rejected the new fingerprint")
})

test.concurrent("a vault opens with its password, and without it only with the recovery words", async () => {
  await using app = await App.start()
  const words = await createVault(app)
  await app.type("Address", "root@web-1.example.com")
  await app.press("Save")
  await app.sees("root@web-1.example.com")

  await app.restart()
  await app.type("Password", "a wrong one")
  await app.press("Unlock")
  await app.sees("Wrong password")
  await app.type("Password", password)
  await app.press("Unlock")
  await app.sees("root@web-1.example.com")

  await app.strike([keys.control, keys.shift, "l"])
  await app.press("Lost the password?")
  await app.paste("24 words", words)
  await app.type("New password", "another horse")
  await app.press("Recover")
  await app.sees("root@web-1.example.com")
  expect(await app.text()).not.toContain("Unlock")
})
