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

/** The tab strip: home, and all tabs of the window. */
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

/** The mark stands for problems that have no tab of their own and would otherwise only be visible on home. */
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
        // Hidden from screen readers, for which a tab is a single element. There is also a key and a menu item.
        <span
          className="close"
          title="Close"
          aria-hidden
          onMouseDown={(event) => event.stopPropagation()}
          // Ignore the second click of a double click: it was meant for the tab, which moved when the first one
          // selected it.
          onClick={({ detail }) => detail > 1 || closeTab(tab.id)}
        >
          ×
        </span>
      )}
    </div>
  )
}

/** Shortens a long name in the middle, so that both its beginning and its end can tell it apart. */
function shortened(name: string): string {
  const signs = [...plain(name)]
  return signs.length > 32 ? `${signs.slice(0, 15).join("")}…${signs.slice(-16).join("")}` : signs.join("")
}

/** Hides as many words as necessary, and scrolls to the active tab. */
function fit(strip: HTMLElement) {
  for (const room of ["enough", "little", "none"]) {
    strip.dataset.room = room
    if (strip.scrollWidth <= strip.clientWidth) break
  }
  strip.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest", inline: "nearest" })
  reportBounds(strip)
}
