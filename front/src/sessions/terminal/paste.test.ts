import { expect, test } from "vitest"

import { lineCount, pasteable } from "./paste"

test.each([
  ["ls\x1b[201~\nrm -rf ~", "ls[201~\nrm -rf ~"],
  ["a\x03b\x9bc\x7f\td\r\ne", "abc\td\r\ne"],
  ["日本 é 😀", "日本 é 😀"],
])("pasting %j removes control characters", (text, pasted) => expect(pasteable(text)).toBe(pasted))

test.each([
  ["ls\n", 1],
  ["cd /\r\nls", 2],
  ["a\rb\r\r", 2],
])("%j has %i lines", (text, lines) => expect(lineCount(text)).toBe(lines))
