import type { SessionTab } from "../../backend"
import { watch } from "../../ui/stores"
import { useHosts } from "../../vault/hosts/store"
import { changeTab, useWorkspace } from "../../workspace/workspace"
import { fileOf } from "./textFile"

/** Returns what an editor's tab can be called, from short to exact. */
function titlesOf(tab: SessionTab): string[] {
  const { path, place, server } = fileOf(tab)
  const [address] = server.split(" (")
  const parts = path.split("/")
  const [name, ...longer] = parts.map((_, at) => parts.slice(at).join("/")).reverse()
  return [
    name!,
    `${name} on ${place}`,
    `${name} on ${address}`, // the host's address was edited
    ...longer.map((path) => `${path} on ${place}`),
    `${path} on ${place} (${server})`,
  ]
}

/** Gives editors' tabs the names of their files. Those of files that share a name also say where they are. Returns a
 *  function that stops it. */
export function followTitles() {
  const update = () => {
    const editors = Object.values(useWorkspace.getState().tabs).filter(({ type }) => type === "file-editor")
    const all = editors.map(titlesOf)
    editors.forEach(({ id, title }, at) => {
      const ours = all[at]!
      const others = all.filter((titles) => String(titles) !== String(ours)) // two windows may have the same file open
      const name = ours.find((title, index) => !others.some((titles) => titles[index] === title))!
      if (name !== title) changeTab(id, { title: name })
    })
  }
  const stops = [watch(useWorkspace, update), useHosts.subscribe(update)]
  return () => stops.forEach((stop) => stop())
}
