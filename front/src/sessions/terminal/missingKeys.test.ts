import { expect, test } from "vitest"

import { missingKey } from "./missingKeys"

const ctrl = { ctrlKey: true }
const alt = { altKey: true }
const shift = { shiftKey: true }

test.each([
  ["/", ctrl, "\x1f"],
  ["/", { ...ctrl, ...shift }, "\x1f"], // on a German keyboard
  ["\\", ctrl, "\x1c"],
  ["2", ctrl, "\0"],
  ["]", ctrl, "\x1d"],
  ["/", { ...ctrl, ...alt }, "\x1b\x1f"],
  ["#", { ...ctrl, keyCode: 51 }, "#"], // on a German keyboard
  ["3", { ...ctrl, keyCode: 51 }, undefined],
  ["ü", alt, "\x1bü"],
  ["#", alt, "\x1b#"],
  ["и", { ...alt, keyCode: 66 }, undefined],
  ["х", { ...ctrl, code: "BracketLeft" }, "\x1b"], // on a Russian keyboard
  ["ü", { ...ctrl, code: "BracketLeft" }, undefined],
  ["๘", { ...ctrl, ...shift, code: "Minus" }, "\x1f"], // on a Thai one
  ["ึ", { ...ctrl, code: "Digit7", keyCode: 55 }, undefined],
  ["PageUp", alt, "\x1b[5;3~"],
  ["PageDown", { ...ctrl, ...alt }, "\x1b[6;7~"],
  ["Insert", alt, "\x1b[2;3~"],
  ["PageUp", shift, undefined], // scrolls
  ["Dead", alt, undefined],
  ["c", ctrl, undefined],
  ["ü", {}, undefined],
])("%s with %j sends %j", (key, modifiers, sent) =>
  expect(
    missingKey({
      key,
      code: "",
      keyCode: 0,
      ctrlKey: false,
      altKey: false,
      shiftKey: false,
      metaKey: false,
      ...modifiers,
    }),
  ).toBe(sent),
)
