import { byName, folded, plain } from "../../ui/text"
import { parseAddress } from "./address"
import { type SignIn, userOn } from "./signIn"
import type { Folder, Host } from "./store"
import { type Line, nameOf, parentOf, pathNameOf } from "./tree"

const wordsOf = (query: string) => folded(query).split(/\s+/).filter(Boolean)

/** "deploy@db-1.example.org:2222" */
export function addressOf(host: Pick<Host, "username" | "host" | "port"> & Partial<SignIn>) {
  const user = userOn(host)
  return plain(`${user && `${user}@`}${host.host}${host.port === 22 ? "" : `:${host.port}`}`)
}

/** The texts that a search looks at. The first ones count most. */
const textsOf = (line: Line) =>
  line.kind === "folder"
    ? [line.folder.name]
    : [line.host.name, line.host.host, addressOf(line.host), ...(line.host.tags ?? [])]

/** Returns how badly a word matches; 0 is best. A match at the beginning is better than one in the middle. */
function distance(word: string, texts: string[]): number {
  const found = texts.findIndex((text) => folded(text).includes(word))
  return found < 0 ? Infinity : found * 2 + Number(!folded(texts[found]!).startsWith(word))
}

/** The distance of a folder that the query names: more than that of any text of the line itself. */
const toFolder = 100

/** Returns the lines that match every word of the query, the best matches first. A line also matches the names of the
 *  folders that it's in, if another word matches the line itself. */
export function foundLines(lines: Line[], folders: ReadonlyMap<string, Folder>, query: string): Line[] {
  const words = wordsOf(query)
  const found = lines.flatMap((line) => {
    const texts = textsOf(line)
    const own = words.map((word) => distance(word, texts))
    if (!own.some((far) => far < Infinity)) return []
    const around = own.includes(Infinity) ? folded(pathNameOf(parentOf(line), folders)) : ""
    // A number in the folder's name doesn't count as one in an address, which hosts of other folders have, too.
    const far = own.reduce(
      (sum, far, index) => sum + (around.includes(words[index]!) ? 0 : far),
      around ? toFolder : 0,
    )
    return far < Infinity ? { line: { ...line, depth: 0 }, far, name: nameOf(line) } : []
  })
  const isFolder = ({ line }: (typeof found)[number]) => Number(line.kind === "folder")
  return found
    .sort((a, b) => a.far - b.far || isFolder(a) - isFolder(b) || byName(a.name, b.name))
    .map(({ line }) => line)
}

/** Returns the lines of hosts with an address, which may be written as in "ssh -p 2222 deploy@db-1". Parts that it
 *  leaves out match anything. */
export function linesAt(lines: Line[], address: string): Line[] {
  const { host, username, port } = parseAddress(address)
  return lines.filter(
    (line) =>
      line.kind === "host" &&
      line.host.host.toLowerCase() === host.toLowerCase() &&
      (username === undefined || username === userOn(line.host)) &&
      (port ?? line.host.port) === line.host.port,
  )
}

/** Splits a text at the words of a query. Every second part is such a word. */
export function marked(text: string, query: string): string[] {
  const words = wordsOf(query).map((word) => word.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&"))
  if (!words.length) return [text]
  const small = folded(text)
  let at = 0
  return (small.length === text.length ? small : text)
    .split(new RegExp(`(${words.join("|")})`, "i"))
    .map((part) => text.slice(at, (at += part.length)))
}
