import { readFileSync, readdirSync } from "node:fs"
import { dirname, join, normalize } from "node:path"
import { expect, test } from "vitest"

const root = import.meta.dirname
const floors = readFileSync(join(root, "floors.txt"), "utf8").trim().split("\n")
const files = readdirSync(root, { recursive: true, encoding: "utf8" }).filter(
  (file) => /\.tsx?$/.test(file) && file.includes("/"),
)

const typesOnly = /^(?:import|export) type [^"]*"[^"]*"/gm

/** The modules that a source imports, from the folder of the pages. */
const importsIn = (source: string, file: string) =>
  [...source.matchAll(/(?:from|import)\s*\(?\s*"(\.[^"]*)"/g)].map(([, path]) =>
    normalize(join(dirname(file), path!)),
  )
const sourceOf = (file: string) => readFileSync(join(root, file), "utf8")

test("Folders import only from themselves and from folders above them in floors.txt", () => {
  const floorOf = (path: string) => floors.indexOf(path.split("/")[0]!)
  expect(files.filter((file) => floorOf(file) < 0)).toEqual([])
  const upward = files.flatMap((file) =>
    importsIn(sourceOf(file), file)
      .filter((path) => floorOf(path) > floorOf(file))
      .map((path) => `${file} imports ${path}`),
  )
  expect(upward).toEqual([])
})

test("Modules don't import each other in circles", () => {
  const nameOf = (file: string) => file.replace(/(\/index)?\.tsx?$/, "")
  const imports = files.flatMap((file) =>
    importsIn(sourceOf(file).replace(typesOnly, ""), file).map((path) => [nameOf(file), path] as const),
  )
  // Only imports within circles, or between two of them, are left when those of all others are taken away.
  let left = imports
  for (let before = Infinity; left.length < before;) {
    before = left.length
    const importers = new Set(left.map(([importer]) => importer))
    const imported = new Set(left.map(([, path]) => path))
    left = left.filter(([importer, path]) => imported.has(importer) && importers.has(path))
  }
  expect(left.map(([importer, path]) => `${importer} imports ${path}`)).toEqual([])
})
