import { readFileSync, readdirSync } from "node:fs"
import { dirname, join, normalize } from "node:path"
import { expect, test } from "vitest"

const root = import.meta.dirname
const floors = readFileSync(join(root, "floors.txt"), "utf8").trim().split("\n")

/** The modules that a file imports, from the folder of the pages. */
const importsOf = (file: string) =>
  [...readFileSync(join(root, file), "utf8").matchAll(/(?:from|import)\s*\(?\s*"(\.[^"]*)"/g)].map(
    ([, path]) => normalize(join(dirname(file), path!)),
  )

test("Folders import only from themselves and from folders above them in floors.txt", () => {
  const files = readdirSync(root, { recursive: true, encoding: "utf8" }).filter(
    (file) => /\.tsx?$/.test(file) && file.includes("/"),
  )
  const floorOf = (path: string) => floors.indexOf(path.split("/")[0]!)
  expect(files.filter((file) => floorOf(file) < 0)).toEqual([])
  const upward = files.flatMap((file) =>
    importsOf(file)
      .filter((path) => floorOf(path) > floorOf(file))
      .map((path) => `${file} imports ${path}`),
  )
  expect(upward).toEqual([])
})
