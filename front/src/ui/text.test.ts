import { expect, test } from "vitest"

import { ago, exactTime, folded, inBrief, moment, plain, reasonOf, shortMoment, sizeText } from "./text"

test.each([
  ["web\x1b]0;x\x07-1", "web ]0;x -1"],
  ["invoice\u202Efdp.exe", "invoice fdp.exe"],
  ["two\r\nlines\u2028three", "two lines three"],
  ["é 日本 👩‍👩‍👧", "é 日本 👩‍👩‍👧"],
  ["x".repeat(1e6), `${"x".repeat(199)}…`],
])("%j stands as plain text", (text, shown) => expect(plain(text)).toBe(shown))

test.each([
  ["İSTANBUL", "istanbul"],
  ["École", "e\u0301cole"],
])("a search takes %j for %j", (text, same) => expect(folded(text)).toBe(folded(same)))

test.each([
  "Failed to connect: ",
  "Failed to open SFTP session: SSH error: Connection failed: ",
  "Failed to create SFTP session: sftp-server did not start cleanly: ",
  "Failed to open SFTP session: SSH error: Connection failed: Failed to request SFTP subsystem: ",
])("of a connection that failed with %j, only the reason is shown, without a host’s id", (what) => {
  const error = `${what}Choose its jump hosts again. [${crypto.randomUUID()}]`
  expect(reasonOf(error)).toBe("Choose its jump hosts again.")
})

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

test("an exact time is the same in every language", () => {
  expect(exactTime(+new Date(2027, 2, 4, 9, 31))).toBe("2027-03-04 09:31:00")
})

test("when it was", () => {
  const now = new Date(2027, 0, 2, 0, 30)
  const times = [new Date(2027, 0, 2, 0, 5), new Date(2027, 0, 1, 9, 14), new Date(2026, 2, 4, 23, 0)]
  expect(times.map((time) => moment(+time, +now))).toEqual([
    "today at 00:05",
    "yesterday at 09:14",
    "March 4, 2026 at 23:00",
  ])
})

test("sizes and times in a column", () => {
  const sizes = [0, 999, 999_960, 14_200, 4_900_000].map(sizeText)
  expect(sizes).toEqual(["0 B", "999 B", "1.0 MB", "14.2 KB", "4.9 MB"])
  const now = +new Date("2026-12-31T15:00")
  const times = ["2026-12-31T13:52", "2026-12-29T09:31", "2026-03-04T10:00", "2024-03-04T10:00"]
  const shown = times.map((time) => shortMoment(+new Date(time), now))
  expect(shown).toEqual(["today 13:52", "Dec 29 09:31", "Mar 4", "Mar 4, 2024"])
})

test.each([
  [
    "Failed to delete: IO error: Failed to remove file: Permission denied",
    "Couldn’t delete: Permission denied",
  ],
  ["IO error: Refusing to follow a link: /srv/a", "Refusing to follow a link: /srv/a"],
  ["“c.txt” already exists.", "“c.txt” already exists."],
])("%s", (reason, brief) => expect(inBrief(reason)).toBe(brief))
