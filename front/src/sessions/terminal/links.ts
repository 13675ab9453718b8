import { WebLinksAddon } from "@xterm/addon-web-links"
import type { Terminal } from "@xterm/xterm"

import { call } from "../../backend"
import { plain } from "../../ui/text"

/** In characters. Not all browsers accept longer ones. */
const longestAddress = 2000
export const mayOpen = (address: string) =>
  address.length <= longestAddress && /^(https?:\/\/|mailto:)/i.test(address)

export const openLink = (url: string) => call("opener.open_url", { url }).catch(() => {})

const sign = /[^\s"'!*(){}|\\^<>`]/.source
const lastSign = /[^\s"':,.!?*(){}|\\^<>`~[\]]/.source
const inParentheses = `\\(${sign}*\\)`
/** A link in a text. The library's own expression ends before a parenthesis, which links to wikis often have. */
export const linkInText = new RegExp(
  `https?://(?:${sign}|${inParentheses})*(?:${lastSign}|${inParentheses})`,
  "i",
)

/** Opens links with Ctrl and a click. While the pointer is on a link, its address is shown below the terminal, as the
 *  host can display any text for it. Returns a function that returns this address, or "". */
export function openLinks(terminal: Terminal): () => string {
  let pointedAt = ""
  const label = document.createElement("div")
  label.className = "link-address xterm-hover"
  const open = ({ ctrlKey }: MouseEvent, address: string) => {
    if (ctrlKey && mayOpen(address)) openLink(address)
  }
  const hover = (_: MouseEvent, address: string) => {
    pointedAt = address
    label.textContent = mayOpen(address)
      ? `${plain(address, longestAddress)} (Ctrl+click to open)`
      : plain(address, longestAddress)
    terminal.element?.append(label)
  }
  const leave = () => {
    pointedAt = ""
    label.remove()
  }
  terminal.options.linkHandler = { activate: open, hover, leave, allowNonHttpProtocols: true }
  terminal.loadAddon(new WebLinksAddon(open, { hover, leave, urlRegex: linkInText }))
  return () => pointedAt
}
