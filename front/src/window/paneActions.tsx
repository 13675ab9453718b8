import { type PaneSide, type SessionTab, call, thisWindow } from "../backend"
import type { Actions } from "../ui/actions"
import { Field } from "../ui/Form"
import { askToSave } from "../ui/questions"
import { plain } from "../ui/text"
import { closePane, intoMainWindow, intoOwnWindow, place, split } from "./tabActions"
import { editHost } from "../vault/home"
import { areaBelowTabs, areaOfPane, canSplit, placementTowards } from "../workspace/placement"
import {
  canBePane,
  canJoin,
  mostPanes,
  panesOf,
  rootOf,
  tabNow,
  typeInAll,
  windowNow,
} from "../workspace/workspace"

/** Returns the actions that every kind of pane has. */
export function paneActions(pane: SessionTab, tab: SessionTab): Actions[] {
  const { id, hostId } = pane
  const { panes } = tab
  const neighbour = !panes && neighbourOf(tab)
  const hasOwnWindow = !thisWindow.isMain && !panes && windowNow().tabIds.length === 1
  const area = areaOfPane(rootOf(tab), id, areaBelowTabs())
  const takesPanes = canBePane(pane) && panesOf(tab).length < mostPanes
  const hasRoom = (side: PaneSide) => takesPanes && !!area && canSplit(area, side)
  return [
    [
      hasRoom("right") && {
        label: "Split right",
        keys: "Ctrl+Shift+R",
        act: () => split(pane, "right"),
      },
      hasRoom("bottom") && {
        label: "Split down",
        keys: "Ctrl+Shift+B",
        act: () => split(pane, "bottom"),
      },
      !hasOwnWindow && {
        label: "Move to new window",
        keys: "Ctrl+Shift+N",
        act: () => intoOwnWindow(pane),
      },
      !thisWindow.isMain && { label: "Move to main window", act: () => intoMainWindow(tab) },
      neighbour && {
        label: `Move next to ${plain(neighbour.title)}`,
        act: () => place(id, { kind: "edge", target: neighbour.id, side: "right" }),
      },
    ],
    panes && [
      {
        label: "Move to new tab",
        act: () => call("session_move_pane_to_tab", { tabId: id, toWindowId: thisWindow.id }),
      },
      ...ways.map(({ side, word }) => {
        const placement = placementTowards(panes.root, id, side)
        return placement && { label: `Move pane ${word}`, act: () => place(id, placement) }
      }),
      {
        label: "Resize panes",
        act: () => dividerOf(document.querySelector(`[data-pane="${id}"]`))?.focus(),
      },
      {
        label: panes.broadcast ? "Type in this pane only" : "Type in all panes",
        keys: "Ctrl+Shift+G",
        act: () => typeInAll(id, !panes.broadcast),
      },
      { label: "Rename tab…", act: () => nameGroup(tab) },
    ],
    [
      hostId && { label: "Edit host", act: () => editHost(hostId) },
      { label: "Close", keys: "Ctrl+Shift+W", act: () => closePane(id) },
    ],
  ].filter((group) => !!group)
}

/** Returns the divider of the innermost split around an element. */
export const dividerOf = (element: Element | null) =>
  element?.closest(".split:has(> .divider)")?.querySelector<HTMLElement>(":scope > .divider")

/** The tab before this one, if this one can join it. */
function neighbourOf(tab: SessionTab) {
  const { tabIds } = windowNow()
  const before = tabNow(tabIds[tabIds.indexOf(tab.id) - 1] ?? "")
  return before && canJoin(tab, before) && before
}

const ways: { side: PaneSide; word: string }[] = [
  { side: "left", word: "left" },
  { side: "right", word: "right" },
  { side: "top", word: "up" },
  { side: "bottom", word: "down" },
]

/** Asks for the name of a tab with several panes. */
export function nameGroup({ id, panes, title }: SessionTab) {
  let name = panes?.name ?? ""
  askToSave({
    title: "Rename tab",
    fields: (
      <Field label="Name">
        <input
          defaultValue={name}
          placeholder={plain(title)}
          onChange={(event) => (name = event.target.value)}
        />
      </Field>
    ),
    save: () => call("session_set_pane_name", { tabId: id, name: name.trim() || null }),
  })
}
