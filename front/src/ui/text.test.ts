import { expect, test } from "vitest"

import { ago, plain } from "./text"

test.each([
  ["web\x1b]0;x\x07-1", "web ]0;x -1"],
  ["invoice\u202Efdp.exe", "invoice fdp.exe"],
  ["two\r\nlines\u2028three", "two lines three"],
  ["é 日本 👩‍👩‍👧", "é 日本 👩‍👩‍👧"],
  ["x".repeat(1e6), `${"x".repeat(199)}…`],
])("%j stands as plain text", (text, shown) => expect(plain(text)).toBe(shown))

test("how long ago", () => {
  const now = Date.now()
  expect([30, 720, 7200, 86_400, 2_700_000].map((seconds) => ago(now - seconds * 1000, now))).toEqual([
    "just now",
    "12m ago",
    "2h ago",
    "1d ago",
    "1mo ago",
  ])
})
