import { useLayoutEffect, useRef } from "react"

import type { SessionTab } from "../backend"
import { useActions } from "../ui/actions"
import { State } from "../ui/State"
import { plain } from "../ui/text"
import { kinds } from "../sessions/kinds"
import { closeTab, newTab } from "./acts"
import { useDrag } from "../workspace/dropArea"
import { pressTab } from "./drag"
import { goHome } from "../vault/goHome"
import { nameGroup, paneActions } from "./paneActions"
import { paneInUse } from "../workspace/paneInUse"
import { reportBounds } from "./bounds"
import { useTabState } from "./tabState"
import { here, numberOf, titleOf, panesOf, tabNow, useWorkspace, windowIn } from "../workspace/workspace"
import "./Strip.css"

/** Home, and the tabs of work. */
export function Strip() {
  const { tabIds, activeTabId } = useWorkspace(windowIn)
  const tabs = useWorkspace(({ tabs }) => tabs)
  const { ghost } = useDrag()
  const places = tabIds.flatMap((id) => tabs[id] ?? [])
  if (ghost) places.splice(ghost.index, 0, ghost.tab)
  const strip = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => fit(strip.current!))
  useLayoutEffect(() => {
    const resized = new ResizeObserver(() => fit(strip.current!))
    resized.observe(strip.current!.parentElement!)
    return () => resized.disconnect()
  }, [])

  return (
    <div className="strip" role="tablist" ref={strip}>
      <div
        className="tab home-tab"
        role="tab"
        aria-selected={!here.id && !activeTabId}
        onMouseDown={() => goHome()}
      >
        Home
      </div>
      {places.map((tab) =>
        tab === ghost?.tab ? (
          <div key="ghost" className="tab ghost">
            {shortened(tab.title)}
          </div>
        ) : (
          <Tab key={tab.id} tab={tab} active={tab.id === activeTabId} number={numberOf(tab, places)} />
        ),
      )}
      <button
        className="plain new-tab"
        tabIndex={-1}
        aria-label="New tab"
        title="Ctrl+Shift+T"
        onClick={newTab}
      >
        +
      </button>
    </div>
  )
}

interface TabProps {
  tab: SessionTab
  active: boolean
  number: number
}

function Tab({ tab, active, number }: TabProps) {
  const { state, word, warns } = useTabState(tab)
  const name = titleOf(tab)
  const panes = panesOf(tab).length
  const actions = useActions(() => paneActions(tabNow(paneInUse(tab)) ?? tab, tab))
  return (
    <div
      ref={actions}
      className="tab"
      role="tab"
      data-tab={tab.id}
      aria-selected={active}
      aria-label={name}
      title={shortened(name) === plain(name) ? undefined : plain(name)}
      onMouseDown={(event) => {
        if (event.button === 1) closeTab(tab.id)
        if (event.button === 0) pressTab(tab, event)
      }}
      onDoubleClick={() => tab.panes && nameGroup(tab)}
    >
      {state && <State is={state} />}
      {shortened(name)}
      {number > 1 && <small>({number})</small>}
      {tab.panes?.broadcast ? (
        <small className="all">typing in all</small>
      ) : (
        panes > 1 && <small className="count">{panes} panes</small>
      )}
      {panes === 1 && kinds[tab.type]?.word && <small className="kind">{kinds[tab.type]!.word}</small>}
      {word && <small className={warns ? "warns" : state}>{word}</small>}
      {active && (
        <button
          className="plain"
          tabIndex={-1}
          aria-label={`Close ${name}`}
          onMouseDown={(event) => event.stopPropagation()}
          // The second click of a double click was meant for the tab, which moved when the first one chose it.
          onClick={({ detail }) => detail > 1 || closeTab(tab.id)}
        >
          ×
        </button>
      )}
    </div>
  )
}

/** Names that are told apart by their beginnings or their ends stay different. */
function shortened(name: string): string {
  const signs = [...plain(name)]
  return signs.length > 32 ? `${signs.slice(0, 15).join("")}…${signs.slice(-16).join("")}` : signs.join("")
}

/** Leaves out as many words as it takes, and brings the active tab into sight. */
function fit(strip: HTMLElement) {
  for (const room of ["enough", "little", "none"]) {
    strip.dataset.room = room
    if (strip.scrollWidth <= strip.clientWidth) break
  }
  strip.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest", inline: "nearest" })
  reportBounds(strip)
}
