import { expect, test } from "vitest"

import { contrast, mix, pageColours } from "./colours"
import { palettes } from "./palettes"

const colours = ["text", "quiet", "accent", "red", "green", "yellow"]

test("every theme's colours can be read on its background and on selected rows", () => {
  const table = Object.entries(palettes).map(([theme, palette]) => {
    const page = pageColours(palette)
    const row = mix(page.text!, 0.09, page.background!)
    return [theme, ...colours.map((name) => contrast(page[name]!, row))] as const
  })
  const lines = table.map(([theme, ...all]) => [
    theme.padEnd(17),
    ...all.map((one) => one.toFixed(2).padStart(6)),
  ])
  console.log(
    [
      `${" ".repeat(17)} ${colours.map((name) => name.padStart(6)).join(" ")}`,
      ...lines.map((line) => line.join(" ")),
    ].join("\n"),
  )
  expect(table.filter(([, ...all]) => Math.min(...all) < 4.5)).toEqual([])
})

test.each(["dark", "light"] as const)("the colours of %s stay as they are", (theme) => {
  const palette = palettes[theme]
  const [, red, green, yellow] = palette.ansi
  expect(pageColours(palette)).toMatchObject({ accent: palette.accent, red, green, yellow })
})
