import type { Terminal } from "@xterm/xterm"

import { plain } from "../../ui/text"

/** The two parts of "deploy@web-1" exclude what follows them, so that a long title can't take minutes. */
function folderInTitle(title: string) {
  return /^[^\s@]+@[^\s:]+: ?([/~].*)/.exec(title)?.[1]
}

/** How shells report their folder: as a URL ("file://web-1/srv/shop"), or in the title ("deploy@web-1: /srv/shop"). */
const reports: Record<number, (text: string) => string | undefined> = {
  0: folderInTitle,
  2: folderInTitle,
  7: (address) => {
    try {
      return decodeURIComponent(/^file:\/\/[^/]*(\/.*)/.exec(address)?.[1] ?? "")
    } catch {
      return undefined
    }
  },
}

/** Calls `tell` when the shell reports its folder. Frequent reports are combined. */
export function followFolder({ parser }: Terminal, tell: (folder: string) => void) {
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
