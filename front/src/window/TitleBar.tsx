import { type MouseEvent, type ReactNode, useEffect, useState } from "react"

import { call } from "../backend"
import { offerKeyboard } from "../ui/keyboard"
import { toggleMenu } from "../ui/Menu"
import { followPointer, isDrag } from "../ui/pointer"
import "./TitleBar.css"

interface TitleBarProps {
  children: ReactNode
  /** Whether to show the menu button. */
  menu?: boolean
}

/** Replaces the system's window frame: moves, minimizes, maximizes and closes the window. */
export function TitleBar({ children, menu }: TitleBarProps) {
  const maximised = useMaximised()
  const isActive = useIsActive()
  return (
    <header className="title-bar" onMouseDown={moveWindow}>
      {!maximised && <i className={isActive ? "window-edge is-active" : "window-edge"} />}
      {children}
      <nav aria-label="Window">
        {menu && <MenuButton />}
        <WindowButton label="Minimize" icon="M2 8h8" act={() => call("window.minimize")} />
        <WindowButton
          label={maximised ? "Restore" : "Maximize"}
          icon={maximised ? "M2 4h6v6H2zM4 4V2h6v6H8" : "M2.5 2.5h7v7h-7z"}
          act={() => call("window.toggle_maximize")}
        />
        <WindowButton label="Close" icon="M2.5 2.5l7 7M9.5 2.5l-7 7" act={() => call("window.close")} />
      </nav>
    </header>
  )
}

/** Opens a menu with the actions for what has the focus. */
function MenuButton() {
  const toggle = (event: MouseEvent) => {
    const { right, bottom } = event.currentTarget.getBoundingClientRect()
    event.stopPropagation()
    offerKeyboard()
    toggleMenu(document.activeElement ?? document.body, { x: right, y: bottom + 8, endsThere: true })
  }
  return (
    <button className="menu-button" aria-label="Menu" tabIndex={-1} onMouseDown={toggle}>
      ⋯
    </button>
  )
}

function WindowButton({ label, icon, act }: { label: string; icon: string; act: () => void }) {
  return (
    <button aria-label={label} title={label} tabIndex={-1} onClick={act}>
      <svg viewBox="0 0 12 12" width="12" height="12" fill="none" stroke="currentColor">
        <path d={icon} />
      </svg>
    </button>
  )
}

/** Maximizes the window on a double click, and moves it with the mouse. Moving starts only once the mouse moves:
 *  otherwise, the second press of a double click would never reach the page. */
function moveWindow(press: MouseEvent) {
  if (press.button !== 0 || (press.target as Element).closest("button, input, [role=tab]")) return
  if (press.detail === 2) {
    call("window.toggle_maximize")
    return
  }
  const move = (event: globalThis.MouseEvent) => {
    if (!isDrag(press, event)) return
    stop()
    call("window.start_dragging")
  }
  const stop = followPointer({ move })
}

/** Returns whether the window has the focus. */
function useIsActive() {
  const [isActive, setActive] = useState(document.hasFocus())
  useEffect(() => {
    const update = () => setActive(document.hasFocus())
    update()
    window.addEventListener("focus", update)
    window.addEventListener("blur", update)
    return () => {
      window.removeEventListener("focus", update)
      window.removeEventListener("blur", update)
    }
  }, [])
  return isActive
}

function useMaximised() {
  const [maximised, setMaximised] = useState(false)
  useEffect(() => {
    const ask = () => call("window.is_maximized").then(setMaximised)
    ask()
    window.addEventListener("resize", ask)
    return () => window.removeEventListener("resize", ask)
  }, [])
  return maximised
}
