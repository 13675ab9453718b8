// The window with a few and with thousands of hosts: `npx vite-node bench/many_hosts.ts [COUNTS]`. Needs
// build/release/vostel.
import { mkdirSync, readFileSync, readdirSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"

import { App, keys } from "../front/e2e/app"
import { createVault, password } from "../front/e2e/vault"

const counts = process.argv.length > 2 ? process.argv.slice(2).map(Number) : [40, 5000]

/** Waits in the page until the condition is true: polling from here would take longer than what is measured. */
const until = (app: App, condition: string) =>
  app.run(`while (!(${condition})) await new Promise((resolve) => setTimeout(resolve, 1))`)

async function measure(app: App, count: number) {
  const report = (name: string, value: number, unit: string) =>
    console.log(`${name}_${count}_hosts vostel ${value.toFixed(0)} ${unit}`)
  const timed = async (name: string, work: () => Promise<unknown>) => {
    const start = performance.now()
    await work()
    report(name, performance.now() - start, "ms")
  }
  const config = Array.from(
    { length: count },
    (_, index) => `Host machine-${index}\n  HostName 10.0.${index >> 8}.${index & 255}\n  User ops\n`,
  )
  mkdirSync(join(app.home, ".ssh"), { mode: 0o700 })
  writeFileSync(join(app.home, ".ssh/config"), config.join(""))
  await createVault(app)
  await app.press("Import ~/.ssh/config…")
  const button = `Import ${count} hosts`
  await app.sees(button)
  await timed("import", async () => {
    await app.press(button)
    await until(app, "!document.querySelector('.import-page')")
  })

  await app.type("Find a host", "machine-")
  await timed("search", async () => {
    await app.strike("7")
    await until(app, "document.querySelector('#hosts [role=option] mark')?.textContent === 'machine-7'")
  })

  await sleep(60_000)
  report("memory_a_minute_after_import", memoryOf(app), "MB")

  await app.strike([keys.control, keys.shift, "l"]).catch(() => {}) // locking the vault ends the page
  await app.type("Password", password)
  await timed("unlock", async () => {
    await app.press("Unlock")
    await until(app, "document.querySelector('#hosts [role=option]')")
  })
}

/** The memory of the program and its pages, in MB. Shared memory is counted once. */
function memoryOf(app: App): number {
  const read = (pid: string, file: string) => {
    try {
      return readFileSync(`/proc/${pid}/${file}`, "utf8")
    } catch {
      return "" // it has ended
    }
  }
  const pids = readdirSync("/proc").filter((name) => /^\d+$/.test(name))
  const ours = pids.filter(
    (pid) =>
      read(pid, "environ").includes(`HOME=${app.home}\0`) && !read(pid, "comm").startsWith("WebKitWebDrive"),
  )
  const sizes = ours.map((pid) => Number(/^Pss: *(\d+)/m.exec(read(pid, "smaps_rollup"))?.[1] ?? 0))
  return sizes.reduce((sum, size) => sum + size, 0) / 1000
}

for (const count of counts) {
  const app = await App.start()
  await measure(app, count).finally(() => app[Symbol.asyncDispose]())
}
