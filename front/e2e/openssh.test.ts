import { execFileSync } from "node:child_process"
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault } from "./vault"

test("an OpenSSH configuration with a jump host and an encrypted key can be imported, used and exported", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const folder = join(app.home, ".ssh")
  mkdirSync(folder, { mode: 0o700 })
  copyFileSync(join(server.folder, "key"), join(folder, "id_work"))
  execFileSync("ssh-keygen", ["-q", "-p", "-P", "", "-N", "open sesame", "-f", join(folder, "id_work")])
  execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-f", join(folder, "id_old")])
  const config = [
    "Host gate inside",
    "  HostName 127.0.0.1",
    `  Port ${server.port}`,
    `  User ${server.user}`,
    "  IdentityFile ~/.ssh/id_old", // no longer accepted by the server
    "  IdentityFile ~/.ssh/id_work",
    "Host inside",
    "  HostName localhost",
    "  ProxyJump gate",
    "  LocalForward 15432 localhost:5432",
    "Host *.internal",
    "  User nobody",
  ]
  // The first value counts, so the more specific block comes first.
  writeFileSync(join(folder, "config"), [...config.slice(6), ...config.slice(0, 6)].join("\n"))

  await createVault(app)
  await app.sees("Found 2 hosts in your OpenSSH configuration.")
  await app.press("Import ~/.ssh/config…")
  await app.sees("Host *.internal")
  await expect.poll(() => app.run("return document.activeElement.type"), { timeout: 40_000 }).toBe("password")
  await app.type("Passphrase for id_work", "wrong")
  await app.press("Import 2 hosts and 2 keys")
  await app.sees("The passphrase is wrong.")
  await app.type("Passphrase for id_work", "open sesame")
  await app.press("Import 1 key")
  await app.sees(/gate\n[^]*inside/)

  await app.type("Find a host", "inside")
  await app.strike(keys.enter)
  await app.sees(/[$#]\s*$/)

  await app.strike([keys.control, ","])
  await app.press("Export…")
  const exported = join(app.home, "exported")
  await app.withWindow("^Export hosts$", "windowfocus", "--sync")
  app.xdotool("key", "ctrl+a")
  app.xdotool("type", "--delay", 5, exported)
  app.xdotool("key", "Return")
  await app.sees("Exported 2 hosts")
  const resolved = execFileSync("ssh", ["-T", "-F", exported, "-G", "inside"], { encoding: "utf8" })
  expect(resolved).toMatch(/^proxyjump gate$/m)
  expect(resolved).toMatch(/^localforward 15432 \[localhost\]:5432$/m)
  expect(readFileSync(exported, "utf8")).not.toContain("PRIVATE")
})
