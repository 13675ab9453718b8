import { WebLinksAddon } from "@xterm/addon-web-links"
import type { Terminal } from "@xterm/xterm"

import { call } from "../../backend"
import { plain } from "../../ui/text"

const most = 2000
const mayOpen = (address: string) => address.length <= most && /^(https?:\/\/|mailto:)/i.test(address)

/** Opens links with Ctrl and a click. While the pointer is on a link, its address is shown below the terminal, as the
 *  host can display any text for it. */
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
