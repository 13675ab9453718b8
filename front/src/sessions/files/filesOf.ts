import type { NewTab } from "../../backend"
import { terminalOn } from "../terminal/terminalOn"

/** A tab with a host's files. Like a terminal, it connects when it's shown. */
export const filesOf = (hostId: string): NewTab => ({ ...terminalOn(hostId), tabType: "sftp" })
