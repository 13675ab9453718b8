import { Terminal } from "@xterm/xterm"
import { expect, test } from "vitest"

import { countCells } from "./cellWidths"
import { Search } from "./search"

const print = (terminal: Terminal, text: string) =>
  new Promise<void>((done) => terminal.write(text.replaceAll("\n", "\r\n"), done))

const cols = 20

/** Opens a terminal without a page, which only remembers its selection. */
function open(scrollback: number) {
  const terminal = new Terminal({ cols, rows: 5, scrollback, allowProposedApi: true })
  countCells(terminal)
  let place = { x: 0, y: 0, length: 0 }
  terminal.select = (x, y, length) => (place = { x, y, length })
  terminal.getSelectionPosition = () => (place.length ? { start: place, end: place } : undefined)
  const selected = () => {
    const { x, y, length } = place
    const row = (y: number, from: number, to: number) =>
      terminal.buffer.active.getLine(y)!.translateToString(false, from, Math.min(to, cols))
    return row(y, x, x + length) + row(y + 1, 0, Math.max(0, x + length - cols))
  }
  return { terminal, search: new Search(terminal), selected }
}

test("finds matches from the end upwards, also after wide characters and across rows", async () => {
  const { terminal, search, selected } = open(100)
  await print(terminal, "An Error\n漢字 e\u0301 ERROR, error\nİ a long way to an error\n\n\n\n\n\n$ ")
  const found = []
  for (const way of ["here", "back", "back", "back", "back", "on"] as const)
    found.push([(await search.select("error", way))!.at, selected()])
  expect(found).toEqual([
    [4, "error"],
    [3, "error"],
    [2, "ERROR"],
    [1, "Error"],
    [4, "error"],
    [1, "Error"],
  ])
  expect(await search.select("errors", "here")).toEqual({ at: 0, of: 0 })
})

test("selects a match that new output has moved during the search", async () => {
  const { terminal, search, selected } = open(2000)
  await print(terminal, "error 1\n" + "line\n".repeat(1500) + "error 2\n" + "line\n".repeat(490))
  const looking = search.select("error", "here")
  await print(terminal, "line\n".repeat(100))
  expect(await looking).toEqual({ at: 1, of: 1 })
  expect(selected()).toBe("error")
  await print(terminal, "error 3\n")
  expect(await search.select("error", "on")).toEqual({ at: 2, of: 2 })
})

test("returns no result if all the lines that were read have been discarded", async () => {
  const { terminal, search } = open(1000)
  await print(terminal, "error\n".repeat(1000))
  const looking = search.select("error", "here")
  await print(terminal, "error\n".repeat(2000))
  expect(await looking).toBeUndefined()
  expect(await search.select("error", "here")).toEqual({ at: 1004, of: 1004 })
})
