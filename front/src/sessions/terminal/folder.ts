import type { Terminal } from "@xterm/xterm"

import { plain } from "../../ui/text"

/** Shells tell their folder as an address ("file://web-1/srv/shop"), or in the title ("deploy@web-1: /srv/shop"). */
const reports: Record<number, (text: string) => string | undefined> = {
  0: (title) => /^\S+@\S+: ?([/~].*)/.exec(title)?.[1],
  2: (title) => /^\S+@\S+: ?([/~].*)/.exec(title)?.[1],
  7: (address) => {
    try {
      return decodeURIComponent(/^file:\/\/[^/]*(\/.*)/.exec(address)?.[1] ?? "")
    } catch {
      return undefined
    }
  },
}

/** Hears in which folder a shell is. A program that tells it all the time is heard now and then. */
export function reportedFolder({ parser }: Terminal, tell: (folder: string) => void) {
  let folder = ""
  let waiting = false
  const later = () => {
    waiting = false
    tell(folder)
  }
  for (const [code, read] of Object.entries(reports))
    parser.registerOscHandler(Number(code), (text) => {
      const now = plain(read(text) ?? "", 1000)
      if (now && now !== folder) {
        folder = now
        if (!waiting) setTimeout(later, 200)
        waiting = true
      }
      return false
    })
}
