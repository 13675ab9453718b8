import { type PaneSide, type SessionTab, call } from "../backend"
import type { Actions } from "../ui/actions"
import { Field } from "../ui/Form"
import { askToSave } from "../ui/questions"
import { plain } from "../ui/text"
import { closePane, intoMainWindow, intoOwnWindow, split } from "./acts"
import { editHost } from "../vault/goHome"
import { areaOfPane, canSplit } from "../workspace/placement"
import { here, tabNow, thisWindowNow } from "../workspace/workspace"

/** Returns the actions that every kind of pane has. */
export function paneActions(pane: SessionTab, tab: SessionTab): Actions[] {
  const { id, hostId } = pane
  const { panes } = tab
  const neighbour = !panes && neighbourOf(id)
  const hasOwnWindow = here.id && !panes && thisWindowNow().tabIds.length === 1
  const whole = { left: 0, top: 0, width: innerWidth, height: innerHeight - 36 }
  const area = panes ? areaOfPane(panes.root, id, whole) : whole
  const hasRoom = (side: PaneSide) => !!area && canSplit(area, side)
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
      here.id && { label: "Move to main window", act: () => intoMainWindow(tab) },
      neighbour && { label: `Move next to ${plain(neighbour.title)}`, act: () => join(id, neighbour.id) },
    ],
    panes && [
      {
        label: "Move to new tab",
        act: () => call("session_move_pane_to_tab", { tabId: id, toWindowId: here.id }),
      },
      {
        label: "Resize panes",
        act: () => dividerOf(document.querySelector(`[data-pane="${id}"]`))?.focus(),
      },
      {
        label: panes.broadcast ? "Type in this pane only" : "Type in all panes",
        keys: "Ctrl+Shift+G",
        act: () => call("session_set_pane_broadcast", { tabId: id, enabled: !panes.broadcast }),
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

/** Returns the previous tab, if it can have panes. */
function neighbourOf(id: string) {
  const { tabIds } = thisWindowNow()
  const tab = tabNow(tabIds[tabIds.indexOf(id) - 1] ?? "")
  return tab && ["ssh", "sftp", "welcome"].includes(tab.type) && tab
}

const join = (tabId: string, target: string) =>
  call("session_place_pane", { tabId, placement: { kind: "edge", target, side: "right" } })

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
