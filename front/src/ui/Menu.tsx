import { Fragment, type KeyboardEvent, useLayoutEffect, useRef } from "react"
import { create } from "zustand"

import { type Action, actionsAt } from "./actions"
import { giveKeyboard, useKeyboardAfter } from "./keyboard"
import "./Menu.css"

interface Shown {
  groups: Action[][]
  /** Where a corner of the menu is: below it if there is room, to the left if the menu ends there. */
  x: number
  y: number
  endsThere: boolean
}

const useMenu = create<{ shown: Shown | null }>(() => ({ shown: null }))
const close = () => useMenu.setState({ shown: null })

/** Shows what can be done at a place of the page. */
export function openMenu(place: Element, x: number, y: number, endsThere = false) {
  const groups = actionsAt(place)
  if (groups.length) useMenu.setState({ shown: { groups, x, y, endsThere } })
}

export const toggleMenu = (place: Element, x: number, y: number) =>
  useMenu.getState().shown ? close() : openMenu(place, x, y, true)

/** The one menu of the window. */
export function Menu() {
  const { shown } = useMenu()
  return shown && <Lines {...shown} />
}

const steps: Record<string, (index: number, count: number) => number> = {
  ArrowDown: (index, count) => (index + 1) % count,
  ArrowUp: (index, count) => (index + count - 1) % count,
  Home: () => 0,
  End: (_, count) => count - 1,
}

function Lines({ groups, x, y, endsThere }: Shown) {
  const menu = useRef<HTMLDivElement>(null)
  useKeyboardAfter()

  useLayoutEffect(() => {
    const { style, offsetWidth, offsetHeight } = menu.current!
    const left = endsThere ? x - offsetWidth : x
    style.left = `${Math.max(0, Math.min(left, innerWidth - offsetWidth))}px`
    style.top = `${y + offsetHeight <= innerHeight ? y : Math.max(0, y - offsetHeight)}px`
    menu.current!.querySelector("button")!.focus()
    const pressed = (event: MouseEvent) => menu.current?.contains(event.target as Node) || close()
    window.addEventListener("mousedown", pressed, true)
    window.addEventListener("blur", close)
    return () => {
      window.removeEventListener("mousedown", pressed, true)
      window.removeEventListener("blur", close)
    }
  }, [])

  const hear = (event: KeyboardEvent) => {
    event.stopPropagation()
    const lines = [...menu.current!.querySelectorAll("button")]
    const step = steps[event.key]
    if (step) lines[step(lines.indexOf(document.activeElement as HTMLButtonElement), lines.length)]!.focus()
    else if (event.key === "Escape" || event.key === "Tab") close()
    else return
    event.preventDefault()
  }

  // What is done finds the keyboard where it was before the menu.
  const act = (action: Action) => {
    close()
    giveKeyboard()
    action.act()
  }

  return (
    <div className="menu" role="menu" ref={menu} style={{ left: 0, top: 0 }} onKeyDown={hear}>
      {groups.map((group, index) => (
        <Fragment key={index}>
          {index > 0 && <hr />}
          {group.map((action) => (
            <button
              key={action.label}
              role="menuitem"
              onMouseMove={(event) => event.currentTarget.focus()}
              onClick={() => act(action)}
            >
              {action.label} {action.keys && <kbd>{action.keys}</kbd>}
            </button>
          ))}
        </Fragment>
      ))}
    </div>
  )
}
