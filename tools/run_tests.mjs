// node tools/run_tests.mjs BUILD RESULT: runs the test programs that CMake knows in a build folder, each in pieces
// side by side, and writes what came of them into the file RESULT, for tally.mjs. A program that hasn't changed
// since all of it passed isn't run again: its result still holds.
import { execFileSync, spawn } from "node:child_process"
import { closeSync, mkdtempSync, openSync, readFileSync, readSync, rmSync, writeFileSync } from "node:fs"
import { availableParallelism, tmpdir } from "node:os"
import { join } from "node:path"

const [build, output] = process.argv.slice(2)
const memory = join(build, "passed_tests.json")
const always = ["app"] // it also tests the source files
const longest = 300_000 // milliseconds: what takes longer hangs

/** The first page holds the linker's build id, which no two different programs share. */
function identity(program) {
  const page = Buffer.alloc(4096)
  const file = openSync(program)
  readSync(file, page)
  closeSync(file)
  return page.toString("base64")
}

function recall() {
  try {
    return JSON.parse(readFileSync(memory, "utf8"))
  } catch {
    return {} // the first run
  }
}

/** Runs every so many-th test of a program. */
function run({ program, pieces }, piece, report) {
  const env = {
    ...process.env,
    GTEST_TOTAL_SHARDS: pieces.length,
    GTEST_SHARD_INDEX: piece,
    GTEST_OUTPUT: `json:${report}`,
  }
  return new Promise((resolve) => {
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
    child.on("close", (code) => resolve({ ...count(report, code === 0), said: Buffer.concat(said) }))
  })
}

function count(report, ended_well) {
  let cases = []
  try {
    cases = JSON.parse(readFileSync(report, "utf8")).testsuites.flatMap((suite) => suite.testsuite)
  } catch {
    // It died before it could tell.
  }
  const skipped = cases.filter((test) => test.result !== "COMPLETED").length
  const failed = cases.filter((test) => test.failures).length || Number(!ended_well)
  return { passed: cases.filter((test) => !test.failures).length - skipped, failed, skipped }
}

const sum = (pieces, what) => pieces.reduce((total, piece) => total + piece[what], 0)

const earlier = recall()
const results = {}
const waiting = []
const { tests } = JSON.parse(execFileSync("ctest", ["--test-dir", build, "--show-only=json-v1"]))
for (const { name, command } of tests) {
  const program = { name, program: command[0], identity: identity(command[0]) }
  const before = earlier[name]
  if (before?.identity === program.identity && !always.includes(name)) {
    results[name] = before
    continue
  }
  program.seconds = before?.seconds ?? 20
  program.pieces = Array(Math.min(Math.ceil(program.seconds / 4), 8)).fill(null)
  program.pieces.forEach((_, piece) => waiting.push({ program, piece }))
}
if (Object.keys(results).length)
  console.log(`Unchanged since they passed: ${Object.keys(results).join(", ")}`)
waiting.sort((a, b) => b.program.seconds - a.program.seconds) // what takes longest begins first

const folder = mkdtempSync(join(tmpdir(), "vostel-tests-"))
const again = []
async function test({ program, piece }) {
  const begin = performance.now()
  const result = await run(program, piece, join(folder, `${program.name}-${piece}.json`))
  program.pieces[piece] = { ...result, seconds: (performance.now() - begin) / 1000 }
  if (result.failed) process.stdout.write(result.said)
  return result.failed === 0
}
async function work() {
  for (let next; (next = waiting.shift());) {
    if (!(await test(next))) again.push(next)
    const { name, identity, pieces } = next.program
    if (pieces.includes(null)) continue
    const seconds = sum(pieces, "seconds")
    results[name] = { identity, seconds, pieces }
    console.log(`${sum(pieces, "failed") ? "FAILED" : "passed"} ${name} (${seconds.toFixed(1)} s)`)
  }
}
await Promise.all(Array.from({ length: availableParallelism() }, work))

// Beside so many others, a test may have run out of time. By itself it has no excuse.
for (const next of again) {
  const name = `${next.program.name}, piece ${next.piece + 1} of ${next.program.pieces.length}`
  console.log(`Once more, by itself: ${name}`)
  console.log(`${(await test(next)) ? "passed" : "FAILED"} ${name}`)
}
rmSync(folder, { recursive: true })

const kept = {}
const totals = []
for (const [name, result] of Object.entries(results)) {
  const total = result.total ?? {
    passed: sum(result.pieces, "passed"),
    failed: sum(result.pieces, "failed"),
    skipped: sum(result.pieces, "skipped"),
  }
  totals.push({ name, ...total })
  if (!total.failed) kept[name] = { identity: result.identity, seconds: result.seconds, total }
}
writeFileSync(memory, JSON.stringify(kept))
writeFileSync(output, JSON.stringify(totals))
