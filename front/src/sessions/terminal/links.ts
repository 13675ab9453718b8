import { WebLinksAddon } from "@xterm/addon-web-links"
import type { Terminal } from "@xterm/xterm"

import { call } from "../../backend"
import { plain } from "../../ui/text"

const most = 2000
const mayOpen = (address: string) => address.length <= most && /^(https?:\/\/|mailto:)/i.test(address)

/** Addresses open with Ctrl and a click. Where one leads stands below while the pointer is on it: a host can write
 *  anything over it. */
export function openLinks(terminal: Terminal) {
  const label = document.createElement("div")
  label.className = "link-address xterm-hover"
  const open = ({ ctrlKey }: MouseEvent, address: string) => {
    if (ctrlKey && mayOpen(address)) call("opener.open_url", { url: address }).catch(() => {})
  }
  const hover = (_: MouseEvent, address: string) => {
    label.textContent = mayOpen(address)
      ? `${plain(address, most)} (Ctrl+click to open)`
      : plain(address, most)
    terminal.element?.append(label)
  }
  const leave = () => label.remove()
  terminal.options.linkHandler = { activate: open, hover, leave, allowNonHttpProtocols: true }
  terminal.loadAddon(new WebLinksAddon(open, { hover, leave }))
}
