import type { ReactNode } from "react"

import {
  type ErrorKind,
  type FileEntry,
  type SessionState,
  type SessionTab,
  call,
  kindOf,
} from "../../backend"
import { holdKeys } from "../../ui/heldKeys"
import { Question } from "../../ui/Question"
import { closeQuestion, openQuestion, useQuestions } from "../../ui/questions"
import { say } from "../../ui/screenReader"
import { shared } from "../../ui/shared"
import { plain, reasonOf, withoutContext } from "../../ui/text"
import { nameOf, plainName } from "../../ui/paths"
import { askAbout } from "../../workspace/askAbout"
import { changeTab, panesHere, storeByPane, tabNow, useWorkspace } from "../../workspace/workspace"
import { followConnections } from "../connecting/paneConnections"
import { inTurn } from "../files/renamed"
import { askForRoot } from "../files/root"
import { connectSession } from "../files/sessions"
import { Version } from "../files/Version"
import { Editor } from "./editor"
import { type TextFile, fileOf } from "./textFile"

/** A problem with a file, shown above its text. */
export type Trouble =
  { what: "changed"; now: FileEntry } | { what: "gone" } | { what: "failed"; why: string; kind?: ErrorKind }

/** `doing` says what has failed, unless the reason does. */
const failure = (reason: unknown, doing = ""): Trouble => ({
  what: "failed",
  why: doing + withoutContext(reason),
  kind: kindOf(reason),
})

interface Edited {
  line: number
  column: number
  /** The name of the file's language. */
  kind: string
  busy: "" | "loading" | "saving" | "connecting"
  trouble: Trouble | null
}

const begun: Edited = { line: 1, column: 1, kind: "", busy: "loading", trouble: null }

/** By pane id. */
export const useEdited = storeByPane<Edited>()
const editedNow = (pane: string) => useEdited.getState()[pane] ?? begun
const update = (pane: string, news: Partial<Edited>) =>
  useEdited.setState({ [pane]: { ...editedNow(pane), ...news } })

const editors = new Map<string, Editor>()

/** The cursors' positions in the texts, by pane id, for the window that a pane moves to. */
const cursors = shared<Record<string, number>>("cursors", {})

function noteCursor(pane: string, position: number) {
  const { tabs } = useWorkspace.getState()
  const open = Object.entries(cursors.use.getState().value).filter(([id]) => id in tabs)
  cursors.set({ ...Object.fromEntries(open), [pane]: position })
}

/** Returns the editor of a pane. Creates it and loads its file on the first call. */
export function editorOn(pane: string): Editor {
  const old = editors.get(pane)
  if (old) return old
  const { path, locked } = fileNow(pane)
  const editor = new Editor(pane, path, !!locked, {
    moved: (line, column, position) => {
      update(pane, { line, column })
      noteCursor(pane, position)
    },
    written: (kind) => update(pane, { kind }),
  })
  editors.set(pane, editor)
  update(pane, begun)
  editor.ready = begin(pane, editor)
  return editor
}

/** Call it each time: the file's session may have been replaced. */
const fileNow = (pane: string): TextFile => fileOf(tabNow(pane)!)

async function begin(pane: string, editor: Editor) {
  const pieces = await holdKeys(call("session_get_unsaved", { tabId: pane }))
  if (!pieces.length) return load(pane)
  editor.restore(pieces, cursors.use.getState().value[pane])
  update(pane, { busy: "" })
  await checkForChanges(pane)
}

/** A file's content, with the file as it was just before. */
export interface Read {
  found: FileEntry | null
  content: string
}

/** Contents that were read before their editors opened, by the panes' ids. */
const readBefore = new Map<string, Read>()

/** Spares the editor that opens in a pane next from reading its file again. */
export const bringContent = (pane: string, read: Read) => void readBefore.set(pane, read)

async function readFile({ stat, read }: TextFile): Promise<Read> {
  const found = await stat() // before the content, so that a change between the two is noticed later
  return { found, content: await read() }
}

async function load(pane: string) {
  const editor = editorOn(pane)
  const file = fileNow(pane)
  const { content: before } = editor
  update(pane, { busy: "loading", trouble: null })
  try {
    const { found, content } = readBefore.get(pane) ?? (await readFile(file))
    if (editor.loaded && editor.content !== before) {
      update(pane, { busy: "" })
      return await checkForChanges(pane) // the user has typed on, so both versions are needed
    }
    editor.server = file.server
    editor.load(content, found, editor.loaded ? undefined : cursors.use.getState().value[pane])
    update(pane, { busy: "" })
  } catch (why) {
    update(pane, { busy: "", trouble: failure(why, "Couldn’t open: ") })
  }
  readBefore.delete(pane)
}

/** Reloads a file. Asks the user first if there are unsaved changes. */
export async function loadAgain(pane: string) {
  const editor = editorOn(pane)
  const { path, place } = fileNow(pane)
  const sure =
    !editor.unsaved ||
    (await askAbout([pane], {
      title: `Reload ${plainName(nameOf(path))}?`,
      text: `Your unsaved changes will be replaced with the version on ${plain(place)}.`,
      yes: "Reload",
    }))
  if (!sure) return
  await load(pane)
  if (editors.get(pane) === editor && !editor.unsaved)
    await call("session_keep_unsaved", { tabId: pane, pieces: [] })
}

/** Modification times have a resolution of one second, and a file can change twice within one. Files up to this size
 *  are compared in full before they are replaced. */
const small = 256 * 1024

/** Returns what has happened to a file since it was last loaded or saved here; null if it's unchanged. */
async function changeOf(pane: string, before: "looking" | "saving"): Promise<Trouble | null> {
  const editor = editorOn(pane)
  const file = fileNow(pane)
  const { found } = editor
  // A distant host answers both questions in the time of one.
  const isSmall = found?.size !== undefined && found.size <= small
  const reading = before === "saving" && isSmall ? file.read() : null
  reading?.catch(() => {}) // it only matters if the file still looks the same
  const now = await file.stat()
  if (!now) return editor.found && { what: "gone" }
  const alike = now.size === found?.size && now.modified === found?.modified
  if (alike && (before === "looking" || now.size === undefined || now.size > small)) return null
  if (found && now.size !== found.size) return { what: "changed", now }
  const content = await (alike && reading ? reading : file.read())
  if (content !== editor.savedContent) return { what: "changed", now }
  editor.found = now
  return null
}

/** Checks whether the file has changed since it was loaded. */
export async function checkForChanges(pane: string) {
  const { busy, trouble } = editedNow(pane)
  if (busy || trouble?.what === "failed") return
  // The tab already shows that its host can't be reached.
  await changeOf(pane, "looking").then(
    (trouble) => editedNow(pane).busy || update(pane, { trouble }),
    () => {},
  )
}

/** Connects a lost session again. */
export async function connect(pane: string) {
  if (editedNow(pane).busy) return
  update(pane, { busy: "connecting", trouble: null })
  const connected = await connectSession(pane).finally(() => update(pane, { busy: "" }))
  if (connected) await (editorOn(pane).loaded ? checkForChanges(pane) : load(pane))
}

/** By the panes' ids. A save may wait for an answer. */
const saves = new Map<string, Promise<void>>()

/** The panes in which the user has saved again during a save. */
const again = new Set<string>()

/** Saves the text. What has been typed during an earlier save is saved after that. */
export function save(pane: string): Promise<void> {
  const earlier = saves.get(pane)
  if (earlier && !isAsking(pane)) again.add(pane)
  if (earlier) return earlier
  const saveAll = async () => {
    do {
      again.delete(pane)
      await saveNow(pane)
    } while (again.has(pane) && editors.get(pane)?.unsaved && !editedNow(pane).trouble)
  }
  const saving = saveAll().finally(() => saves.delete(pane))
  saves.set(pane, saving)
  return saving
}

async function saveNow(pane: string) {
  const editor = editorOn(pane)
  await editor.ready
  if (tabNow(pane)!.status !== "connected") await connect(pane)
  if (editedNow(pane).busy || !editor.loaded || fileNow(pane).locked) return
  if (tabNow(pane)!.status !== "connected") return
  update(pane, { busy: "saving" })
  try {
    let server, change, replaces
    do {
      server = fileNow(pane).server
      if (server !== editor.server && !(await maySaveOn(pane, server))) return update(pane, { busy: "" })
      change = await changeOf(pane, "saving")
      if (editors.get(pane) !== editor) return // the pane has moved to another window, with its unsaved text
      replaces = change?.what !== "changed" || (await mayReplace(pane, change.now))
    } while (replaces && fileNow(pane).server !== server) // it has reconnected meanwhile
    if (replaces) await write(pane)
    update(pane, { busy: "", trouble: replaces ? null : change })
  } catch (why) {
    update(pane, { busy: "", trouble: failure(why, "Couldn’t save: ") })
  }
}

async function write(pane: string) {
  const editor = editorOn(pane)
  const { content } = editor
  const { doc } = editor.view.state
  await inTurn([pane], async () => {
    const file = fileNow(pane) // only now: the file may have been renamed
    await file.write(content)
    const found = await file.stat().catch(() => null)
    if (editors.get(pane) !== editor) return
    editor.server = file.server
    editor.wasSaved(doc, found)
    say("Saved")
  })
}

const questionOf = (pane: string) => `save-${pane}`
const isAsking = (pane: string) => useQuestions.getState().questions.some(({ id }) => id === questionOf(pane))

/** Asks a question about a save in its pane. `yes` is the label of the button that saves. Counts as declined if the pane
 *  leaves this window. */
async function askToSave(pane: string, title: string, yes: string, details: ReactNode) {
  const id = questionOf(pane)
  let isSure = false
  const answer = (sure: boolean) => () => {
    isSure = sure
    closeQuestion(id)
  }
  const show = () => (
    <Question
      title={title}
      state="asks"
      cameByItself // the user has saved the file, and may have typed on
      letsTypeOn
      main={{ label: "Don’t save", keys: "Escape", act: answer(false) }}
      danger={{ label: yes, act: answer(true) }}
    >
      {details}
    </Question>
  )
  await openQuestion({ id, place: pane, show })
  return isSure
}

/** Asks whether to save on another server than the one that the file is from. The host's address was edited, or the
 *  server there has another host key. */
function maySaveOn(pane: string, server: string) {
  const { path, place } = fileNow(pane)
  const name = plainName(nameOf(path))
  return askToSave(
    pane,
    `${plain(place)} is another server now`,
    "Save",
    <p className="quiet">
      You opened {name} on {plain(editorOn(pane).server)}. Saving will replace the file on {plain(server)}.
    </p>,
  )
}

/** Shows both versions and asks whether to replace the one on the host. */
function mayReplace(pane: string, theirs: FileEntry) {
  const { content, changedAt } = editorOn(pane)
  const { path, place } = fileNow(pane)
  const ours = { size: new TextEncoder().encode(content).length, modified: changedAt / 1000 }
  return askToSave(
    pane,
    `${plainName(nameOf(path))} was also changed on ${plain(place)}`,
    "Replace",
    <div className="versions">
      <Version where="Your version, not saved" file={ours} other={theirs} />
      <Version where={`On ${plain(place)}`} file={theirs} other={ours} />
    </div>,
  )
}

export function isUnsaved({ id, unsaved }: SessionTab) {
  const editor = editors.get(id)
  return editor?.loaded ? editor.unsaved : unsaved // the tab learns of each change a little later
}

/** Returns the save that is under way, unless it waits for an answer. */
export const savingNow = ({ id }: SessionTab) => (isAsking(id) ? undefined : saves.get(id))

export async function saveChanges({ id }: SessionTab): Promise<boolean> {
  await save(id)
  const { loaded, unsaved } = editorOn(id)
  return loaded && !unsaved
}

/** An editor that shares its session with a file list also follows the list into root mode and back. */
function followView(editor: SessionTab, tabs: SessionState["tabs"]) {
  const { id, metadata } = editor
  const session = metadata.fileSessionId
  const list = session && Object.values(tabs).find(({ sftpSessionId }) => sftpSessionId === session)
  if (!list || list.metadata.privilegeMode === metadata.privilegeMode) return
  const { privilegeMode, elevatedVia } = list.metadata
  changeTab(id, { metadata: { privilegeMode, elevatedVia } })
}

const toEdit = { label: "Edit as root", what: "edit this file as root" }
const toSave = { label: "Save as root", what: "save this file as root" }

/** Lets the user read and save a host's file as root. */
export const editAsRoot = (pane: string, wish: Parameters<typeof askForRoot>[1] = toEdit) =>
  askForRoot(pane, wish).catch((why) => update(pane, { trouble: failure(why) }))

/** Saves a file as root that the user may not change. */
export const saveAsRoot = (pane: string) => editAsRoot(pane, { ...toSave, then: () => save(pane) })

/** The user of a host that an editor works as, by the panes' ids. */
const views = new Map<string, string | null>()

/** Tries again what the last user of the host may not have been allowed to do. */
function followUser({ id, metadata: { privilegeMode } }: SessionTab) {
  const before = views.get(id)
  views.set(id, privilegeMode)
  if (before !== undefined && before !== privilegeMode) tryAgain(id)
}

function tryAgain(pane: string) {
  if (editedNow(pane).trouble?.what !== "failed") return
  update(pane, { trouble: null })
  if (!editorOn(pane).loaded) load(pane)
}

function forget(pane: string) {
  saves.delete(pane)
  views.delete(pane)
  editors.get(pane)!.view.destroy()
  editors.delete(pane)
}

/** Manages the editors of this window until the returned function is called. */
export function followEditors() {
  const follow = (state: SessionState) => {
    const ours = panesHere(state).filter(({ type }) => type === "file-editor")
    for (const tab of ours) {
      followView(tab, state.tabs)
      followUser(tab)
    }
    for (const pane of editors.keys()) if (!ours.some(({ id }) => id === pane)) forget(pane)
  }
  const stops = [
    useWorkspace.subscribe(follow),
    followConnections({
      sessionOf: ({ type, metadata }) => (type === "file-editor" ? metadata.fileSessionId : null),
      connect,
      returns: tryAgain,
      failed: (pane, why) => update(pane, { trouble: { what: "failed", why: reasonOf(why) } }),
    }),
  ]
  return () => {
    stops.forEach((stop) => stop())
    ;[...editors.keys()].forEach(forget)
  }
}
