import { type RefCallback, useCallback, useRef } from "react"

import { isForeign } from "./foreignKeys"

/** Something that the user can do, with a button, a menu or a key. */
export interface Action {
  label: string
  act: () => unknown
  /** As menus show it: "Ctrl+Shift+C", "F2". The key works wherever the menu would offer the action. */
  keys?: string
}

/** A group of menu items. */
export type Actions = (Action | false | "" | null | undefined)[]

/** Bubbles up from an element and collects the available actions. */
class Offers extends Event {
  readonly groups: Action[][] = []
  /** @param near Whether to stop at the first element that has any. */
  constructor(readonly near: boolean) {
    super("offers", { bubbles: true })
  }
}

/** Returns the actions that are available at an element, in groups, innermost first. For `document.body`, which has the
 *  focus when nothing else does, these are the actions of the whole page. With `near`, only the innermost element with
 *  actions counts: a list, but not its page. */
export function actionsAt(place: Element, near = false): Action[][] {
  const offers = new Offers(near)
  const whole = place === document.body && document.querySelector("main")
  ;(whole || place).dispatchEvent(offers)
  return offers.groups
}

/** Offers actions inside an element, for menus and keys. Returns the element's ref. `groups` receives the element that
 *  has the focus or was clicked. An action with the same label further inside replaces this one. */
export function useActions(groups: (place: Element) => Actions[]): RefCallback<HTMLElement> {
  const latest = useRef(groups)
  latest.current = groups
  return useCallback((element: HTMLElement | null) => {
    const offer = (event: Event) => {
      for (const group of latest.current(event.target as Element)) {
        const inner = new Set((event as Offers).groups.flat().map(({ label }) => label))
        const possible = group.filter((action) => !!action).filter(({ label }) => !inner.has(label))
        if (possible.length) (event as Offers).groups.push(possible)
      }
      const { near, groups } = event as Offers
      if (near && groups.length) event.stopPropagation()
    }
    element?.addEventListener("offers", offer)
    return () => element?.removeEventListener("offers", offer)
  }, [])
}

const names: Record<string, string> = {
  " ": "Space",
  ContextMenu: "Menu",
  // As keys are called by their place.
  Comma: ",",
  Minus: "-",
  Equal: "=",
}

/** Returns the pressed keys as actions name them. Letters are those of the user's keyboard layout if it's a Latin
 *  one. */
export function strokeOf(
  event: Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "altKey" | "shiftKey">,
): string {
  // Signs don't count by their place on a Latin keyboard, which has other letters there: "ß" or "ö".
  const counts = /^(Key|Digit)/.test(event.code) || isForeign(event.key)
  const foreign = event.key.length === 1 && event.key > "~" && counts
  // On some keyboards, digits require Shift. On others, it makes them signs, which belong to programs in terminals.
  const digit = event.altKey && !event.shiftKey && event.code.startsWith("Digit")
  const byPlace = foreign || digit || event.code === "Tab"
  const written = byPlace ? event.code.replace(/^(Key|Digit)/, "") : event.key
  const key = names[written] ?? (written.length === 1 ? written.toUpperCase() : written)
  // Symbols already include Shift on some keyboard layouts.
  const shifted = event.shiftKey && !/^[^A-Z]$/.test(key)
  return [event.ctrlKey && "Ctrl", event.altKey && "Alt", shifted && "Shift", key].filter(Boolean).join("+")
}
