import type { NewTab } from "../../backend"
import type { ConnectAs } from "../connecting/connectAs"
import { terminalOn } from "../terminal/terminalOn"

/** A tab with a host's files. Like a terminal, it connects when it's shown. */
export const filesOf = (hostId: string, chosen?: ConnectAs): NewTab => ({
  ...terminalOn(hostId, chosen),
  tabType: "sftp",
})
