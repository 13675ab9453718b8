// Compares the window with other terminals, one after the other, each with a shell on the same server and the
// same display: `npx vite-node bench/window.ts [ROUNDS]`. Needs build/release/vostel,
// build/release/bench/screen, bash on this computer, and xterm and alacritty; one that isn't installed is
// left out.
import { execFile, execFileSync, spawn, spawnSync } from "node:child_process"
import { once } from "node:events"
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join, resolve } from "node:path"
import { setTimeout as sleep } from "node:timers/promises"
import { promisify } from "node:util"

import { App, program } from "../front/e2e/app"
import { Sshd } from "../front/e2e/sshd"
import { createVault, password } from "../front/e2e/vault"

const rounds = Number(process.argv[2] ?? 2)
const screen = resolve(import.meta.dirname, "../build/release/bench/screen")

// What to look for on the screen: a line of this color above each prompt, and the ring around vostel's
// password field.
const promptColour = "ff00ff"
const prompt = "\x1b[48;5;201m\x1b[K\x1b[0m\n$ "
const ringColour = "7fb0f0"

const server = await Sshd.start()
const app = await App.start()
const env = {
  PATH: process.env.PATH,
  LANG: "C.UTF-8",
  DISPLAY: app.display,
  GDK_BACKEND: "x11",
  NO_AT_BRIDGE: "1",
  DBUS_SESSION_BUS_ADDRESS: "disabled:",
  HOME: app.home,
  XDG_RUNTIME_DIR: join(app.home, "run"),
}
const output = join(server.folder, "output")

const words = (text: string) => text.split(/\s+/)
const ssh = words(`ssh -F none -i ${join(server.folder, "key")} -p ${server.port} -o StrictHostKeyChecking=no
  -o UserKnownHostsFile=/dev/null -o LogLevel=ERROR ${server.user}@127.0.0.1`)

interface Terminal {
  command: string[]
  /** The color that appears once it has started. */
  content: string
  /** The steps from there to the prompt. */
  open?: () => Promise<void>
}

/** Gives the others the same number of columns and rows as vostel, and as many lines of scrollback. */
const terminals: Record<string, Terminal> = {
  vostel: { command: [program], content: ringColour, open: openHost },
  xterm: { command: [...words("xterm -geometry 157x44 -sl 10000 -e"), ...ssh], content: promptColour },
  alacritty: {
    command: [
      ...words("alacritty -o window.dimensions.columns=157 window.dimensions.lines=44 font.size=10 -e"),
      ...ssh,
    ],
    content: promptColour,
  },
}

async function openHost() {
  app.xdotool("type", password)
  app.xdotool("key", "Return")
  await sleep(1500)
  app.xdotool("type", "127.0.0.1")
  await untilPrompt("Return")
}

interface Running {
  pid: number
  /** Milliseconds until it has shown its content. */
  start: number
}

/** Each measurement continues in the terminal of the one before. */
const measurements: Record<string, [unit: string, measure: (terminal: Running) => Promise<number>]> = {
  start_until_content: ["ms", async ({ start }) => start],
  memory_of_a_fresh_terminal: ["MB", memory],
  key_until_drawn_median: ["ms", () => key(0.5)],
  key_until_drawn_95_percent: ["ms", () => key(0.95)],
  processor_time_in_20_s_of_idle_prompt: ["ms", idle],
  print_50_mb_until_last_line_drawn: ["s", print],
  memory_after_150_mb_of_output: ["MB", memory],
  ctrl_c_in_output_until_prompt: ["ms", interrupt],
}

async function key(part: number) {
  const { stdout } = await promisify(execFile)(screen, ["keys", "200"], { env })
  const times = stdout.trim().split("\n").map(Number)
  return times.sort((one, other) => one - other)[times.length * part]!
}

async function idle({ pid }: Running) {
  await sleep(60_000) // for up to a minute after its start and after typing, a page still frees memory
  const before = processorTime(pid)
  await sleep(20_000)
  return processorTime(pid) - before
}

async function print() {
  const times = []
  for (let i = 0; i < 3; ++i) {
    app.xdotool("type", `cat ${output}`)
    times.push(await untilPrompt("Return"))
  }
  return Math.min(...times) / 1000
}

async function interrupt() {
  app.xdotool("type", "yes The quick brown fox jumps over the lazy dog")
  app.xdotool("key", "Return")
  await sleep(1000)
  return untilPrompt("ctrl+c")
}

/** Milliseconds from now until a color appears on the screen. */
async function untilSeen(colour: string) {
  const start = performance.now()
  await promisify(execFile)(screen, ["comes", colour], { env, timeout: 120_000 })
  return performance.now() - start
}

/** Presses a key, and returns the milliseconds until the next prompt. */
function untilPrompt(key: string) {
  const seen = untilSeen(promptColour)
  app.xdotool("key", key)
  return seen
}

/** A process and all its descendants. */
function family(pid: number): number[] {
  const children = readdirSync(`/proc/${pid}/task`).flatMap((thread) =>
    readFileSync(`/proc/${pid}/task/${thread}/children`, "utf8").split(" ").filter(Boolean).map(Number),
  )
  return [pid, ...children.flatMap(family)]
}

/** In MB, with shared memory counted once. vostel's value includes its spare window. */
async function memory({ pid }: Running) {
  await sleep(3000)
  const sizes = family(pid).map((pid) =>
    /^Pss: *(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8")),
  )
  return sizes.reduce((sum, size) => sum + Number(size![1]) / 1000, 0)
}

/** In milliseconds. */
const processorTime = (pid: number) =>
  Number(execFileSync(screen, ["worked", ...family(pid).map(String)], { encoding: "utf8" }))

type Values = Record<string, number>

/** Starts a terminal, runs all measurements and ends it. */
async function measureAll({ command, content, open }: Terminal): Promise<Values> {
  const seen = untilSeen(content)
  const child = spawn(command[0]!, command.slice(1), { env, stdio: "ignore" })
  const running = { pid: child.pid!, start: await seen }
  await open?.()
  const values: Values = {}
  for (const [name, [, measure]] of Object.entries(measurements)) values[name] = await measure(running)
  const ended = once(child, "exit")
  child.kill()
  await ended
  return values
}

/** The best time of each counts, because other load on the computer only makes it longer. */
function report({ vostel, ...peers }: Record<string, Values[]>) {
  for (const [name, [unit]] of Object.entries(measurements)) {
    const least = (rounds: Values[]) => Math.min(...rounds.map((values) => values[name]!))
    const shown = (value: number) => `${value.toFixed(value < 100 ? 1 : 0)} ${unit}`
    const ours = least(vostel!)
    const result = `${name} vostel ${shown(ours)}`
    if (!Object.keys(peers).length) console.log(result)
    for (const [peer, rounds] of Object.entries(peers)) {
      const theirs = least(rounds)
      const ratio = (theirs / ours).toFixed(2)
      console.log(`${result} ${peer} ${shown(theirs)} ratio ${ratio}`)
    }
  }
}

try {
  writeFileSync(join(server.folder, ".profile"), `PS1='${prompt}'\n`)
  const line = "The quick brown fox jumps over the lazy dog, 0123456789 times, and on to the next line.\n"
  writeFileSync(output, line.repeat(50e6 / line.length))

  await createVault(app)
  await app.type("Address", `${server.user}@127.0.0.1:${server.port}`)
  await app.choose("Sign in with", "Key")
  await app.paste("Private key", server.key)
  await app.press("Save")
  await sleep(1000)
  await app.press("Close").catch(() => {}) // ends the driver, but not the display
  await sleep(1000)

  const all: Record<string, Values[]> = {}
  for (let round = 0; round < rounds; ++round)
    for (const [name, terminal] of Object.entries(terminals))
      if (!spawnSync("which", terminal.command.slice(0, 1)).status)
        (all[name] ??= []).push(await measureAll(terminal))
  report(all)
} finally {
  await app[Symbol.asyncDispose]()
  await server[Symbol.asyncDispose]()
}
