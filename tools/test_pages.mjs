// node tools/test_pages.mjs FOLDER RESULT: runs the tests in a folder of front/ and writes their results into the
// file RESULT, for tally.mjs. A file that has passed runs again only when vostel, a page or a test has changed.
import { readdirSync, writeFileSync } from "node:fs"
import { availableParallelism } from "node:os"
import { relative } from "node:path"
import { startVitest } from "vitest/node"

import { identity, readMemory, writeMemory } from "./memory.mjs"

const [folder, output] = process.argv.slice(2)
const build = "build/release"
const memoryFile = `${build}/passed_pages.json`
const memory = readMemory(memoryFile)
const now = identity(
  [`${build}/vostel`, `${build}/vostel-for-tests`],
  ["front"],
  (path) => !/^front\/(node_modules|dist)\//.test(path),
)

const files = readdirSync(`front/${folder}`, { recursive: true })
  .filter((name) => name.endsWith(".test.ts"))
  .map((name) => `${folder}/${name}`)
const waiting = files.filter((name) => memory[name]?.identity !== now)
const results = files.filter((name) => !waiting.includes(name)).map((name) => memory[name].result)
if (results.length) console.log(`Unchanged since they passed: ${results.length} of ${files.length} files`)

/** The name of a test that passed only at a later try, and why it failed before. */
const withReason = (test) =>
  [test.fullName, ...(test.result().errors ?? []).map(({ message }) => message)].join("\n  ")

/** Keeps the result of each file as soon as it's there. */
const reporter = {
  onTestModuleEnd(file) {
    const name = relative("front", file.moduleId)
    const tests = [...file.children.allTests()]
    const named = (wanted) => tests.filter(wanted).map((test) => test.fullName)
    const result = {
      name,
      passed: named((test) => test.result().state === "passed").length,
      failed: named((test) => test.result().state === "failed"),
      skipped: named((test) => test.result().state === "skipped").map(() => ""),
      secondTry: tests.filter((test) => test.diagnostic()?.flaky).map(withReason),
    }
    if (!file.ok() && !result.failed.length) result.failed.push("")
    results.push(result)
    if (result.failed.length || result.secondTry.length) return
    memory[name] = { identity: now, result }
    writeMemory(memoryFile, memory)
  },
  onTestRunEnd(_, errors) {
    if (errors.length) results.push({ name: folder, passed: 0, failed: errors.map((error) => error.message) })
  },
}

if (waiting.length) {
  // Pointer and keyboard are real in a window, and so is time: no more windows than processors.
  const workers = Math.min(4, Math.ceil(availableParallelism() / 2))
  const pace = folder === "e2e" ? { minWorkers: 1, maxWorkers: workers, maxConcurrency: 2 } : {}
  const options = { root: "front", run: true, watch: false, reporters: ["default", reporter], ...pace }
  await (await startVitest("test", waiting, options)).close()
}
writeFileSync(output, JSON.stringify(results))
