// node tools/tally.mjs FOLDER: adds up what the test runners have left in a folder, names what failed or passed only at
// its second try, and closes with "N passed, N failed". Exits with 1 unless all passed. A runner that left nothing
// counts as failed.
import { readFileSync } from "node:fs"
import { join } from "node:path"

const folder = process.argv[2]

function collect(name, results) {
  try {
    return results(readFileSync(join(folder, name), "utf8"))
  } catch (error) {
    return [{ name, passed: 0, failed: [error.message] }]
  }
}
const check = (name, what) =>
  collect(name, (status) =>
    status.trim() === "0" ? [{ passed: 1, failed: [] }] : [{ name: what, passed: 0, failed: [""] }],
  )

const results = [
  ...["programs.json", "pages.json", "windows.json"].flatMap((name) => collect(name, JSON.parse)),
  ...check("types", "the types of the pages"),
  ...check("format", "formatting: run tools/format"),
]
const all = (what) =>
  results.flatMap(({ name, ...result }) =>
    (result[what] ?? []).map((test) => [name, test].filter(Boolean).join(": ")),
  )

const passed = results.reduce((total, result) => total + result.passed, 0)
const failed = all("failed")
const skipped = results.flatMap((result) => result.skipped ?? [])
const forRoot = skipped.filter((reason) => /\broot\b/.test(reason)).length

for (const test of all("secondTry")) console.log(`passed only at the second try: ${test}`)
for (const { name, sanitizer } of results) if (sanitizer) console.log(`${name}: ${sanitizer}`)
for (const test of failed) console.log(`failed: ${test}`)
let last = `${passed} passed, ${failed.length} failed`
if (skipped.length) last += `, ${skipped.length} skipped`
if (forRoot) last += ` (${forRoot} require root)`
console.log(last)
process.exit(failed.length ? 1 : 0)
