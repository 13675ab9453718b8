// How the window bears what a host pours out: `npx vite-node bench/window.ts` (needs build/release/vostel).
import { spawn } from "node:child_process"
import { writeFileSync } from "node:fs"
import { join } from "node:path"

import { App, keys } from "../front/e2e/app"
import { Sshd } from "../front/e2e/sshd"
import { connect, createVault } from "../front/e2e/vault"

const megabytes = 50

const server = await Sshd.start()
const app = await App.start()
try {
  const file = join(server.folder, "output")
  const line = "The quick brown fox jumps over the lazy dog, 0123456789 times, and on to the next line.\n"
  writeFileSync(file, line.repeat((megabytes * 1e6) / line.length) + "the very end\n")

  await createVault(app)
  await connect(app, server)

  await app.run(`
  const frame = () => new Promise(requestAnimationFrame)
  const measured = (window.measured = { begin: 0, longest: 0, strokes: 0 })
  addEventListener("keydown", async ({ key, timeStamp }) => {
    if (key === "Enter") measured.begin = timeStamp
    if (key !== "Control") return
    await frame()
    measured.longest = Math.max(measured.longest, performance.now() - timeStamp)
    ++measured.strokes
  }, true)
`)
  await app.strike(`cat ${file}`, [keys.enter])
  // No shell minds this key, and the page hears it like any other.
  const striking = spawn("xdotool", ["key", "--delay", "100", ...Array(2000).fill("Control_L")], {
    env: { ...process.env, DISPLAY: app.display },
  })
  const { total, longest, strokes } = await app.run<Record<string, number>>(`
  const frame = () => new Promise(requestAnimationFrame)
  while (!document.querySelector(".xterm-rows").textContent.includes("the very end")) await frame()
  await frame()
  return { total: performance.now() - measured.begin, ...measured }
`)
  striking.kill()
  if (strokes! < 10) throw new Error(`only ${strokes} key presses reached the page`)
  console.log(`cat_${megabytes}_mb_until_last_line_drawn vostel ${(total! / 1000).toFixed(2)} s`)
  console.log(`longest_unanswered_key_press vostel ${longest!.toFixed(0)} ms`)
} finally {
  await app[Symbol.asyncDispose]()
  await server[Symbol.asyncDispose]()
}
