import { Terminal } from "@xterm/xterm"
import { expect, test } from "vitest"

import { countCells } from "./cellWidths"
import { limitWork } from "./limits"
import { addSequences, belowText } from "./sequences"

const cols = 20
let isReversed = false
async function printed(text: string, scrollback = 100) {
  const terminal = new Terminal({ cols, rows: 5, scrollback, allowProposedApi: true })
  limitWork(terminal)
  addSequences(terminal, (on) => (isReversed = on))
  countCells(terminal)
  const begin = process.cpuUsage()
  await new Promise<void>((done) => terminal.write(text, done))
  const { user } = process.cpuUsage(begin) // CPU time, so that other programs don't matter
  const { active } = terminal.buffer
  const lines = Array.from({ length: active.length }, (_, line) =>
    active.getLine(line)!.translateToString(true),
  )
  return {
    took: user / 1000, // in milliseconds
    lines,
    cursor: active.cursorX,
    cell: active.getLine(0)!.getCell(0)!,
  }
}

test.each([..."STLMIZb"])("ESC[2147483647%s does what it can, and no more", async (final) => {
  const few = await printed(`one\r\ntwo\x1b[5;3Hx\x1b[${final === "b" ? 5 * cols : cols}${final}`)
  const many = await printed(`one\r\ntwo\x1b[5;3Hx\x1b[2147483647${final}`)
  expect(many.lines).toEqual(few.lines)
  expect(many.cursor).toBe(few.cursor)
  expect(many.took).toBeLessThan(200)
})

test("a new session begins below all text, also where the former one stood above it", async () => {
  const after = async (text: string) => (await printed(`${text}\r\n${belowText}new`)).lines.slice(0, 6)
  expect(await after("one\r\ntwo\x1b[3A")).toEqual(["one", "two", "new", "", ""])
  expect(await after("one")).toEqual(["one", "new", "", "", ""])
  expect(await after("one\x1b[5;1Hfive\x1b[H")).toEqual(["one", "", "", "", "five", "new"])
})

test("a program can swap light and dark", async () => {
  await printed("\x1b[?5h")
  expect(isReversed).toBe(true)
  await printed("\x1b[?5;25l")
  expect(isReversed).toBe(false)
})

test("only a limited number of marks is joined to a character", async () => {
  for (const marks of ["\u0301".repeat(1e5), "\u0301\x1b[m".repeat(1e4)])
    expect((await printed(`e${marks}`)).lines.join("").length).toBeLessThan(20)
})

test.each([
  ["e\u0301", 1],
  ["日本", 4],
  ["😀", 2],
  ["🫡", 2], // from 2021
  ["🇩🇪", 2],
  ["❤\ufe0f", 1],
  ["👩\u200d💻", 4],
  ["│", 1],
])("%s takes %i cells", async (text, width) => expect((await printed(text)).cursor).toBe(width))

test("a list of links scrolls away as quickly as other text", async () => {
  const files = Array.from({ length: 20_000 }, (_, file) => `\x1b]8;;file:///${file}\x07${file}\x1b]8;;\x07`)
  expect((await printed(files.join("\r\n"), 5000)).took).toBeLessThan(1500)
})
