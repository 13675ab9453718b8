import { expect, test } from "vitest"

import { strokeOf } from "./actions"

const none = { ctrlKey: false, altKey: false, shiftKey: false }

test.each([
  ["Ctrl+Shift+C", { key: "C", code: "KeyC", ctrlKey: true, shiftKey: true }],
  ["Ctrl+Shift+C", { key: "С", code: "KeyC", ctrlKey: true, shiftKey: true }], // on a Russian keyboard
  ["Ctrl+Shift+C", { key: "C", code: "KeyI", ctrlKey: true, shiftKey: true }], // on a Dvorak one
  ["Ctrl++", { key: "+", code: "Equal", ctrlKey: true, shiftKey: true }],
  ["Ctrl++", { key: "+", code: "NumpadAdd", ctrlKey: true }],
  ["Ctrl+Shift+Tab", { key: "Unidentified", code: "Tab", ctrlKey: true, shiftKey: true }],
  ["Alt+1", { key: "1", code: "Digit1", altKey: true }],
  ["Alt+1", { key: "&", code: "Digit1", altKey: true }], // on a French keyboard
  ["Alt+!", { key: "!", code: "Digit1", altKey: true, shiftKey: true }], // which Emacs knows
  ["Ctrl+,", { key: "б", code: "Comma", ctrlKey: true }],
  ["Ctrl+-", { key: "ข", code: "Minus", ctrlKey: true }], // on a Thai one
  ["Ctrl+Ö", { key: "ö", code: "Comma", ctrlKey: true }], // on a Turkish one
  ["Ctrl+0", { key: "à", code: "Digit0", ctrlKey: true }], // on a French one
  ["Shift+Insert", { key: "Insert", code: "Insert", shiftKey: true }],
  ["F2", { key: "F2", code: "F2" }],
])("%s", (stroke, event) => expect(strokeOf({ ...none, ...event })).toBe(stroke))
