import { useEffect, useLayoutEffect, useRef } from "react"

import { AgentTyping, takeOver, useAgentIn } from "./AgentTyping"
import { call } from "../../backend"
import { type Actions, useActions } from "../../ui/actions"
import { ownsKeyboard, passKeyboardOn } from "../../ui/keyboard"
import { openMenu } from "../../ui/Menu"
import { plain } from "../../ui/text"
import { isOffline } from "../../workspace/workspace"
import { Connecting } from "../connecting/Connecting"
import { waysOn } from "../connecting/otherWays"
import { openFiles } from "../files/sessions"
import { forwardPort } from "../forwards/TerminalForward"
import type { PaneProps } from "../kinds"
import { Find, find, useIsFinding } from "./Find"
import { mayOpen, openLink } from "./links"
import { Notices, hasFailed, useNotices } from "./notices"
import { hearPastes, pasteInto } from "./pasting"
import { LogFailure } from "./SessionLog"
import { showHostKey } from "./HostKeyDetails"
import { clearTerminal, connect, screenOf, tellSize } from "./terminals"
import "./PaneNotes.css"
import "./Terminal.css"

export function TerminalPane(props: PaneProps) {
  const { tab, inUse, typedTo } = props
  const { id, sshSessionId, status } = tab
  const place = useRef<HTMLDivElement>(null)
  const isFinding = useIsFinding(id)
  const agent = useAgentIn(sshSessionId)
  const isOver = isOffline(status)
  const noticed = useNotices((all) => !!all[id]?.length)

  useLayoutEffect(() => {
    const screen = screenOf(id)
    passKeyboardOn(place.current!, () => screen.focus())
    screen.show(place.current!).then(() => {
      tellSize(id)
      if (place.current?.matches(":focus")) screen.focus()
    })
    return hearPastes(id, place.current!)
  }, [id])
  useEffect(() => tellSize(id), [sshSessionId, status])
  useEffect(() => screenOf(id).showTypedTo(typedTo), [id, typedTo])

  const copy = (text: string) => call("clipboard-manager.write_text", { text })
  const copying = (text: string) => !!text && { label: "Copy", keys: "Ctrl+Shift+C", act: () => copy(text) }
  const paste = async () => pasteInto(id, await call("clipboard-manager.read_text"))
  const aboutLink = (link: string): Actions => [
    mayOpen(link) && { label: "Open link", act: () => openLink(link) },
    !!link && { label: "Copy link", act: () => copy(link) },
  ]
  const actions = useActions(() => [
    aboutLink(screenOf(id).link()),
    isOver ? waysOn(tab, hasFailed(id), () => connect(id)) : [],
    [
      copying(screenOf(id).selection()), // as it is now: a program may replace it while the menu is open
      { label: "Paste", keys: "Ctrl+Shift+V", act: paste },
      { label: "Find", keys: "Ctrl+Shift+F", act: () => find(id) },
      status === "connected" &&
        !screenOf(id).isFullScreen() && { label: "Clear terminal", act: () => clearTerminal(tab) },
      agent && {
        label: agent.accessEnded ? "Dismiss note about agent" : "Take over from agent",
        act: () => takeOver(agent),
      },
    ],
    [
      tab.hostId && {
        label: `Browse files on ${plain(tab.title)}`,
        keys: "Ctrl+Shift+O",
        act: () => openFiles(tab.hostId!, tab),
      },
      status === "connected" && { label: "Forward port…", act: () => forwardPort(tab) },
      status === "connected" && { label: "Host key…", act: () => showHostKey(tab) },
    ],
  ])

  return (
    <section className="terminal-pane" ref={actions}>
      <LogFailure {...tab} />
      <div
        className="terminal-place"
        ref={place}
        tabIndex={-1}
        {...(inUse && ownsKeyboard)}
        onContextMenu={(event) => {
          event.preventDefault()
          if (!screenOf(id).givesAway(event)) openMenu(place.current!, { x: event.clientX, y: event.clientY })
        }}
      />
      <Notices {...props} connect={() => connect(id)} />
      {agent && <AgentTyping agent={agent} />}
      {status === "connecting" && (
        <Connecting pane={id} title={tab.title} sessionId={sshSessionId} again={noticed} />
      )}
      {isFinding && <Find pane={id} />}
    </section>
  )
}
