import type { IBufferLine, Terminal } from "@xterm/xterm"

/** Returns the text in lowercase, with its length unchanged. If lowercasing would change the length, which a few
 *  letters do, the text is returned as it is. */
export function lower(text: string) {
  const small = text.toLowerCase()
  return small.length === text.length ? small : text
}

/** Returns the positions of all matches. Both texts must be lowercase. */
export function allIn(text: string, sought: string, from = 0): number[] {
  const places: number[] = []
  if (!sought) return places
  for (let at = text.indexOf(sought, from); at >= 0; at = text.indexOf(sought, at + sought.length))
    places.push(at)
  return places
}

/** Returns the column of each character of a line, and of its end. Some characters take two cells, and some cells
 *  contain several characters. */
export function columnsOf(line: IBufferLine): number[] {
  const columns: number[] = []
  for (let column = 0; column < line.length;) {
    const cell = line.getCell(column)!
    for (let letters = cell.getChars().length || 1; letters; --letters) columns.push(column)
    column += cell.getWidth() || 1
  }
  columns.push(line.length)
  return columns
}

const namespace = "http://www.w3.org/2000/svg"

/** Marks all visible matches in a terminal until the returned function is called. */
export function markAll(terminal: Terminal, sought: string): () => void {
  const picture = document.createElementNS(namespace, "svg")
  const marks = picture.appendChild(document.createElementNS(namespace, "path"))
  picture.setAttribute("class", "marks")
  picture.setAttribute("preserveAspectRatio", "none")
  const draw = () => {
    const { cols, rows } = terminal
    picture.setAttribute("viewBox", `0 0 ${cols} ${rows}`)
    const shape = Array.from({ length: rows }, (_, row) => shapeOf(terminal, row, lower(sought))).join("")
    if (shape !== marks.getAttribute("d")) marks.setAttribute("d", shape)
  }
  draw()
  terminal.element!.querySelector(".xterm-screen")!.append(picture)
  const drawn = terminal.onRender(draw)
  return () => {
    drawn.dispose()
    picture.remove()
  }
}

/** Returns the marks of a visible row as an SVG path, with cells as units. */
function shapeOf({ buffer: { active } }: Terminal, row: number, sought: string): string {
  const line = active.getLine(active.viewportY + row)
  const places = line ? allIn(lower(line.translateToString()), sought) : []
  if (!places.length) return ""
  const columns = columnsOf(line!)
  return places
    .map((at) => `M${columns[at]} ${row}H${columns[at + sought.length]}v1H${columns[at]}z`)
    .join("")
}
