// node embed.mjs DIST OUTPUT: compresses every file of the built front end and writes, into OUTPUT,
// assets.bin with all of them and assets.cpp with their table.
import { readdirSync, readFileSync, writeFileSync } from "node:fs"
import { join } from "node:path"
import { promisify } from "node:util"
import { brotliCompress } from "node:zlib"

const [dist, output] = process.argv.slice(2)

function files(folder = "") {
  return readdirSync(join(dist, folder), { withFileTypes: true }).flatMap((entry) => {
    const path = `${folder}/${entry.name}`
    return entry.isDirectory() ? files(path) : [path]
  })
}

// Every font is there twice. The engine uses the .woff2 file.
const paths = files()
  .filter((path) => !path.endsWith(".woff"))
  .sort()
const streams = await Promise.all(
  paths.map((path) => promisify(brotliCompress)(readFileSync(join(dist, path)))),
)

let offset = 0
const rows = paths.map((path, index) => {
  const size = streams[index].length
  const row = `    {"${path}", {front_assets_bytes + ${offset}, ${size}}},\n`
  offset += size
  return row
})

writeFileSync(join(output, "assets.bin"), Buffer.concat(streams))
writeFileSync(
  join(output, "assets.cpp"),
  `#include "desk/assets.h"

asm(R"(
  .section .rodata
  .globl front_assets_bytes
front_assets_bytes:
  .incbin "${join(output, "assets.bin")}"
  .text
)");
extern "C" const char front_assets_bytes[];

namespace vostel::front {

std::span<const desk::Asset> assets() {
  static const desk::Asset table[] = {
${rows.join("")}  };
  return table;
}

}  // namespace vostel::front
`,
)
