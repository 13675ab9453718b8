import { expect, test } from "vitest"

import { isNewer } from "./version"

test("prereleases and numbers are ordered as in semantic versioning", () => {
  const versions = [
    "0.9.9",
    "0.10.0-alpha",
    "0.10.0-alpha.1",
    "0.10.0-beta.9",
    "0.10.0-beta.10",
    "0.10.0",
    "1.0.0",
  ]
  const later = versions.map((version) => versions.filter((other) => isNewer(other, version)).length)
  expect(later).toEqual([6, 5, 4, 3, 2, 1, 0])
  expect(isNewer("1.0.0+7", "1.0.0")).toBe(false)
})
