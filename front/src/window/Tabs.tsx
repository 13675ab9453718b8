import type { MouseEvent } from "react"

import { type Tab, useSessions } from "../sessions/terminal/sessions"
import { closeTab, pages, show, useView } from "./store"
import "./Tabs.css"

const titles = {
  hosts: ["Hosts", "Ctrl+Shift+H"],
  keys: ["Keys", "Ctrl+Shift+K"],
  settings: ["Settings", "Ctrl+,"],
} as const

export function Tabs() {
  const shown = useView(({ shown }) => shown)
  const terminals = useSessions(({ tabs }) => tabs)

  return (
    <div className="tabs" role="tablist">
      {pages.map((page) => (
        <div
          key={page}
          className="tab"
          role="tab"
          aria-selected={shown === page}
          title={titles[page][1]}
          onMouseDown={(event) => press(event, () => show(page))}
        >
          {titles[page][0]}
        </div>
      ))}
      <hr />
      {terminals.map((tab) => (
        <div
          key={tab.id}
          className="tab terminal-tab"
          role="tab"
          aria-selected={shown === tab.id}
          aria-label={tab.name}
          title={tab.name}
          onMouseDown={(event) => press(event, () => (event.button === 1 ? closeTab(tab.id) : show(tab.id)))}
        >
          <i className={`lamp ${lamp(tab)}`} />
          <span>{tab.name}</span>
          <button
            className="plain"
            tabIndex={-1}
            aria-label={`Close ${tab.name}`}
            onMouseDown={(event) => event.stopPropagation()}
            onClick={() => closeTab(tab.id)}
          >
            ×
          </button>
        </div>
      ))}
    </div>
  )
}

/** What is shown takes the focus, so the press itself mustn't. */
function press(event: MouseEvent, act: () => void) {
  event.preventDefault()
  act()
}

function lamp({ phase }: Tab) {
  if (phase.at === "connecting") return phase.question || phase.wish ? "asks" : "waits"
  return phase.at === "open" ? "on" : "off"
}
