// node tools/run_tests.mjs BUILD RESULT: runs the test programs that CMake lists in a build folder, each in pieces
// side by side, and writes their results into the file RESULT, for tally.mjs. A piece that has passed runs again
// only when its program has changed.
import { execFileSync, spawn } from "node:child_process"
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { availableParallelism, tmpdir } from "node:os"
import { join } from "node:path"

import { identity, readMemory, writeMemory } from "./memory.mjs"

const [build, output] = process.argv.slice(2)
const memoryFile = join(build, "passed_tests.json")
const always = ["app", "agents"] // they also test the source files and vostel-bridge
const longest = 300_000 // milliseconds: a piece that takes longer hangs

/** Runs one piece of a program: every so many-th test. */
async function run({ program, pieces }, piece) {
  const folder = mkdtempSync(join(tmpdir(), "vostel-tests-"))
  const report = join(folder, "report.json")
  const env = {
    ...process.env,
    GTEST_TOTAL_SHARDS: pieces.length,
    GTEST_SHARD_INDEX: piece,
    GTEST_OUTPUT: `json:${report}`,
    // Also catches what a process reports whose output a test reads or drops.
    ASAN_OPTIONS: `${process.env.ASAN_OPTIONS ?? ""}:log_path=${join(folder, "sanitizer")}`,
  }
  const begin = performance.now()
  const { code, said } = await new Promise((resolve) => {
    const child = spawn(program, {
      env,
      stdio: ["ignore", "pipe", "pipe"],
      timeout: longest,
      killSignal: "SIGKILL",
    })
    const said = []
    child.stdout.on("data", (text) => said.push(text))
    child.stderr.on("data", (text) => said.push(text))
    child.on("error", (error) => said.push(Buffer.from(`${error}\n`)))
    child.on("close", (code) => resolve({ code, said: Buffer.concat(said).toString() }))
  })
  const seconds = (performance.now() - begin) / 1000
  const logs = readdirSync(folder).filter((name) => name.startsWith("sanitizer"))
  const text = said + logs.map((name) => readFileSync(join(folder, name), "utf8")).join("")
  // Of a thread that a busy computer didn't stop in time, the leak checker says that it may be wrong.
  const sure = !text.includes("False leaks are possible")
  const sanitizer = sure ? /^SUMMARY: (\w+Sanitizer.*)/m.exec(text)?.[1] : undefined
  const result = { ...read(report, said, code === 0 && !sanitizer), sanitizer, seconds }
  rmSync(folder, { recursive: true })
  if (result.failed.length) process.stdout.write(about(result.failed, text))
  return result
}

/** What the failed tests printed; everything if a sanitizer or a crash ended the program. */
function about(failed, text) {
  const own = text
    .split(/^(?=\[ RUN {6}\] )/m)
    .filter(
      (part) =>
        failed.some((name) => part.startsWith(`[ RUN      ] ${name}\n`)) && part.includes("[  FAILED  ]"),
    )
    .map((part) => part.slice(0, part.indexOf("\n", part.indexOf("[  FAILED  ]")) + 1))
  return own.length === failed.length ? own.join("") : text
}

function read(report, said, endedWell) {
  let cases = []
  try {
    cases = JSON.parse(readFileSync(report, "utf8")).testsuites.flatMap((suite) => suite.testsuite)
  } catch {
    // It ended before it wrote its report.
  }
  const failed = cases.filter((test) => test.failures).map((test) => `${test.classname}.${test.name}`)
  if (!failed.length && !endedWell) failed.push([...said.matchAll(/\[ RUN +\] (\S+)/g)].at(-1)?.[1] ?? "")
  const skipped = [...said.matchAll(/: Skipped\n(.*)/g)].map(([, reason]) => reason)
  const passed = cases.filter((test) => test.result === "COMPLETED" && !test.failures).length
  return { passed, failed, skipped }
}

const memory = readMemory(memoryFile)
const programs = []
const waiting = []
const { tests } = JSON.parse(execFileSync("ctest", ["--test-dir", build, "--show-only=json-v1"]))
for (const { name, command } of tests) {
  // Tests read scripts and records beside their sources.
  const now = identity([command[0]], ["tests"], (path) => !/\.(cpp|h)$/.test(path))
  const { identity: then, seconds = 20, pieces = [] } = memory[name] ?? {}
  const program = { name, program: command[0], seconds, pieces }
  if (then !== now || always.includes(name))
    program.pieces = Array(Math.min(Math.ceil(seconds / 4), 8)).fill(null)
  memory[name] = { identity: now, seconds, pieces: [...program.pieces] }
  programs.push(program)
  program.pieces.forEach((passed, piece) => passed || waiting.push({ program, piece }))
}
const unchanged = programs.filter(({ pieces }) => pieces.every(Boolean)).map(({ name }) => name)
if (unchanged.length) console.log(`Unchanged since they passed: ${unchanged.join(", ")}`)
waiting.sort((a, b) => b.program.seconds - a.program.seconds) // the longest begin first

const again = []
async function work() {
  for (let next; (next = waiting.shift());) {
    const { program, piece } = next
    const result = await run(program, piece)
    program.pieces[piece] = result
    if (!result.failed.length) memory[program.name].pieces[piece] = result
    else if (!result.sanitizer) again.push(next)
    if (program.pieces.every(Boolean)) {
      const seconds = program.pieces.reduce((total, piece) => total + piece.seconds, 0)
      memory[program.name].seconds = seconds
      const failed = program.pieces.some((piece) => piece.failed.length)
      console.log(`${failed ? "FAILED" : "passed"} ${program.name} (${seconds.toFixed(1)} s)`)
    }
    writeMemory(memoryFile, memory)
  }
}
await Promise.all(Array.from({ length: availableParallelism() }, work))

// Beside so many others, a test may have run out of time. The result names it all the same.
for (const { program, piece } of again) {
  const { failed } = program.pieces[piece]
  console.log(`Once more, by itself: ${program.name}, with ${failed.join(", ")}`)
  const result = await run(program, piece)
  program.pieces[piece] = result.failed.length ? result : { ...result, secondTry: failed }
}

const results = programs.flatMap(({ name, pieces }) => pieces.map((piece) => ({ name, ...piece })))
writeFileSync(output, JSON.stringify(results))
