import { expect, test } from "vitest"

import { linkInText } from "./links"

test.each([
  ["see https://wiki.test/Shell_(computing).", "https://wiki.test/Shell_(computing)"],
  ["(see https://wiki.test/Shell_(computing)#Unix)", "https://wiki.test/Shell_(computing)#Unix"],
  ["[log](https://ci.test/1/log?a=b&c=d), and", "https://ci.test/1/log?a=b&c=d"],
  ["'http://[::1]:8080/~me/'", "http://[::1]:8080/~me/"],
  ["**https://ci.test** or <https://ci.test/(>", "https://ci.test"],
])("the link in %s", (text, link) => expect(linkInText.exec(text)?.[0]).toBe(link))

test("a long text with open parentheses is searched at once", () => {
  const text = `https://${"(a".repeat(20_000)} https://${"(a)".repeat(20_000)}.`
  expect(linkInText.exec(text.slice(1))?.[0]).toMatch(/a\)$/)
})
