import { type Action, actionsAt, strokeOf } from "../ui/actions"
import { closeMenu, openMenu } from "../ui/Menu"
import { perform, useQuestions } from "../ui/questions"
import { waitsForFolder } from "../sessions/files/openingKeys"
import { conflictsOf, panesWithConflicts, showConflict } from "../sessions/files/openTransfers"
import { changeTextSize } from "../sessions/terminal/textSize"
import { lockVault } from "./lockVault"
import { newTab } from "./tabActions"
import { type PageName, goHome, pageKeys } from "../vault/home"
import { showPane, takePane } from "../workspace/paneInUse"
import { tabOf, show, windowNow } from "../workspace/workspace"

/** Shows the next or previous tab, in a circle. */
function step(by: 1 | -1) {
  const { tabIds, activeTabId } = windowNow()
  const at = activeTabId ? tabIds.indexOf(activeTabId) + by : by > 0 ? 0 : -1
  if (tabIds.length) show(tabIds.at(at % tabIds.length)!)
}

/** Focuses the nearest pane in a direction. */
function goTo(x: number, y: number) {
  const panes = [...document.querySelectorAll<HTMLElement>("[data-pane]")]
  const current = panes.find((pane) => pane.classList.contains("in-use"))
  if (!current || panes.length < 2) return
  const from = current.getBoundingClientRect()
  const near = panes
    .map((pane) => {
      const { left, top, width, height } = pane.getBoundingClientRect()
      const ahead =
        (left + width / 2 - from.left - from.width / 2) * x +
        (top + height / 2 - from.top - from.height / 2) * y
      const beside = x ? Math.abs(top - from.top) : Math.abs(left - from.left)
      return { pane, ahead, distance: ahead + beside }
    })
    .filter(({ pane, ahead }) => pane !== current && ahead > 1)
    .sort((a, b) => a.distance - b.distance)[0]
  if (near) takePane(near.pane.dataset.pane!)
}

/** Focuses an open question: first a visible one that doesn't have the focus yet, then the next one in any tab.
 *  Transfers with a conflict come last. */
async function answer() {
  const conflicts = new Map(panesWithConflicts().map((pane) => [conflictsOf(pane), pane]))
  const questions = useQuestions.getState().questions.map(({ place }) => place)
  const places = [...new Set([...questions, ...conflicts.keys()])]
  const at = places.indexOf(document.activeElement?.closest<HTMLElement>("[data-place]")?.dataset.place ?? "")
  const others = [...places.slice(at + 1), ...places.slice(0, Math.max(at, 0))]
  const shown = others.find((place) =>
    document.querySelector(`[data-place="${place}"][data-takes-focus=false]`),
  )
  // Questions below a row of a list are only there while its tab is shown.
  const canBeShown = (place: string) =>
    conflicts.has(place) ||
    windowNow().tabIds.includes(tabOf(place)) ||
    !!document.querySelector(`[data-place="${place}"]`)
  const next = shown ?? others.find(canBeShown)
  if (!next) return
  const pane = conflicts.get(next)
  if (pane) {
    await showPane(pane)
    return showConflict(pane)
  }
  if (windowNow().tabIds.includes(tabOf(next))) await showPane(next)
  document.querySelector<HTMLElement>(`[data-place="${next}"] :is(input, .main)`)?.focus()
}

/** Shortcuts that work everywhere, including in terminals. None of them is used by shells. */
const everywhere: Action[] = [
  { label: "Next tab", keys: "Ctrl+Tab", act: () => step(1) },
  { label: "Previous tab", keys: "Ctrl+Shift+Tab", act: () => step(-1) },
  { label: "Next tab", keys: "Ctrl+PageDown", act: () => step(1) },
  { label: "Previous tab", keys: "Ctrl+PageUp", act: () => step(-1) },
  { label: "Pane on the left", keys: "Ctrl+Shift+ArrowLeft", act: () => goTo(-1, 0) },
  { label: "Pane on the right", keys: "Ctrl+Shift+ArrowRight", act: () => goTo(1, 0) },
  { label: "Pane above", keys: "Ctrl+Shift+ArrowUp", act: () => goTo(0, -1) },
  { label: "Pane below", keys: "Ctrl+Shift+ArrowDown", act: () => goTo(0, 1) },
  { label: "New tab", keys: "Ctrl+Shift+T", act: newTab },
  { label: "Lock vault", keys: "Ctrl+Shift+L", act: lockVault },
  { label: "Answer question", keys: "Ctrl+Shift+A", act: answer },
  { label: "Larger text", keys: "Ctrl++", act: () => changeTextSize(1) },
  { label: "Larger text", keys: "Ctrl+=", act: () => changeTextSize(1) }, // the same key without Shift, on many keyboards
  { label: "Smaller text", keys: "Ctrl+-", act: () => changeTextSize(-1) },
  { label: "Default text size", keys: "Ctrl+0", act: () => changeTextSize(0) },
  ...Object.entries(pageKeys).map(([page, keys]) => ({
    label: "Open home",
    keys,
    act: () => goHome(page as PageName),
  })),
]

/** Returns the keys of a shortcut, for the button that does the same. */
export const keysOf = (act: Action["act"]) => everywhere.find((action) => action.act === act)?.keys

/** Keys for tabs that don't exist belong to the program in the terminal. */
const toTab = (): Action[] =>
  windowNow()
    .tabIds.slice(0, 9)
    .map((tab, index) => ({ label: `Tab ${index + 1}`, keys: `Alt+${index + 1}`, act: () => show(tab) }))

const inField = (event: KeyboardEvent) =>
  (event.target as Element).matches(":is(input, textarea, [contenteditable]):not(.xterm-helper-textarea)")

/** Returns the selected row of a list. */
const chosenRow = (place: Element) => {
  const list = place.closest(".list")
  return list?.querySelector("[aria-current=true]") ?? list?.querySelector(".row[aria-selected=true]")
}

/** In lists, the context menu only contains actions for the rows. The menu in the title bar has all of them. */
const isInList = (place: Element) => !!place.closest(".list")

/** Shortcuts that go on while they are held down. Others would open, paste or close more than the user wants to. */
const repeated = /(Tab|Page\w+|Arrow\w+|[-+=Z])$/

/** Runs a shortcut. An open menu closes: its actions are for what was shown before. */
function run(action: Action, event: KeyboardEvent) {
  event.preventDefault()
  event.stopPropagation()
  closeMenu()
  if (event.repeat && !repeated.test(action.keys!)) return
  perform(action)
}

/** Runs the action that the pressed keys have at an element. Returns whether there is one. */
function actOnKeys(event: KeyboardEvent, place = event.target as Element): boolean {
  const stroke = strokeOf(event)
  const action = actionsAt(place)
    .flat()
    .find(({ keys }) => keys === stroke)
  if (action) run(action, event)
  return !!action
}

/** Closes the panel on Escape, whichever element has the focus. */
function closePanel(event: KeyboardEvent) {
  const panel = event.key === "Escape" && document.querySelector("main.home .panel")
  if (panel) actOnKeys(event, panel)
}

export function followKeys() {
  const end = new AbortController()
  const { signal } = end
  // Shortcuts with Ctrl or Alt are handled before terminals and editors.
  const before = (event: KeyboardEvent) => {
    const isShortcut = event.ctrlKey || event.altKey
    const stroke = strokeOf(event)
    const action = isShortcut && [...everywhere, ...toTab()].find(({ keys }) => keys === stroke)
    if (!action || (stroke.includes("Arrow") && inField(event))) {
      if (!waitsForFolder(event)) return void (isShortcut && actOnKeys(event))
      event.preventDefault()
      event.stopImmediatePropagation()
      return
    }
    run(action, event)
  }
  // Other keys are handled only if the focused element ignores them.
  const after = (event: KeyboardEvent) => {
    if (event.defaultPrevented || event.ctrlKey || event.altKey) return
    if (event.key !== "ContextMenu") return void (actOnKeys(event) || closePanel(event))
    const place = document.activeElement! // read now, as the focus may have just moved here
    const row = chosenRow(place)
    row?.scrollIntoView({ block: "nearest" }) // the user may have scrolled away from it
    const { left: x, top, bottom } = (row ?? place).getBoundingClientRect()
    openMenu(place, { x, y: Math.min(bottom, top + 44), above: top }, isInList(place))
  }
  const menu = (event: MouseEvent) => {
    if (event.defaultPrevented || !actionsAt(event.target as Element).length) return
    event.preventDefault()
    const place = event.target as Element
    openMenu(place, { x: event.clientX, y: event.clientY }, isInList(place))
  }
  window.addEventListener("keydown", before, { signal, capture: true })
  window.addEventListener("keydown", after, { signal })
  window.addEventListener("contextmenu", menu, { signal })
  return () => end.abort()
}
