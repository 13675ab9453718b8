import type { SessionTab } from "../../backend"
import type { Action } from "../../ui/actions"
import { editHost } from "../../vault/home"
import { useHosts } from "../../vault/hosts/store"
import { showPane } from "../../workspace/paneInUse"
import { until } from "../../ui/stores"
import { openTab, tabNow, useWorkspace } from "../../workspace/workspace"
import { terminalOn } from "../terminal/terminalOn"
import { askConnectAs } from "./ConnectAsQuestion"
import { connectAsOf } from "./connectAs"
import { jumpHostsOf } from "../../vault/hosts/route"
import { connectPane, disconnectedPanes } from "./paneConnections"

/** Returns what may help a disconnected pane, for its notice and its menu. `connect` reconnects the pane, which is the
 *  first of them. */
export function waysOn(tab: SessionTab, failed: boolean, connect: () => unknown): Action[] {
  const { id, hostId, status, type, metadata } = tab
  const { hosts } = useHosts.getState()
  const chosen = connectAsOf(tab)
  // Terminals receive the Enter key themselves.
  const again = { label: "Reconnect", act: connect, ...(type !== "ssh" && { keys: "Enter" }) }
  const all = () => disconnectedPanes(useWorkspace.getState())
  const reconnect = () =>
    all()
      .find(({ pane }) => pane === id)
      ?.connect()

  const saved = async () => {
    if (!tabNow(id)) return
    await showPane(id)
    await reconnect()
  }
  const edit = { label: "Edit host", act: () => editHost(hostId!, saved) }

  const mayConnectAs = metadata.connectAs || metadata.errorKind === "identityNeeded"
  const connectAs = {
    label: "Connect as…",
    act: () =>
      askConnectAs({
        hostId: hostId!,
        place: id,
        chosen,
        isTerminal: type === "ssh",
        connect: (chosen) => connectPane(id, reconnect, chosen),
      }),
  }

  const way = hostId ? [...jumpHostsOf(hostId, hosts), hostId] : []
  // Only terminals can wait for a touch of a security key. File panes then share the terminal's connection.
  const needsTouch = (host: string) => hosts.get(host)?.authType === "fido2Key" && !chosen.identities[host]
  const needsTerminal = type !== "ssh" && way.some(needsTouch)
  const terminal = {
    label: "Open terminal",
    async act() {
      const opened = await openTab(terminalOn(hostId!, chosen))
      await until(useWorkspace, ({ tabs }) => tabs[opened]?.status !== "connecting")
      if (tabNow(opened)?.status === "connected") await reconnect()
    },
  }

  const mayChange = failed && hostId && hosts.has(hostId)
  const isOneOfSeveral = status === "error" && all().length > 1
  const connectAll = { label: "Reconnect all", act: () => all().forEach(({ connect }) => connect()) }
  return [
    again,
    ...(mayChange ? [edit] : []),
    ...(mayChange && mayConnectAs ? [connectAs] : []),
    ...(failed && needsTerminal ? [terminal] : []),
    ...(isOneOfSeveral ? [connectAll] : []),
  ]
}
