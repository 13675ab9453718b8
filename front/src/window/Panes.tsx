import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect } from "react"

import { type PaneNode, type SessionTab, call } from "../backend"
import { useActions } from "../ui/actions"
import { giveKeyboard } from "../ui/keyboard"
import { followPointer } from "../ui/pointer"
import { Questions } from "../ui/questions"
import { State } from "../ui/State"
import { plain } from "../ui/text"
import { kinds } from "../sessions/kinds"
import { useLeftOut } from "../sessions/terminal/typingInAll"
import { closePane } from "./tabActions"
import { clearBells } from "../workspace/bells"
import { useDrag } from "../workspace/dropArea"
import { pressHead } from "./drag"
import { dividerOf, paneActions } from "./paneActions"
import { takePane, usePaneInUse } from "../workspace/paneInUse"
import { useTabState } from "./tabState"
import { panesOf, rootOf, typeInAll, useWorkspace } from "../workspace/workspace"
import "./Panes.css"

/** Shows a tab: one pane, or several beside and below each other. */
export function Panes({ tab }: { tab: SessionTab }) {
  const inUse = usePaneInUse(tab)
  const { area } = useDrag()
  const shown = useWorkspace(({ tabs }) => tabs[inUse]?.type)
  useLayoutEffect(giveKeyboard, [tab.id, inUse, shown]) // comes before the keys that were held back: see `holdKeys`
  useEffect(() => clearBells(panesOf(tab)), [tab])
  return (
    <main className="panes">
      <Node node={rootOf(tab)} tab={tab} inUse={inUse} />
      {area && <div className="drop-area" style={area} />}
    </main>
  )
}

interface NodeProps {
  node: PaneNode
  tab: SessionTab
  inUse: string
}

function Node({ node, tab, inUse }: NodeProps) {
  const pane = useWorkspace(({ tabs }) => (node.kind === "leaf" ? tabs[node.tabId] : undefined))
  if (node.kind === "leaf")
    return pane && <Pane key={pane.id} pane={pane} tab={tab} inUse={pane.id === inUse} />
  return (
    <div className="split" data-orientation={node.orientation}>
      <div className="split" style={{ flexGrow: node.ratio, flexBasis: 0 }}>
        <Node node={node.first} tab={tab} inUse={inUse} />
      </div>
      <Divider split={node} tab={tab} />
      <div className="split" style={{ flexGrow: 1 - node.ratio, flexBasis: 0 }}>
        <Node node={node.second} tab={tab} inUse={inUse} />
      </div>
    </div>
  )
}

function Pane({ pane, tab, inUse }: { pane: SessionTab; tab: SessionTab; inUse: boolean }) {
  const actions = useActions(() => paneActions(pane, tab))
  const kind = kinds[pane.type]
  const leftOut = useLeftOut((all) => all[pane.id])
  const typedTo = !!tab.panes?.broadcast && pane.type === "ssh" && (inUse || !leftOut)
  return (
    <section
      ref={actions}
      data-pane={pane.id}
      data-status={pane.status}
      className={`pane ${inUse ? "in-use" : ""} ${typedTo ? "typed-to" : ""}`}
      onMouseDownCapture={() => takePane(pane.id)}
      onFocus={() => takePane(pane.id)}
    >
      {tab.panes && <Head pane={pane} tab={tab} inUse={inUse} typedTo={typedTo} />}
      {kind && <kind.Pane tab={pane} inUse={inUse} typedTo={typedTo} close={() => closePane(pane.id)} />}
      <Questions place={pane.id} takesFocus={inUse} />
    </section>
  )
}

function Head({
  pane,
  tab,
  inUse,
  typedTo,
}: {
  pane: SessionTab
  tab: SessionTab
  inUse: boolean
  typedTo: boolean
}) {
  const { state, word, tone } = useTabState({ ...pane, panes: null })
  const until = useLeftOut((all) => all[pane.id])
  const leftOut = useLeftOut((all) => panesOf(tab).filter((id) => id !== pane.id && all[id]).length)
  const isLeftOut = !!tab.panes?.broadcast && pane.type === "ssh" && !typedTo && pane.status === "connected"
  const count = panesOf(tab).length
  const typeHere = () => typeInAll(tab.id, false)
  return (
    <header
      onMouseDown={(event) => {
        if (event.button === 0 && !(event.target as Element).closest("button")) pressHead(pane.id, tab, event)
      }}
    >
      {state && <State is={state} />}
      <span className="name">{plain(pane.title)}</span>
      {word && <span className={tone}>{word}</span>}
      <span className="path">{plain(pane.metadata.currentDirectory ?? "")}</span>
      {typedTo && !inUse && <span>also receives input</span>}
      {isLeftOut && <span>receives no input until {until}</span>}
      {typedTo && inUse && (
        <>
          <b>
            Typing in {leftOut ? `${count - leftOut} of` : "all"} {count} panes
          </b>
          <button tabIndex={-1} onClick={typeHere}>
            This pane only
          </button>
        </>
      )}
    </header>
  )
}

type Split = Extract<PaneNode, { kind: "split" }>

/** The divider between two panes. It's moved with the mouse, or with arrow keys after the user has chosen that in the
 *  menu. Arrow keys in the other direction go to the next divider around it. */
function Divider({ split, tab }: { split: Split; tab: SessionTab }) {
  const { id, orientation, ratio } = split
  const sideBySide = orientation === "row"
  const set = (ratio: number) => call("session_set_pane_ratio", { tabId: tab.id, splitId: id, ratio })

  const drag = ({ button, currentTarget }: MouseEvent<HTMLElement>) => {
    if (button !== 0) return
    const { left, top, width, height } = currentTarget.parentElement!.getBoundingClientRect()
    followPointer({
      move: ({ clientX, clientY }) => set(sideBySide ? (clientX - left) / width : (clientY - top) / height),
      giveUp: () => set(ratio),
    })
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const steps: Record<string, number> = sideBySide
      ? { ArrowLeft: -1, ArrowRight: 1 }
      : { ArrowUp: -1, ArrowDown: 1 }
    const step = steps[event.key]
    if (step) set(ratio + step * 0.02)
    else if (event.key.startsWith("Arrow"))
      dividerOf(event.currentTarget.parentElement!.parentElement)?.focus()
    else if (event.key === "Enter" || event.key === "Escape") giveKeyboard()
    else return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      className="divider"
      role="separator"
      aria-orientation={sideBySide ? "vertical" : "horizontal"}
      aria-valuenow={Math.round(ratio * 100)}
      tabIndex={-1}
      onMouseDown={drag}
      onKeyDown={onKeyDown}
    />
  )
}
