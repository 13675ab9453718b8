import { execFileSync } from "node:child_process"
import { existsSync, mkdirSync, readFileSync, readdirSync, symlinkSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { openTerminal } from "./vault"
import { until } from "./wait"

const becomes = (what: string, is: () => boolean) =>
  until(`${what} didn't happen`, async () => ({ done: is(), state: "" }))

test.concurrent("the file list opens in the terminal's folder and changes the host's files", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const shop = join(server.folder, "shop")
  mkdirSync(join(shop, "public"), { recursive: true })
  writeFileSync(join(shop, "public", "index.html"), "<h1>Lamps</h1>")
  const hurts = Buffer.from(`${shop}/it's "a" \n \xff `, "latin1")
  for (const file of ["notes.txt", "draft.txt", hurts])
    writeFileSync(typeof file === "string" ? join(shop, file) : file, "hello")

  symlinkSync("releases/42", join(shop, "current"))
  execFileSync("tar", ["czf", join(shop, "site.tar.gz"), "public"], { cwd: shop })

  await openTerminal(app, server)
  await app.strike(`cd ${shop}`, [keys.enter])
  await app.strike([keys.control, keys.shift, "o"])
  await app.sees("notes.txt")

  await app.strike("pub", keys.enter)
  await app.sees("index.html")
  await app.strike(keys.backspace)
  await app.sees("notes.txt")

  await app.strike("site", keys.enter)
  await app.sees("public/index.html")
  await app.answer("Extract here")
  await becomes("the extraction", () => existsSync(join(shop, "site/public/index.html")))
  await app.sees(/site\s*\//)

  await app.strike("curr")
  await app.sees(/current\s*→\s*releases\/42/)

  await app.strike(keys.escape, "notes", keys.f2) // Escape begins another name
  await app.strike("read me", keys.enter) // replaces the name without its extension
  await app.sees("read me.txt")
  expect(readdirSync(shop)).toContain("read me.txt")

  await app.strike("draft", keys.remove)
  await app.sees("Deletes one file on 127.0.0.1")
  await app.answer("Delete")
  await becomes("the deletion", () => !existsSync(join(shop, "draft.txt")))

  await app.strike("it's", keys.f5)
  const copy = Buffer.concat([Buffer.from(`${app.home}/`), hurts.subarray(shop.length + 1)])
  await becomes("the copy", () => existsSync(copy))
  expect(readFileSync(copy, "utf8")).toBe("hello")

  server.drop()
  await app.sees("Reconnect")
  await app.strike(keys.enter)
  await app.sees(/read me.txt(?![^]*Reconnect)[^]*Copied to this computer[^]* at \d\d:\d\d/)

  await app.strike("read me", keys.f4)
  await app.sees("hello")
})
