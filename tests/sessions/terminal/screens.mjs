// node screens.mjs FILE: draws outputs of terminals as the pages do, and says which pairs of them end differently.
// The file has a list of [COLUMNS, ROWS, SCROLL-BACK, OUTPUT, OUTPUT], in base64.
import { readFileSync } from "node:fs"

import xterm from "@xterm/xterm"

async function drawn(cols, rows, scrollback, output) {
  const terminal = new xterm.Terminal({ cols, rows, scrollback, allowProposedApi: true, logLevel: "off" })
  await new Promise((done) => terminal.write(Uint8Array.from(Buffer.from(output, "base64")), done))
  const { lines, x, y, ybase } = terminal._core.buffer
  return [
    ...Array.from({ length: lines.length }, (_, at) => {
      const line = lines.get(at)
      return `${line.translateToString(true)} ${line.isWrapped} ${line._data}`
    }),
    `cursor ${x} ${y} ${ybase}`,
  ]
}

const pairs = JSON.parse(readFileSync(process.argv[2]))
for (const [number, [cols, rows, scrollback, ...outputs]] of pairs.entries()) {
  const [one, other] = await Promise.all(outputs.map((output) => drawn(cols, rows, scrollback, output)))
  const at = one.findIndex((line, at) => line !== other[at])
  if (one.length !== other.length || at >= 0)
    console.log(`${number}: ${one.length} and ${other.length} lines, from ${at}:\n${one[at]}\n${other[at]}\n`)
}
