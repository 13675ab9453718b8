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

type Corner = "find" | "replace" | "line" | null

/** What is open in the corner of each editor. It stays while another tab is shown. */
const useCorners = storeByPane<Corner>()

/** Edits a text file on a host or on this computer. */
export function EditorPane({ tab, inUse }: PaneProps) {
  const { id, unsaved } = tab
  const { view } = editorOn(id)
  const { line, column, kind, busy, trouble } = useEdited((all) => all[id]!)
  const corner = useCorners((all) => all[id])
  const isBack = useRef(!!corner)
  const setCorner = (corner: Corner) => {
    isBack.current = false
    useCorners.setState({ [id]: corner })
  }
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
      { label: "Find", keys: "Ctrl+F", act: () => setCorner("find") },
      !file.locked && { label: "Replace", keys: "Ctrl+H", act: () => setCorner("replace") },
      { label: "Go to line", keys: "Ctrl+G", act: () => setCorner("line") },
    ],
  ])
  const onKeyDown = (event: KeyboardEvent) => {
    if (strokeOf(event.nativeEvent) !== "Ctrl+Shift+F") return
    event.preventDefault()
    setCorner("find")
  }
  const close = () => setCorner(null)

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
      {(corner === "find" || corner === "replace") && (
        <Find view={view} replaces={corner === "replace"} isBack={isBack.current} close={close} />
      )}
      {corner === "line" && !isBack.current && <GoToLine view={view} close={close} />}
      <footer>
        <span>{busy ? busyWords[busy] : `Line ${line}, column ${column}`}</span>
        <span>{kind}</span>
      </footer>
    </section>
  )
}
