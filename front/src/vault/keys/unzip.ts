const text = new TextDecoder()

/** Reads the text files in a small ZIP archive from the back end, whose files are deflated and which has no comment. */
export function unzip(zip: Uint8Array<ArrayBuffer>): Promise<[name: string, text: string][]> {
  const view = new DataView(zip.buffer, zip.byteOffset, zip.length)
  const short = (at: number) => view.getUint16(at, true)
  const long = (at: number) => view.getUint32(at, true)
  const end = zip.length - 22
  const files: Promise<[string, string]>[] = []
  for (let at = long(end + 16); at < end; at += 46 + short(at + 28) + short(at + 30) + short(at + 32)) {
    const name = text.decode(zip.subarray(at + 46, at + 46 + short(at + 28)))
    const header = long(at + 42)
    const begin = header + 30 + short(header + 26) + short(header + 28)
    const content = zip.subarray(begin, begin + long(at + 20))
    const isDeflated = short(at + 10) === 8
    files.push(
      (isDeflated ? inflate(content) : Promise.resolve(text.decode(content))).then((text) => [name, text]),
    )
  }
  return Promise.all(files)
}

const inflate = (bytes: Uint8Array<ArrayBuffer>) =>
  new Response(new Blob([bytes]).stream().pipeThrough(new DecompressionStream("deflate-raw"))).text()
