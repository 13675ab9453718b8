import { useLayoutEffect, useRef } from "react"

import type { SessionTab } from "../backend"
import { useActions } from "../ui/actions"
import { State } from "../ui/State"
import { counted, plain } from "../ui/text"
import { useForwards } from "../sessions/forwards/store"
import { kinds } from "../sessions/kinds"
import { closeTab, newTab } from "./acts"
import { useDrag } from "../workspace/dropArea"
import { pressTab } from "./drag"
import { useBackups } from "../vault/backup/daily"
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
    <div className="strip" ref={strip}>
      <div className="tabs" role="tablist">
        <HomeTab active={!here.id && !activeTabId} />
        {places.map((tab) =>
          tab === ghost?.tab ? (
            <div key="ghost" className="tab ghost" aria-hidden>
              {shortened(tab.title)}
            </div>
          ) : (
            <Tab key={tab.id} tab={tab} active={tab.id === activeTabId} number={numberOf(tab, places)} />
          ),
        )}
      </div>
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

/** Its mark is for what goes wrong without a tab of its own, and would be seen only there. */
function HomeTab({ active }: { active: boolean }) {
  const lost = useForwards(({ tunnels }) => tunnels.filter(({ state }) => state === "lost").length)
  const noBackup = useBackups(({ failed }) => !!failed)
  const troubles = [
    lost > 0 && `port forwards of ${counted(lost, "host")} disconnected`,
    noBackup && "daily backup failed",
  ].filter((trouble) => !!trouble)
  const text = ["Home", ...troubles].join(", ")
  return (
    <div
      className="tab home-tab"
      role="tab"
      aria-selected={active}
      aria-label={text}
      title={troubles.length ? text : undefined}
      onMouseDown={() => goHome()}
    >
      Home
      {troubles.length > 0 && <State is="changed" />}
    </div>
  )
}

interface TabProps {
  tab: SessionTab
  active: boolean
  number: number
}

function Tab({ tab, active, number }: TabProps) {
  const { state, word, tone } = useTabState(tab)
  const name = titleOf(tab)
  const panes = panesOf(tab).length
  const kind = panes === 1 && kinds[tab.type]?.word
  const count = panes > 1 && `${panes} panes`
  const actions = useActions(() => paneActions(tabNow(paneInUse(tab)) ?? tab, tab))
  const said = [
    number > 1 ? `${plain(name)} (${number})` : plain(name),
    tab.panes?.broadcast ? "typing in all" : count,
    kind,
    word,
  ]
  return (
    <div
      ref={actions}
      className="tab"
      role="tab"
      data-tab={tab.id}
      aria-selected={active}
      aria-label={said.filter(Boolean).join(", ")}
      title={shortened(name) === plain(name) ? undefined : plain(name)}
      onMouseDown={(event) => {
        if (event.button === 1) closeTab(tab.id)
        if (event.button === 0) pressTab(tab, event)
      }}
      onDoubleClick={() => tab.panes && nameGroup(tab)}
    >
      {state && <State is={state} />}
      {shortened(name)} {number > 1 && <small>({number})</small>}{" "}
      {tab.panes?.broadcast ? (
        <small className="all">typing in all</small>
      ) : (
        count && <small className="count">{count}</small>
      )}{" "}
      {kind && <small className="kind">{kind}</small>} {word && <small className={tone}>{word}</small>}
      {active && (
        // Keys and the menu close a tab too: for a screen reader, the tab is one thing.
        <span
          className="close"
          title="Close"
          aria-hidden
          onMouseDown={(event) => event.stopPropagation()}
          // The second click of a double click was meant for the tab, which moved when the first one chose it.
          onClick={({ detail }) => detail > 1 || closeTab(tab.id)}
        >
          ×
        </span>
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
