import { expect, test } from "vitest"

import { boxFont } from "./boxFont"

const font = new DataView(boxFont().buffer)

/** Returns where a table of the font begins. */
function table(name: string) {
  for (let entry = 12; ; entry += 16) {
    const letters = [0, 1, 2, 3].map((at) => font.getUint8(entry + at))
    if (String.fromCharCode(...letters) === name) return font.getUint32(entry + 8)
  }
}

/** Returns the edges of a character's shapes: left, bottom, right, top. */
function edges(character: string) {
  const glyph = character.charCodeAt(0) - 0x2500 + 1
  const [from, to] = [0, 4].map((at) => font.getUint32(table("loca") + glyph * 4 + at)) as [number, number]
  expect(to, `${character} is drawn`).toBeGreaterThan(from)
  return [2, 4, 6, 8].map((at) => font.getInt16(table("glyf") + from + at)) as [
    number,
    number,
    number,
    number,
  ]
}

test("every frame, bar and block is drawn", () => {
  for (let code = 0x2500; code <= 0x259f; ++code) edges(String.fromCharCode(code))
})

// The cell is 600 wide and reaches from -300 to 1020.
test.each([
  ["│║┃┼╋╬█▌░", "up and down"],
  ["─═━┼╋╬█▀▄", "left and right"],
  ["┌╔┏╭▗", "right and down"],
  ["┘╝┛╯▘", "left and up"],
])("%s meet their neighbors %s", (characters, sides) => {
  for (const character of characters) {
    const [left, bottom, right, top] = edges(character)
    const met = { left: left <= 0, right: right >= 600, up: top > 1020, down: bottom < -300 }
    for (const side of sides.split(" and ")) expect(met, character).toHaveProperty(side, true)
  }
})
