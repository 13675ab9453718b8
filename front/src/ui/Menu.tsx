import { Fragment, type KeyboardEvent, useLayoutEffect, useRef } from "react"
import { create } from "zustand"

import { type Action, actionsAt } from "./actions"
import { ignoreSecondPress } from "./heldKeys"
import { giveKeyboard, useKeyboardAfter } from "./keyboard"
import { perform } from "./questions"
import { typingPause } from "./surprise"
import { folded } from "./text"
import "./Menu.css"

/** The position of a menu. */
interface Corner {
  x: number
  y: number
  /** Where it ends if there is no room below. What lies between the two stays visible. */
  above?: number
  /** Whether the menu opens to the left of `x`. */
  endsThere?: boolean
}

interface Shown extends Corner {
  groups: Action[][]
}

const useMenu = create<{ shown: Shown | null }>(() => ({ shown: null }))
export const closeMenu = () => useMenu.setState({ shown: null })

/** Opens a menu with the actions that are available at an element; with `near`, only those of the innermost part of the
 *  page that has any. */
export function openMenu(place: Element, corner: Corner, near = false) {
  const groups = actionsAt(place, near)
  if (groups.length) useMenu.setState({ shown: { groups, ...corner } })
}

export const toggleMenu = (place: Element, corner: Corner) =>
  useMenu.getState().shown ? closeMenu() : openMenu(place, corner)

/** The menu of the window. Only one can be open. */
export function Menu() {
  const { shown } = useMenu()
  return shown && <Lines {...shown} />
}

const steps: Record<string, (index: number, count: number) => number> = {
  ArrowDown: (index, count) => (index + 1) % count,
  ArrowUp: (index, count) => (index > 0 ? index : count) - 1,
  Home: () => 0,
  End: (_, count) => count - 1,
}

/** Returns the line that begins with what was typed. The same letter again leads to the next line with it. */
function lineWith(typed: string, lines: readonly HTMLElement[], at: number) {
  const isRepeated = new Set(typed).size === 1
  const begin = folded(isRepeated ? typed[0]! : typed)
  const first = isRepeated ? at + 1 : Math.max(at, 0)
  return [...lines.slice(first), ...lines.slice(0, first)].find((line) =>
    folded(line.textContent).startsWith(begin),
  )
}

function Lines({ groups, x, y, above = y, endsThere }: Shown) {
  const menu = useRef<HTMLDivElement>(null)
  const typed = useRef({ text: "", at: 0 })
  useKeyboardAfter()

  useLayoutEffect(() => {
    const { style, offsetWidth, offsetHeight } = menu.current!
    const left = endsThere ? x - offsetWidth : x
    style.left = `${Math.max(0, Math.min(left, innerWidth - offsetWidth))}px`
    const below = innerHeight - y
    const isBelow = offsetHeight <= below || (above < y && offsetHeight > above && below >= above)
    style.top = `${isBelow ? y : Math.max(0, above - offsetHeight)}px`
    if (above < y) style.maxHeight = `${isBelow ? below : above}px`
    menu.current!.querySelector("button")!.focus()
    // The menu button closes its own menu: see `toggleMenu`.
    const ours = endsThere ? ".menu, .menu-button" : ".menu"
    const pressed = ({ target }: MouseEvent) => (target as Element).closest(ours) || closeMenu()
    window.addEventListener("mousedown", pressed, true)
    window.addEventListener("blur", closeMenu)
    return () => {
      window.removeEventListener("mousedown", pressed, true)
      window.removeEventListener("blur", closeMenu)
    }
  }, [])

  const onKeyDown = (event: KeyboardEvent) => {
    event.stopPropagation()
    const lines = [...menu.current!.querySelectorAll("button")]
    const at = lines.indexOf(document.activeElement as HTMLButtonElement)
    const step = steps[event.key]
    const before = event.timeStamp - typed.current.at < typingPause ? typed.current.text : ""
    if (step) lines[step(at, lines.length)]!.focus()
    else if (event.key === "Escape" || event.key === "Tab") closeMenu()
    else if (/^\S$/u.test(event.key) || (event.key === " " && before)) {
      typed.current = { text: before + event.key, at: event.timeStamp }
      // If there is no such line, Enter must not run another one.
      ;(lineWith(typed.current.text, lines, at) ?? menu.current!).focus()
    } else return
    event.preventDefault()
  }

  // Restores the focus first, as the action may depend on it.
  const act = (action: Action) => {
    closeMenu()
    ignoreSecondPress()
    giveKeyboard()
    perform(action)
  }

  return (
    <div
      className="menu"
      role="menu"
      tabIndex={-1}
      ref={menu}
      style={{ left: 0, top: 0 }}
      onKeyDown={onKeyDown}
      onBlur={({ currentTarget, relatedTarget }) => currentTarget.contains(relatedTarget) || closeMenu()}
    >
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
              <span>{action.label}</span> {action.keys && <kbd>{action.keys.replace("Escape", "Esc")}</kbd>}
            </button>
          ))}
        </Fragment>
      ))}
    </div>
  )
}
