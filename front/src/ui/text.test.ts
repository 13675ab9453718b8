import { expect, test } from "vitest"

import { ago, moment, plain } from "./text"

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

test("when it was", () => {
  const now = new Date(2027, 0, 2, 0, 30)
  const times = [new Date(2027, 0, 2, 0, 5), new Date(2027, 0, 1, 9, 14), new Date(2026, 2, 4, 23, 0)]
  expect(times.map((time) => moment(+time, +now))).toEqual([
    "today 00:05",
    "yesterday 09:14",
    "4 March 2026 23:00",
  ])
})
