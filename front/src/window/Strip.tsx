import { type MouseEvent, useLayoutEffect, useRef, useState } from "react"

import { type SessionTab, thisWindow } from "../backend"
import { useActions } from "../ui/actions"
import { followPointer, isDrag } from "../ui/pointer"
import { State } from "../ui/State"
import { counted, plain } from "../ui/text"
import { useForwards } from "../sessions/forwards/store"
import { kinds } from "../sessions/kinds"
import { closeTab, newTab } from "./tabActions"
import { useDrag } from "../workspace/dropArea"
import { pressTab } from "./drag"
import { useBackups } from "../vault/backup/daily"
import { goHome } from "../vault/home"
import { keysOf } from "./keys"
import { nameGroup, paneActions } from "./paneActions"
import { paneInUse } from "../workspace/paneInUse"
import { reportBounds } from "./bounds"
import { useTabState } from "./tabState"
import { numberOf, titleOf, panesOf, tabNow, useWorkspace, windowIn } from "../workspace/workspace"
import "./Strip.css"

/** The tab strip: home, and all tabs of the window. */
export function Strip() {
  const { tabIds, activeTabId } = useWorkspace(windowIn)
  const tabs = useWorkspace(({ tabs }) => tabs)
  const { ghost } = useDrag()
  const places = tabIds.flatMap((id) => tabs[id] ?? [])
  if (ghost) places.splice(ghost.index, 0, ghost.tab)
  const strip = useRef<HTMLDivElement>(null)
  const [hidden, setHidden] = useState(noneHidden)
  const measure = () => {
    const now = hiddenIn(strip.current!)
    setHidden((before) => (JSON.stringify(before) === JSON.stringify(now) ? before : now))
    reportBounds(strip.current!)
  }
  const fitAndShow = () => {
    fit(strip.current!)
    strip
      .current!.querySelector("[aria-selected=true]")
      ?.scrollIntoView({ block: "nearest", inline: "nearest" })
    measure()
  }
  useTabState(...places) // redraws the strip when a word changes the width of a tab
  const activeEnd = useRef(0)
  useLayoutEffect(() => {
    fit(strip.current!)
    const active = strip.current!.querySelector<HTMLElement>("[data-tab][aria-selected=true]")
    const end = active ? active.offsetLeft + active.offsetWidth : 0
    const wasInSight = !!activeTabId && ![...hidden.left, ...hidden.right].includes(activeTabId)
    // The active tab stays in sight when it gets wider, unless the user has scrolled to others.
    if (wasInSight && end !== activeEnd.current) fitAndShow()
    else measure()
    activeEnd.current = end
  })
  useLayoutEffect(fitAndShow, [activeTabId, tabIds.join()])
  useLayoutEffect(() => {
    const resized = new ResizeObserver(fitAndShow)
    resized.observe(strip.current!.parentElement!)
    return () => resized.disconnect()
  }, [])

  return (
    <div
      className="strip"
      ref={strip}
      onScroll={measure}
      onWheel={({ deltaY }) => strip.current!.scrollBy(deltaY, 0)}
    >
      <div className="tabs" role="tablist">
        <HomeTab active={thisWindow.isMain && !activeTabId} />
        <HiddenTabs ids={hidden.left} side="left" />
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
      <HiddenTabs ids={hidden.right} side="right" />
      <button
        className="plain new-tab"
        tabIndex={-1}
        aria-label="New tab"
        title={keysOf(newTab)}
        onClick={newTab}
      >
        +
      </button>
    </div>
  )
}

/** Says how many tabs are hidden beyond one end of the strip, with the worst state among them. */
function HiddenTabs({ ids, side }: { ids: readonly string[]; side: "left" | "right" }) {
  const tabs = useWorkspace(({ tabs }) => tabs)
  const { state, word } = useTabState(...ids.flatMap((id) => tabs[id] ?? []))
  if (!ids.length) return null
  const scroll = ({ currentTarget }: MouseEvent) => {
    const strip = currentTarget.closest(".strip")!
    strip.scrollBy({ left: (side === "left" ? -0.7 : 0.7) * strip.clientWidth, behavior: "smooth" })
  }
  return (
    <div className={`hidden-tabs ${side}`} aria-hidden>
      <button
        className="plain"
        tabIndex={-1}
        title={[counted(ids.length, "more tab"), word].filter(Boolean).join(", ")}
        onClick={scroll}
      >
        {side === "left" && "‹"}
        {ids.length}
        {word && state && <State is={state} />}
        {side === "right" && "›"}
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
  const inAll = tab.panes?.broadcast && "typing in all"
  // What is hidden first comes last: screen readers and voice control expect the visible text in one piece.
  const said = [number > 1 ? `${plain(name)} (${number})` : plain(name), inAll, word, !inAll && count, kind]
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
        if (event.button !== 0) return
        pressTab(tab, event, scrollAtEnds(event.currentTarget.closest(".strip")!, event))
      }}
      onDoubleClick={() => tab.panes && nameGroup(tab)}
    >
      {state && <State is={state} />}
      {shortened(name)} {number > 1 && <small>({number})</small>}{" "}
      {inAll && <small className="all">{inAll}</small>}{" "}
      {word && <small className={`word ${tone}`}>{word}</small>}{" "}
      {!inAll && count && <small className="count">{count}</small>}{" "}
      {kind && (
        <>
          <small className="kind">{kind}</small>
          <svg className="folder" viewBox="0 0 14 14" aria-hidden>
            <path d="M1.5 3.2h4l1.4 1.6h5.6v6.4h-11z" />
          </svg>
        </>
      )}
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

const noneHidden = { left: [] as string[], right: [] as string[] }

/** The ids of the tabs that aren't completely in sight. */
function hiddenIn(strip: HTMLElement): typeof noneHidden {
  const { left, right } = strip.getBoundingClientRect()
  const tabs = [...strip.querySelectorAll<HTMLElement>("[data-tab]")].map((tab) => ({
    id: tab.dataset.tab!,
    place: tab.getBoundingClientRect(),
  }))
  /** Those beyond this line. What says so covers some more. */
  const beyond = (isBeyond: (place: DOMRect, covered: number) => boolean) =>
    tabs.some(({ place }) => isBeyond(place, 0))
      ? tabs.filter(({ place }) => isBeyond(place, hiddenTabsWidth)).map(({ id }) => id)
      : []
  return {
    left: beyond((place, covered) => place.left < left + homeWidth + covered - 1),
    right: beyond((place, covered) => place.right > right - newTabWidth - covered + 1),
  }
}

// As in the stylesheet.
const homeWidth = 68
const newTabWidth = 28
const hiddenTabsWidth = 44

/** Scrolls the strip while a dragged tab is held over one of its ends, until the returned function is called. */
function scrollAtEnds(strip: Element, press: MouseEvent) {
  let timer = 0
  let last: globalThis.MouseEvent
  const scroll = () => {
    timer = 0
    const { left, right, bottom } = strip.getBoundingClientRect()
    const { clientX: x, clientY: y } = last
    const isAtLeft = x < left + homeWidth + hiddenTabsWidth
    const isAtRight = x > right - newTabWidth - hiddenTabsWidth
    if (x < 0 || x > innerWidth || y < 0 || y > bottom || (!isAtLeft && !isAtRight)) return
    strip.scrollBy(isAtLeft ? -60 : 60, 0)
    // Other tabs are under the pointer now. Whatever follows it learns of that, and this function goes on.
    window.dispatchEvent(new globalThis.MouseEvent("mousemove", last))
  }
  const move = (event: globalThis.MouseEvent) => {
    last = event
    if (event.buttons && isDrag(press, event)) timer ||= window.setTimeout(scroll, 150)
  }
  const unfollow = followPointer({ move })
  return () => {
    unfollow()
    clearTimeout(timer)
  }
}

/** Leaves out as many words as it takes. */
function fit(strip: HTMLElement) {
  for (const room of ["enough", "little", "none", "asks", "signs"]) {
    strip.dataset.room = room
    if (strip.scrollWidth <= strip.clientWidth) break
  }
}
