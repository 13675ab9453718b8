import { type MouseEvent, type ReactNode, useEffect, useState } from "react"

import { call } from "../backend"
import { offerKeyboard } from "../ui/keyboard"
import { toggleMenu } from "../ui/Menu"
import { followPointer, isDrag } from "../ui/pointer"
import "./TitleBar.css"

interface TitleBarProps {
  children: ReactNode
  /** Whether there is anything that could be done. */
  menu?: boolean
}

/** The window has no frame of the system's: this bar moves, minimises, maximises and closes it. */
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

/** What can be done where the keyboard is. */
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

/** A double press maximises. The window follows the pointer from its first movement: had the press itself
 *  begun that, the second press would never reach us. */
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

/** Whether the window has the keyboard. */
function useIsActive() {
  const [isActive, setActive] = useState(document.hasFocus())
  useEffect(() => {
    const look = () => setActive(document.hasFocus())
    look()
    window.addEventListener("focus", look)
    window.addEventListener("blur", look)
    return () => {
      window.removeEventListener("focus", look)
      window.removeEventListener("blur", look)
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
