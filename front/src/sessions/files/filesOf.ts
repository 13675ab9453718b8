import type { NewTab } from "../../backend"
import type { ConnectAs } from "../connecting/connectAs"
import { terminalOn } from "../terminal/terminalOn"

/** Returns a tab with a host's files. Like a terminal, it connects when it's first shown. */
export const filesOf = (hostId: string, chosen?: ConnectAs): NewTab => ({
  ...terminalOn(hostId, chosen),
  tabType: "sftp",
})
