import { type RefObject, useLayoutEffect } from "react"

import { call } from "../backend"
import { shared } from "./shared"

const { use, set, assume } = shared("screen-reader", false)

/** Whether screen readers hear what changes on the pages and in terminals. This makes terminals slower. */
export const useScreenReader = use
export const setScreenReader = set

/** Lets the screen reader speak a text, for what is otherwise only seen. */
export function say(text: string) {
  if (use.getState().value) call("window.announce", { text })
}

/** What is announced when it changes or appears. */
const live = "[role=alert], [role=status], [aria-live]"
/** A question is announced when it appears, unless it gets the focus: then, screen readers read it by themselves. */
const news = `${live}, [role=alertdialog]`

/** Returns the announced elements that a change belongs to. */
function changedBy({ target, addedNodes }: MutationRecord): Element[] {
  const around = (target instanceof Element ? target : target.parentElement)?.closest(live)
  if (around) return [around]
  const added = [...addedNodes].filter((node) => node instanceof Element)
  return added.flatMap((node) => (node.matches(news) ? node : [...node.querySelectorAll(news)]))
}

/** The last texts of the announced elements. */
const said = new WeakMap<Element, string>()

function announce(region: HTMLElement) {
  const before = said.get(region) ?? ""
  const text = region.innerText.trim()
  said.set(region, text)
  const terminal = region.closest(".xterm")
  const hasKeyboard = (terminal ?? region).contains(document.activeElement)
  if (region.matches("[role=alertdialog]") ? hasKeyboard : terminal && !hasKeyboard) return
  // Terminals add to their text what has been printed since the last key press.
  const added = terminal && text.startsWith(before) ? text.slice(before.length).trim() : text
  if (added && text !== before) say(added)
}

const watcher =
  globalThis.MutationObserver &&
  new MutationObserver((changes) => {
    const regions = new Set(changes.flatMap(changedBy))
    const isPart = (region: Element) => regions.has(region.parentElement!.closest(news)!)
    for (const region of regions) if (region.isConnected && !isPart(region)) announce(region as HTMLElement)
  })

/** The types of fields for which Orca looks for a label. */
const fields = "input, textarea, select, [role=textbox]"

/** Takes the last label away. A field that leaves the page with the focus gets no event. */
let removeLabel = () => {}

/** Gives the field that has the focus a label that is an element of its own. Without one, Orca looks for texts around the
 *  field, and the web view crashes when it's asked for their lines. */
function labelField({ target }: FocusEvent) {
  const field = target as HTMLInputElement
  if (field.hasAttribute("aria-labelledby")) return
  removeLabel()
  if (!field.matches(fields)) return
  const around = field.labels?.[0]
  const label = document.createElement("i") // a new one each time: screen readers remember the name of the old one
  label.className = "field-label"
  label.id = crypto.randomUUID()
  label.role = "img" // so that it has a name without showing a text
  label.ariaLabel = field.ariaLabel ?? (around?.querySelector("span") ?? around)?.textContent ?? ""
  document.body.prepend(label)
  field.setAttribute("aria-labelledby", label.id)
  removeLabel = () => {
    field.removeAttribute("aria-labelledby")
    label.remove()
  }
  field.addEventListener("blur", removeLabel, { once: true })
}

/** Announces changes to screen readers, which the web view doesn't do. It begins as soon as one is running. */
export function serveScreenReader() {
  window.addEventListener("focusin", labelField)
  const look = async () => assume(await call("window.has_screen_reader"))
  const follow = ({ value }: { value: boolean }) => {
    watcher.disconnect()
    if (value) watcher.observe(document.body, { subtree: true, childList: true, characterData: true })
  }
  use.subscribe(follow)
  follow(use.getState())
  look()
  window.addEventListener("focus", look)
}

/** What describes a form. What can have the focus is read when it gets it. */
const texts = ":scope > :is(p, pre, dl, ol, ul):not([tabindex])"

/** Lets screen readers read the texts of a form when the focus enters it. */
export function useDescription(form: RefObject<HTMLElement | null>) {
  useLayoutEffect(() => {
    const ids = [...form.current!.querySelectorAll(texts)].map((text) => (text.id ||= crypto.randomUUID()))
    form.current!.setAttribute("aria-describedby", ids.join(" "))
  })
}
