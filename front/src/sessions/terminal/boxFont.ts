// A font for box-drawing and block characters (U+2500 to U+259F) that join between a terminal's rows at every text
// size. Other fonts draw them for their own line height, which leaves gaps. Here lines extend beyond their cell, and
// the row clips them. The font is written when the pages are built: see vite.config.ts.

type Point = [x: number, y: number]
/** Clockwise. Shapes may overlap. */
type Shape = Point[]

// In 1000ths of the text size, like the terminal's font. The baseline is at 0.
const width = 600
const top = 1020
const bottom = -300
const height = top - bottom
const middle: Point = [width / 2, bottom + height / 2]
/** How far shapes extend beyond the sides, and above and below. */
const beside = 30
const beyond = 200

const thickness = [0, 80, 160, 70] // by weight: none, light, heavy, double
const double = 3
/** The distance from the middle to each of the two lines of a double line. */
const apart = 90

/** The weights of the lines up, right, down and left, from U+2500 on. 0000 stands for characters that are drawn
 *  differently. */
const lines = `
0101 0202 1010 2020 0000 0000 0000 0000 0000 0000 0000 0000 0110 0210 0120 0220
0011 0012 0021 0022 1100 1200 2100 2200 1001 1002 2001 2002 1110 1210 2110 1120
2120 2210 1220 2220 1011 1012 2011 1021 2021 2012 1022 2022 0111 0112 0211 0212
0121 0122 0221 0222 1101 1102 1201 1202 2101 2102 2201 2202 1111 1112 1211 1212
2111 1121 2121 2112 2211 1122 1221 2212 1222 2122 2221 2222 0000 0000 0000 0000
0303 3030 0310 0130 0330 0013 0031 0033 1300 3100 3300 1003 3001 3003 1310 3130
3330 1013 3031 3033 0313 0131 0333 1303 3101 3303 1313 3131 3333 0000 0000 0000
0000 0000 0000 0000 0001 1000 0100 0010 0002 2000 0200 0020 0201 1020 0102 2010`
  .trim()
  .split(/\s/)

const rectangle = (left: number, low: number, right: number, high: number): Shape => [
  [left, low],
  [left, high],
  [right, high],
  [right, low],
]

/** Returns a part of the cell, in eighths from its lower left corner. Where it touches an edge, it extends beyond. */
const block = (left: number, low: number, right: number, high: number): Shape =>
  rectangle(
    left ? (left * width) / 8 : -beside,
    low ? bottom + (low * height) / 8 : bottom - beyond,
    right < 8 ? (right * width) / 8 : width + beside,
    high < 8 ? bottom + (high * height) / 8 : top + beyond,
  )

const directions: Point[] = [
  [0, 1],
  [1, 0],
  [0, -1],
  [-1, 0],
]

/** Returns a line from the middle to an edge, beginning at a distance of `start` from the middle and shifted sideways
 *  by `aside`. */
function stroke(direction: number, start: number, aside: number, thick: number): Shape {
  const [x, y] = directions[direction]!
  const [sideX, sideY] = directions[(direction + 1) % 4]!
  const end = y ? height / 2 + beyond : width / 2 + beside
  const at = (along: number, across: number): Point => [
    middle[0] + x * along + sideX * across,
    middle[1] + y * along + sideY * across,
  ]
  const [near, far] = [aside - thick / 2, aside + thick / 2]
  return [at(start, near), at(end, near), at(end, far), at(start, far)]
}

/** Returns lines that meet in the middle. */
function crossing(weights: number[]): Shape[] {
  return weights.flatMap((weight, direction) => {
    if (!weight) return []
    const [one, opposite, other] = [1, 2, 3].map((turn) => weights[(direction + turn) % 4]!) as Point3
    const thick = thickness[weight]!
    const corner = Math.max(thickness[one]!, thickness[other]!) / 2
    if (weight !== double) {
      const crossesDouble = one === double || other === double
      const start = !crossesDouble || opposite ? 0 : one === other ? apart : -apart
      return [stroke(direction, start - corner, 0, thick)]
    }
    return [
      [one, other, apart],
      [other, one, -apart],
    ].map(([near, far, aside]) => {
      const start = near === double ? apart : !near && far === double ? -apart : 0
      return stroke(direction, start - corner, aside!, thick)
    })
  })
}
type Point3 = [number, number, number]

function dashes(count: number, isVertical: boolean, weight: number): Shape[] {
  const thick = thickness[weight]! / 2
  const [x, y] = middle
  const length = (isVertical ? height : width) / count
  return Array.from({ length: count }, (_, dash) => {
    const [from, to] = [(dash + 0.2) * length, (dash + 0.8) * length]
    return isVertical
      ? rectangle(x - thick, bottom + from, x + thick, bottom + to)
      : rectangle(from, y - thick, to, y + thick)
  })
}

/** Returns a rounded corner that joins a horizontal and a vertical line. */
function arc(right: 1 | -1, up: 1 | -1): Shape[] {
  const [x, y] = middle
  const radius = width / 2
  const steps = 8
  const along = (radius: number) =>
    Array.from({ length: steps + 1 }, (_, step): Point => {
      const angle = (step / steps) * (Math.PI / 2)
      return [
        x + right * (width / 2 - radius * Math.cos(angle)),
        y + up * (width / 2 - radius * Math.sin(angle)),
      ]
    })
  const half = thickness[1]! / 2
  const ring = [...along(radius + half), ...along(radius - half).reverse()]
  const edge = up > 0 ? top + beyond : bottom - beyond
  const end = y + up * radius
  return [
    right === up ? ring.reverse() : ring,
    rectangle(x - half, Math.min(end, edge), x + half, Math.max(end, edge)),
  ]
}

/** Returns a diagonal: up from the lower left corner, or down from the upper left one. */
function diagonal(up: boolean): Shape {
  const half = 50
  const [from, to] = up ? [bottom, top] : [top, bottom]
  const shape: Shape = [
    [-half, from],
    [half, from],
    [width + half, to],
    [width - half, to],
  ]
  return up ? shape.reverse() : shape
}

/** Returns a grid with one to three quarters of its area filled. */
function shade(quarters: number): Shape[] {
  const [x, y] = [width / 4, height / 8]
  const squares = Array.from({ length: 4 * 10 }, (_, at): Point => [at % 4, Math.floor(at / 4) - 1])
  const filled: Point[] = [
    [0, 0],
    [0.5, 0.5],
    [0.5, 0],
  ]
  return squares.flatMap(([column, row]) =>
    filled.slice(0, quarters).map(([right, up]) => {
      const [left, low] = [(column + right) * x, bottom + (row + up) * y]
      return rectangle(left, low, left + x / 2, low + y / 2)
    }),
  )
}

const [lowerLeft, lowerRight] = [block(0, 0, 4, 4), block(4, 0, 8, 4)]
const [upperLeft, upperRight] = [block(0, 4, 4, 8), block(4, 4, 8, 8)]

/** Returns the shapes of all characters from U+2500 on. */
function draw(): Shape[][] {
  const shapes = lines.map((weights) => crossing([...weights].map(Number)))
  const put = (code: number, ...more: Shape[][]) => shapes.splice(code - 0x2500, more.length, ...more)
  const dashed = (count: number) =>
    [false, true].flatMap((isVertical) => [1, 2].map((weight) => dashes(count, isVertical, weight)))
  put(0x2504, ...dashed(3), ...dashed(4))
  put(0x254c, ...dashed(2))
  put(0x256d, arc(1, -1), arc(-1, -1), arc(-1, 1), arc(1, 1))
  put(0x2571, [diagonal(true)], [diagonal(false)], [diagonal(true), diagonal(false)])
  const eighths = [1, 2, 3, 4, 5, 6, 7, 8]
  put(0x2580, [block(0, 4, 8, 8)], ...eighths.map((high) => [block(0, 0, 8, high)]))
  put(0x2589, ...[7, 6, 5, 4, 3, 2, 1].map((right) => [block(0, 0, right, 8)]), [block(4, 0, 8, 8)])
  put(0x2591, shade(1), shade(2), shade(3), [block(0, 7, 8, 8)], [block(7, 0, 8, 8)])
  put(
    0x2596,
    ...[[lowerLeft], [lowerRight], [upperLeft], [upperLeft, lowerLeft, lowerRight], [upperLeft, lowerRight]],
    ...[[upperLeft, upperRight, lowerLeft], [upperLeft, upperRight, lowerRight], [upperRight]],
    ...[
      [upperRight, lowerLeft],
      [upperRight, lowerLeft, lowerRight],
    ],
  )
  return shapes
}

const u16 = (...values: number[]) => values.flatMap((value) => [(value >> 8) & 255, value & 255])
const u32 = (...values: number[]) => values.flatMap((value) => u16(value >>> 16, value))
const padded = (bytes: number[]) => [...bytes, ...Array<number>(-bytes.length & 3).fill(0)]

function glyph(shapes: Shape[]): number[] {
  if (!shapes.length) return []
  const points = shapes.flat().map(([x, y]): Point => [Math.round(x), Math.round(y)])
  const [xs, ys] = [points.map(([x]) => x), points.map(([, y]) => y)]
  const steps = (values: number[]) => u16(...values.map((value, at) => value - (values[at - 1] ?? 0)))
  let last = -1
  return padded([
    ...u16(shapes.length, Math.min(...xs), Math.min(...ys), Math.max(...xs), Math.max(...ys)),
    ...u16(...shapes.map((shape) => (last += shape.length)), 0),
    ...points.map(() => 1), // on the curve
    ...steps(xs),
    ...steps(ys),
  ])
}

/** Writes the shapes as a TrueType font. */
export function boxFont(): Uint8Array<ArrayBuffer> {
  const shapes = draw()
  const glyphs = [[], ...shapes.map(glyph)]
  const count = glyphs.length
  let end = 0
  const offsets = [0, ...glyphs.map(({ length }) => (end += length))]
  const most = (of: (shapes: Shape[]) => number) => Math.max(...shapes.map(of))
  const box = u16(-beside * 2, bottom - beyond, width + beside * 2, top + beyond)
  const tables: Record<string, number[]> = {
    "OS/2": [
      ...u16(3, width, 400, 5, 0, ...Array<number>(10).fill(0), 0), // version, weight, width, sub- and superscripts
      ...Array<number>(10 + 16 + 4).fill(0), // classification, ranges, vendor
      ...u16(0x40, 0x2500, 0x259f, top, bottom, 0, top, -bottom),
      ...u32(0, 0),
      ...u16(0, 0, 0, 0x20, 0),
    ],
    cmap: [
      ...u16(0, 1, 3, 1),
      ...u32(12),
      ...u16(4, 32, 0, 4, 4, 1, 0), // two segments; the second ends the table
      ...u16(0x259f, 0xffff, 0, 0x2500, 0xffff, 1 - 0x2500, 1, 0, 0),
    ],
    glyf: glyphs.flat(),
    head: [
      ...u32(0x10000, 0x10000, 0, 0x5f0f3cf5),
      ...u16(0, 1000),
      ...u32(0, 0, 0, 0),
      ...box,
      ...u16(0, 8, 2, 1, 0),
    ],
    hhea: [
      ...u32(0x10000),
      ...u16(top, bottom, 0, width, 0, 0, width, 1, 0, 0, 0, 0, 0, 0, 0, 1), // the same width for all
    ],
    hmtx: [
      ...u16(width, 0),
      ...glyphs.slice(1).flatMap((glyph) => (glyph.length ? glyph.slice(2, 4) : u16(0))),
    ],
    loca: u32(...offsets),
    maxp: [
      ...u32(0x10000),
      ...u16(
        count,
        most((shapes) => shapes.flat().length),
        most((shapes) => shapes.length),
      ),
      ...u16(0, 0, 2, 0, 0, 0, 0, 0, 0, 0, 0),
    ],
    name: u16(0, 0, 6),
    post: [...u32(0x30000, 0), ...u16(-100, 50), ...u32(1, 0, 0, 0, 0)],
  }
  const names = Object.keys(tables).sort()
  let offset = 12 + 16 * names.length
  const directory = names.flatMap((name) => {
    const { length } = tables[name]!
    const entry = [...[...name].map((letter) => letter.charCodeAt(0)), ...u32(0, offset, length)]
    offset += (length + 3) & ~3
    return entry
  })
  const header = [...u32(0x10000), ...u16(names.length, 128, 3, names.length * 16 - 128)]
  return new Uint8Array([...header, ...directory, ...names.flatMap((name) => padded(tables[name]!))])
}
