import { type Palette, palettes } from "./palettes"

// The colors of all themes are computed when the pages are built: see vite.config.ts.

/** Linear red, green and blue, from 0 to 1. */
type Light = readonly number[]
/** Lightness, green to red and blue to yellow in Oklab, where equal steps look equal. */
type Lab = readonly number[]

const parse = (hex: string): Light =>
  [1, 3, 5].map((at) => {
    const part = parseInt(hex.slice(at, at + 2), 16) / 255
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4
  })

const write = (light: Light) =>
  `#${light
    .map((part) => Math.min(Math.max(part, 0), 1))
    .map((part) => (part <= 0.0031308 ? part * 12.92 : 1.055 * part ** (1 / 2.4) - 0.055))
    .map((part) =>
      Math.round(part * 255)
        .toString(16)
        .padStart(2, "0"),
    )
    .join("")}`

const times = (matrix: readonly (readonly number[])[], vector: readonly number[]) =>
  matrix.map((row) => row.reduce((sum, factor, index) => sum + factor * vector[index]!, 0))

const toLab = (hex: string): Lab =>
  times(
    [
      [0.2104542553, 0.793617785, -0.0040720468],
      [1.9779984951, -2.428592205, 0.4505937099],
      [0.0259040371, 0.7827717662, -0.808675766],
    ],
    times(
      [
        [0.4122214708, 0.5363325363, 0.0514459929],
        [0.2119034982, 0.6806995451, 0.1073969566],
        [0.0883024619, 0.2817188376, 0.6299787005],
      ],
      parse(hex),
    ).map(Math.cbrt),
  )

const fromLab = (lab: Lab) =>
  write(
    times(
      [
        [4.0767416621, -3.3077115913, 0.2309699292],
        [-1.2684380046, 2.6097574011, -0.3413193965],
        [-0.0041960863, -0.7034186147, 1.707614701],
      ],
      times(
        [
          [1, 0.3963377774, 0.2158037573],
          [1, -0.1055613458, -0.0638541728],
          [1, -0.0894841775, -1.291485548],
        ],
        lab,
      ).map((part) => part ** 3),
    ),
  )

const luminance = (hex: string) => {
  const [red, green, blue] = parse(hex) as [number, number, number]
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue
}

/** Returns the contrast ratio of two colors, from 1 to 21. */
export function contrast(one: string, other: string): number {
  const [dark, light] = [luminance(one), luminance(other)].sort((a, b) => a - b) as [number, number]
  return (light + 0.05) / (dark + 0.05)
}

/** Mixes two colors as `color-mix(in oklab, …)` does. `share` is that of the first one. */
export function mix(one: string, share: number, other: string): string {
  const rest = toLab(other)
  return fromLab(toLab(one).map((part, index) => part * share + rest[index]! * (1 - share)))
}

/** The lowest contrast for readable text, by WCAG 2 (AA). */
export const readable = 4.5

/** Returns the color if text in it is readable on the background, or else the nearest lighter or darker one that is. */
export function legible(colour: string, background: string): string {
  const step = luminance(background) < 0.18 ? 0.005 : -0.005
  let [lightness, ...hue] = toLab(colour) as [number, number, number]
  let result = colour
  while (contrast(result, background) < readable && lightness > 0 && lightness < 1)
    result = fromLab([(lightness += step), ...hue])
  return result
}

/** Returns the colors of the pages by the names of their custom properties. Terminals use the palette's colors as they
 *  are, but states and errors must be readable in every theme, also on what is raised from the background. */
export function pageColours({ background, text, accent, ansi }: Palette): Record<string, string> {
  const [, red, green, yellow] = ansi as [string, string, string, string]
  const quiet = mix(text, 0.64, background)
  const raised = mix(text, 0.09, background)
  const written = Object.entries({ accent, red, green, yellow, quiet })
  return {
    background,
    text,
    ...Object.fromEntries(written.map(([name, colour]) => [name, legible(colour, raised)])),
  }
}

/** Returns the style rules for the classes that `colourPage` gives the root element. Those with the name of a theme come
 *  after those for dark and light ones. */
export const themeRules = () =>
  Object.entries(palettes)
    .map(([name, palette]) => {
      const colours = Object.entries(pageColours(palette)).map(([name, colour]) => `--${name}:${colour}`)
      const selector = name === "dark" ? "html" : `html.${name}`
      return `${selector}{${colours.join(";")}}`
    })
    .concat("html{background:var(--background)}")
    .join("\n")
