import { useEffect } from "react"

import type { SessionTab } from "../../backend"
import { type Action, useActions } from "../../ui/actions"
import { plain } from "../../ui/text"
import { isOffline, isRoot } from "../../workspace/workspace"
import { Connecting } from "../connecting/Connecting"
import { cancelConnecting } from "../connecting/connection"
import type { PaneProps } from "../kinds"
import { useFreshDrives } from "./drives"
import { HostSide } from "./HostSide"
import { TransferStatus } from "./TransferStatus"
import { listActions } from "./listActions"
import { beginRemote, listsOf, useSide } from "./lists"
import { becomeRoot, leaveRoot } from "./root"
import { connectFiles } from "./sessions"
import { Side } from "./Side"
import "./Files.css"

/** Shows a host's files beside those of this computer. */
export function FilesPane({ tab, inUse, close }: PaneProps) {
  const { id, title, status, sftpSessionId, metadata } = tab
  const side = useSide((sides) => sides[id]) ?? "remote"
  const isConnected = status === "connected" && metadata.remoteHome !== null
  const isKnown = listsOf(id).remote.use(({ path }) => path !== null)

  useFreshDrives()
  useEffect(() => {
    if (!sftpSessionId) connectFiles(id)
    listsOf(id).local.lookAgain()
  }, [])
  useEffect(() => {
    const look = () => {
      const { local, remote } = listsOf(id)
      local.lookAgain()
      if (isConnected) remote.lookAgain()
    }
    window.addEventListener("focus", look)
    return () => window.removeEventListener("focus", look)
  }, [isConnected])
  const isOver = isOffline(status)
  useEffect(() => {
    const { remote } = listsOf(id)
    if (isConnected && (remote.isAway || !isKnown)) beginRemote(tab)
    else if (isConnected) remote.lookAgain()
    else if (isOver) remote.endWaiting(false)
  }, [isConnected, isOver, sftpSessionId])

  const cancel = () => cancelConnecting(sftpSessionId!)
  const actions = useActions(() => [
    [status === "connecting" && { label: "Cancel", keys: "Escape", act: cancel }],
    [isConnected && rootAction(tab)],
  ])
  return (
    <section className="files" ref={actions}>
      <div className="sides">
        <Side
          tab={tab}
          side="local"
          title="This computer"
          owner={inUse && side === "local"}
          actions={() => listActions(tab, "local", isConnected)}
        />
        <HostSide {...{ tab, side, inUse, isConnected, isKnown, close }} />
      </div>
      {sftpSessionId && <TransferStatus pane={id} sessionId={sftpSessionId} host={title} inUse={inUse} />}
      {status === "connecting" && (
        <Connecting pane={id} title={title} sessionId={sftpSessionId} again={isKnown} />
      )}
    </section>
  )
}

function rootAction(tab: SessionTab): Action | false {
  const { id, metadata } = tab
  if (metadata.elevatedVia)
    return { label: `Back to ${plain(metadata.username ?? "")}`, act: () => leaveRoot(id) }
  return !isRoot(tab) && { label: "Browse as root", act: () => becomeRoot(id) }
}
