import { type KeyboardEvent, useEffect, useRef } from "react"

import { strokeOf, useActions } from "../../ui/actions"
import { plain } from "../../ui/text"
import { plainName } from "../../ui/paths"
import { isRoot, storeByPane } from "../../workspace/workspace"
import type { PaneProps } from "../kinds"
import { Find } from "./Find"
import { GoToLine } from "./GoToLine"
import { News } from "./News"
import { TextPlace } from "./TextPlace"
import { checkForChanges, editAsRoot, editorOn, loadAgain, save, useEdited } from "./editors"
import { fileOf } from "./textFile"
import "./Editor.css"

const busyWords = { loading: "Loading…", saving: "Saving…", connecting: "Connecting…" }

interface Corner {
  holds: "find" | "replace" | "line"
}

/** What is open in the corner of each editor. It stays while another tab is shown. */
const useCorners = storeByPane<Corner | null>()

/** Edits a text file on a host or on this computer. */
export function EditorPane({ tab, inUse }: PaneProps) {
  const { id, unsaved } = tab
  const { view } = editorOn(id)
  const { line, column, kind, busy, trouble } = useEdited((all) => all[id]!)
  const corner = useCorners((all) => all[id])
  const before = useRef(corner).current
  const isBack = corner === before
  const open = (holds: Corner["holds"]) => useCorners.setState({ [id]: { holds } })
  const file = fileOf(tab)
  const asRoot = isRoot(tab)
  const isRemote = tab.metadata.remotePath !== null

  useEffect(() => {
    const check = () => void checkForChanges(id)
    check()
    window.addEventListener("focus", check)
    return () => window.removeEventListener("focus", check)
  }, [id])

  const actions = useActions(() => [
    [
      !file.locked && { label: "Save", keys: "Ctrl+S", act: () => save(id) },
      { label: "Reload", act: () => loadAgain(id) },
      isRemote &&
        !asRoot &&
        tab.status === "connected" && { label: "Edit as root", act: () => editAsRoot(id) },
    ],
    [
      { label: "Find", keys: "Ctrl+F", act: () => open("find") },
      !file.locked && { label: "Replace", keys: "Ctrl+H", act: () => open("replace") },
      { label: "Go to line", keys: "Ctrl+G", act: () => open("line") },
    ],
  ])
  const onKeyDown = (event: KeyboardEvent) => {
    if (strokeOf(event.nativeEvent) !== "Ctrl+Shift+F") return
    event.preventDefault()
    open("find")
  }
  const close = () => useCorners.setState({ [id]: null })

  return (
    <section className={`editor ${asRoot ? "as-root" : ""}`} ref={actions} onKeyDown={onKeyDown}>
      <header className="head">
        <b>{(asRoot ? "root on " : "") + plain(file.title)}</b>
        <code title={plainName(file.path, 4000)}>{plainName(file.path, 4000)}</code>
        <News tab={tab} file={file} trouble={trouble} />
        <button
          tabIndex={-1}
          className="main"
          disabled={!!busy || !!file.locked || !(unsaved || trouble)}
          onClick={() => save(id)}
        >
          Save
        </button>
      </header>
      <TextPlace pane={id} inUse={inUse} locked={!!file.locked} />
      {corner && corner.holds !== "line" && (
        <Find view={view} replaces={corner.holds === "replace"} {...{ isBack, close }} asked={corner} />
      )}
      {corner?.holds === "line" && !isBack && <GoToLine view={view} close={close} />}
      <footer>
        <span>{busy ? busyWords[busy] : `Line ${line}, column ${column}`}</span>
        <span>{kind}</span>
      </footer>
    </section>
  )
}
