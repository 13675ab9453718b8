// Remembers which tests have passed, for the programs that run them.
import { createHash } from "node:crypto"
import { closeSync, openSync, readdirSync, readFileSync, readSync, renameSync, writeFileSync } from "node:fs"
import { join } from "node:path"

export function readMemory(file) {
  try {
    return JSON.parse(readFileSync(file, "utf8"))
  } catch {
    return {} // the first run
  }
}

/** Replaces the file atomically, as the tests may be stopped at any time. */
export function writeMemory(file, memory) {
  writeFileSync(`${file}.new`, JSON.stringify(memory))
  renameSync(`${file}.new`, file)
}

/** Returns a text that changes with the contents of these programs and of the files below these folders. */
export function identity(programs, folders, matters = () => true) {
  const hash = createHash("sha256").update(String(process.getuid() === 0)) // root runs more tests
  programs.forEach((program) => hash.update(buildId(program)))
  for (const folder of folders)
    for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath ?? entry.path, entry.name)
      if (entry.isFile() && matters(path)) hash.update(path).update(readFileSync(path))
    }
  return hash.update(readFileSync("package-lock.json")).digest("hex")
}

/** The first page holds the linker's build ID, which differs between any two programs. */
function buildId(program) {
  const page = Buffer.alloc(4096)
  const file = openSync(program)
  readSync(file, page)
  closeSync(file)
  return page
}
