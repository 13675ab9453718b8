import { expect, test } from "vitest"

import { contentOf, formOf, linesOf } from "./form"

test.each([
  ["", 1],
  ["one\ntwo\n", 3],
  ["one\r\ntwo\r\n", 3],
  ["one\r\ntwo", 2],
  ["\ufeffone\r\n", 2],
  ["one\r\ntwo\nthree\rthree", 3],
  ["\r\n\n", 3],
  ["one\u2028one\u0085one", 1],
])("%j has %i lines and comes back as it was", (content, lines) => {
  const form = formOf(content)
  const text = linesOf(content, form)
  expect(text.lines).toBe(lines)
  expect(contentOf(text, form)).toBe(content)
})
