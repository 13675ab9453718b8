import { type RefCallback, useCallback, useRef } from "react"

/** Something that can be done: a button, a line of a menu, a key. */
export interface Action {
  label: string
  act: () => unknown
  /** As the menu shows them: "Ctrl+Shift+C", "F2". They do it wherever the menu would offer it. */
  keys?: string
}

/** Lines of a menu that belong together. */
export type Actions = (Action | false | "" | null | undefined)[]

/** Travels up from where the keyboard or the pointer is and gathers what can be done there. */
class Offers extends Event {
  readonly groups: Action[][] = []
  /** @param near Whether only the nearest place is asked. */
  constructor(readonly near: boolean) {
    super("offers", { bubbles: true })
  }
}

/** What can be done at a place of the page, in groups, the nearest first. Where nothing has the keyboard, that is what
 *  all of the page offers. With `near`, it's only what the nearest place around offers: a list, but not its page. */
export function actionsAt(place: Element, near = false): Action[][] {
  const offers = new Offers(near)
  const whole = place === document.body && document.querySelector("main")
  ;(whole || place).dispatchEvent(offers)
  return offers.groups
}

/** Says what can be done inside an element, for the menu and the keys. Gives the element's ref. */
export function useActions(groups: () => Actions[]): RefCallback<HTMLElement> {
  const latest = useRef(groups)
  latest.current = groups
  return useCallback((element: HTMLElement | null) => {
    const offer = (event: Event) => {
      for (const group of latest.current()) {
        const possible = group.filter((action) => !!action)
        if (possible.length) (event as Offers).groups.push(possible)
      }
      const { near, groups } = event as Offers
      if (near && groups.length) event.stopPropagation()
    }
    element?.addEventListener("offers", offer)
    return () => element?.removeEventListener("offers", offer)
  }, [])
}

const names: Record<string, string> = { " ": "Space", ContextMenu: "Menu" }

/** The keys that are struck, as actions name them. Letters are those of the user's keyboard, if it has Latin ones. */
export function strokeOf(
  event: Pick<KeyboardEvent, "key" | "code" | "ctrlKey" | "altKey" | "shiftKey">,
): string {
  const foreign = event.key.length === 1 && event.key > "~"
  const written = foreign || event.code === "Tab" ? event.code.replace(/^(Key|Digit)/, "") : event.key
  const key = names[written] ?? (written.length === 1 ? written.toUpperCase() : written)
  // Signs have Shift in them already, on some keyboards.
  const shifted = event.shiftKey && !/^[^A-Z]$/.test(key)
  return [event.ctrlKey && "Ctrl", event.altKey && "Alt", shifted && "Shift", key].filter(Boolean).join("+")
}

/** Does what the struck keys mean at a place. Says whether they mean anything there. */
export function actOnKeys(event: KeyboardEvent, place = event.target as Element): boolean {
  const stroke = strokeOf(event)
  const action = actionsAt(place)
    .flat()
    .find(({ keys }) => keys === stroke)
  if (!action) return false
  event.preventDefault()
  event.stopPropagation()
  action.act()
  return true
}
