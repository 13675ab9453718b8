import { spawnSync } from "node:child_process"
import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs"
import { tmpdir } from "node:os"
import { join } from "node:path"
import { expect, test } from "vitest"

import { App, keys, program } from "./app"
import { Releases } from "./releases"
import { createVault } from "./vault"
import { until } from "./wait"

test.concurrent("a new release is found, described, installed and started", async () => {
  await using releases = await Releases.start()
  const binary = join(releases.folder, "running")
  copyFileSync(`${program}-for-tests`, binary)
  // With these settings, as with many input methods, a thread watches files until the process ends.
  const env = { ...releases.env, GSETTINGS_BACKEND: "keyfile" }
  await using app = await App.start({ binary, env })
  await createVault(app)
  await app.strike([keys.control, ","])
  await app.press("Check for updates")
  await app.sees("You have the latest version.")

  const started = join(app.home, "started")
  const file = `#!/bin/sh\ntouch '${started}'\n`
  releases.publish({ version: "99.0.0", notes: "Everything.", file })
  await app.press("Check for updates")
  await app.sees(
    /New version\s+99.0.0, ready to install\s+Restart to update\s+Nothing is running.\s+What’s new\s+Everything./,
  )
  const { version, state } = await app.run<{ version: string; state: object }>(`
    const state = { file: "update-state.local.json", key: "updateState" }
    return { version: await __VOSTEL__.invoke("app.version"), state: await __VOSTEL__.invoke("store.get", state) }
  `)
  expect(state).toMatchObject({ currentVersion: version, pendingUpdate: { installScheduled: false } })

  await app.press("Restart to update").catch(() => {}) // the page may be gone before it confirms the click
  await until("the new release never started", async () => ({ done: existsSync(started), state: "" }))
  expect(readFileSync(binary, "utf8")).toBe(file)
  const kept = (name: string) =>
    JSON.parse(readFileSync(join(app.home, ".local/share/com.corvane.vostel", name), "utf8"))
  expect(kept("updates/confirmed-good.json")).toEqual({ version }) // the page has reported that it works
  expect(kept("update-state.local.json").updateState).toMatchObject({
    pendingUpdate: { targetVersion: "99.0.0", installScheduled: true },
    lastConfirmedGoodVersion: version,
    activeChannel: "stable",
    installRing: "general",
  })
})

test.concurrent("a build without updates shows only its version", async () => {
  await using app = await App.start()
  await createVault(app)
  await app.strike([keys.control, ","])
  await app.sees(/About\s+Version\s+\d\S+\s+This computer\s+\w/)
  expect(await app.text()).not.toContain("Updates")
  await app.sees(`Version\n${await app.run("return __VOSTEL__.invoke('app.version')")}`)
})

test("--version and --help work without a display", () => {
  const run = (argument: string) => spawnSync(program, [argument], { env: {}, encoding: "utf8" }).stdout
  expect(run("--version")).toMatch(/^vostel \d+\.\d+\.\d+\S*\n$/)
  expect(run("--help")).toContain("Usage: vostel")
})

test("a start without a display isn’t counted as a failed start of the release", () => {
  const home = mkdtempSync(join(tmpdir(), "vostel-e2e-"))
  const env = { PATH: process.env.PATH, HOME: home, DBUS_SESSION_BUS_ADDRESS: "disabled:" }
  const { stderr } = spawnSync(program, { env, encoding: "utf8" })
  expect(stderr).toContain("No display is available")
  expect(existsSync(join(home, ".local/share/com.corvane.vostel/updates/run.marker"))).toBe(false)
  rmSync(home, { recursive: true })
})
