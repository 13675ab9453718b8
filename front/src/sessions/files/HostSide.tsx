import { useLayoutEffect, useRef } from "react"

import type { SessionTab } from "../../backend"
import { useQuestions } from "../../ui/questions"
import { Attention } from "../../ui/surprise"
import { plain } from "../../ui/text"
import { failedToConnect } from "../../workspace/paneState"
import { isOffline, isRoot } from "../../workspace/workspace"
import { EndNotice, endings } from "../connecting/EndNotice"
import { waysOn } from "../connecting/otherWays"
import { copyTo } from "./copying"
import { editPath, listActions } from "./listActions"
import { type SideName, listsOf, otherSide } from "./lists"
import { becomeRoot, leaveRoot } from "./root"
import { connectFiles } from "./sessions"
import { Side } from "./Side"

interface HostSideProps {
  tab: SessionTab
  /** The list that was used last. */
  side: SideName
  inUse: boolean
  isConnected: boolean
  /** Whether a folder of the host has been shown before. */
  isKnown: boolean
  close: () => unknown
}

/** The list of the host's files. While disconnected, it keeps showing the last folder, with a notice that says why. */
export function HostSide({ tab, side, inUse, isConnected, isKnown, close }: HostSideProps) {
  const { id, title, status, metadata } = tab
  const asRoot = isRoot(tab)
  const asked = useQuestions(({ questions }) => questions.some(({ place }) => place === id))
  const isConnecting = status === "connecting"
  const isOver = isOffline(status)
  const ending = failedToConnect(tab) ? "failed" : "lost"
  const isDenied = listsOf(id).remote.use(() => listsOf(id).remote.deniedPath !== null)
  const owner = inUse && side === "remote"
  const connect = () => connectFiles(id)
  // Just after the connection was lost, Enter is still for what was selected.
  const attention = useRef(new Attention()).current
  const before = useRef(status)
  useLayoutEffect(() => {
    if (status !== before.current) attention.lose()
    before.current = status
  }, [status])
  const connectByKey = () => !attention.isLost && connect()
  const again = () => [
    isConnecting ? [] : waysOn(tab, ending === "failed", connectByKey),
    [editPath(id, "remote")],
  ]
  return (
    <Side
      tab={tab}
      side="remote"
      title={asRoot ? `root on ${title}` : title}
      owner={owner}
      className={asRoot ? "as-root" : ""}
      isAway={!isConnected}
      actions={() => (isConnected ? listActions(tab, "remote", true) : again())}
      buttons={
        <>
          {metadata.elevatedVia && isConnected && (
            <button tabIndex={-1} onClick={() => leaveRoot(id)}>
              Back to {plain(metadata.username ?? "")}
            </button>
          )}
          <CopyButton tab={tab} side={side} disabled={!isConnected} />
        </>
      }
      help={isDenied && !asRoot && <button onClick={() => becomeRoot(id)}>Browse as root</button>}
    >
      {!asked && (isOver || (isConnecting && isKnown)) && (
        <EndNotice
          tab={tab}
          state={ending}
          what={isConnecting ? "Connecting" : endings[ending]}
          why={metadata.errorMessage ?? ""}
          connecting={isConnecting}
          inUse={owner}
          close={close}
          connect={connect}
        />
      )}
    </Side>
  )
}

/** Copies the selected entries to the other side. The button is as wide as the longer of its two texts. */
function CopyButton({
  tab: { id, title },
  side,
  disabled,
}: {
  tab: SessionTab
  side: SideName
  disabled: boolean
}) {
  const copy = () => copyTo({ pane: id, side, entries: listsOf(id)[side].targets() }, id, otherSide[side])
  const targets = { local: plain(title), remote: "this computer" }
  return (
    <button className="main copy" tabIndex={-1} title="F5" disabled={disabled} onClick={copy}>
      {Object.entries(targets).map(([from, to]) => (
        <span key={from} aria-hidden={from !== side} data-text={`Copy to ${to}`}>
          Copy to {to}
        </span>
      ))}
    </button>
  )
}
