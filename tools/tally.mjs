// Adds up what the test runners have left in a folder, prints "N passed, N failed", exits with 1 unless all
// passed. A runner that left nothing, or a program that ended without telling its results, counts as failed.
import { readFileSync } from "node:fs"
import { join } from "node:path"

const folder = process.argv[2]
const read = (name) => readFileSync(join(folder, name), "utf8")
const total = { passed: 0, failed: 0, skipped: 0 }

function add(what, { passed = 0, failed = 0, skipped = 0 }, ended_well) {
  if (!ended_well && !failed) failed = 1
  if (failed) console.log(`failed: ${what}`)
  total.passed += passed
  total.failed += failed
  total.skipped += skipped
}

function collect(name, report) {
  try {
    report(read(name))
  } catch (error) {
    add(`${name}: ${error.message}`, {}, false)
  }
}

collect("programs.json", (text) => {
  for (const { name, ...counts } of JSON.parse(text)) add(name, counts, true)
})
collect("types", (status) =>
  add("types of the pages", { passed: status.trim() === "0" ? 1 : 0 }, status.trim() === "0"),
)
for (const name of ["pages", "windows"])
  collect(`${name}.json`, (text) => {
    const report = JSON.parse(text)
    add(
      name,
      { passed: report.numPassedTests, failed: report.numFailedTests, skipped: report.numPendingTests },
      report.success,
    )
  })

console.log(
  `${total.passed} passed, ${total.failed} failed${total.skipped ? `, ${total.skipped} skipped` : ""}`,
)
process.exit(total.failed ? 1 : 0)
