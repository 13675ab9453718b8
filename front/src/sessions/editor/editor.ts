import { defaultKeymap, history, indentLess, indentMore, redo } from "@codemirror/commands"
import { bracketMatching, indentUnit, syntaxHighlighting } from "@codemirror/language"
import {
  findNext,
  findPrevious,
  getSearchQuery,
  openSearchPanel,
  search,
  searchPanelOpen,
  selectNextOccurrence,
  setSearchQuery,
} from "@codemirror/search"
import { Annotation, ChangeSet, Compartment, EditorState, type StateEffect, Text } from "@codemirror/state"
import {
  EditorView,
  type KeyBinding,
  type ViewUpdate,
  drawSelection,
  highlightActiveLine,
  highlightActiveLineGutter,
  highlightSpecialChars,
  keymap,
  lineNumbers,
} from "@codemirror/view"
import { classHighlighter } from "@lezer/highlight"

import { type FileEntry, call } from "../../backend"
import { indentOf, writingOf } from "./languages"
import { type Form, contentOf, formOf, linesOf } from "./form"

/** What the back end stores for unsaved text: first the content as last saved, then each change. */
interface Saved {
  content: string
  found: FileEntry | null
  server: string
}
interface Change {
  at: number
  changes: unknown
}

/** The most characters of changes to store. After that, a single change replaces them. */
const mostKept = 16 << 20

const ownKeys: KeyBinding[] = [
  { key: "Tab", run: indent, shift: indentLess },
  { key: "F3", run: findNext, shift: findPrevious },
  { key: "Mod-d", run: selectNextOccurrence },
  { key: "Mod-y", run: redo },
]

function indent(view: EditorView): boolean {
  const { state } = view
  if (state.readOnly || !state.selection.main.empty) return indentMore(view)
  view.dispatch(state.replaceSelection(state.facet(indentUnit)), { scrollIntoView: true, userEvent: "input" })
  return true
}

/** Inserts typed text. The editor doesn't draw the whole of a long line, and beside the parts that are missing, the web
 *  view would insert the text in the wrong place. */
const typing = EditorView.domEventHandlers({
  beforeinput(event, view) {
    const { inputType, data, isComposing } = event
    if (inputType !== "insertText" || !data || isComposing || view.state.readOnly) return false
    event.preventDefault()
    view.dispatch(view.state.replaceSelection(data), { scrollIntoView: true, userEvent: "input.type" })
    return true
  },
})

/** Returns the single change that turns one text into another. */
function difference(before: Text, after: Text) {
  const [old, now] = [before.toString(), after.toString()]
  const most = Math.min(old.length, now.length)
  let from = 0
  while (from < most && old[from] === now[from]) from++
  let same = 0
  while (same < most - from && old.at(-1 - same) === now.at(-1 - same)) same++
  return { from, to: old.length - same, insert: after.slice(from, now.length - same) }
}

const restored = Annotation.define<boolean>()

interface Tell {
  /** Called with the cursor's line and column, and its position in the whole text. */
  moved: (line: number, column: number, position: number) => void
  /** Called with the name of the file's language. */
  written: (name: string) => void
}

/** The text of an open file. It can be shown in any element of the page, and knows whether it has unsaved changes. */
export class Editor {
  readonly view = new EditorView({ extensions: EditorState.readOnly.of(true) })
  /** Whether the file's content has been loaded. */
  loaded = false
  /** The file as of the last load or save; null if it couldn't be read. */
  found: FileEntry | null = null
  /** The server that the file was last loaded from or saved to. */
  server = ""
  /** Resolves when it shows the file, or what another page has left unsaved, or when that has failed. */
  ready: Promise<unknown> = Promise.resolve()
  /** When the text was last changed. */
  changedAt = 0
  private saved = Text.empty
  private form: Form = formOf("")
  private kept = 0
  private scrolled: StateEffect<unknown> | null = null
  private readonly language = new Compartment()

  constructor(
    private readonly pane: string,
    private readonly path: string,
    private readonly locked: boolean,
    private readonly tell: Tell,
  ) {}

  /** Shows the editor in an element until the returned function is called. */
  show(place: HTMLElement): () => void {
    place.append(this.view.dom)
    if (this.scrolled) this.view.dispatch({ effects: this.scrolled })
    return () => {
      this.scrolled = this.view.scrollSnapshot()
      // The web view doesn't fire `blur` for an element that is removed with the focus. Without it, the cursor would
      // jump to the beginning.
      this.view.contentDOM.blur()
      this.view.dom.remove()
    }
  }

  get content() {
    return contentOf(this.view.state.doc, this.form)
  }
  get savedContent() {
    return contentOf(this.saved, this.form)
  }
  get unsaved() {
    return !this.view.state.doc.eq(this.saved)
  }

  /** Shows a file's content. The cursor keeps its position, or gets the given one, if the text is long enough. */
  load(content: string, found: FileEntry | null, position = this.view.state.selection.main.head) {
    this.form = formOf(content)
    this.saved = linesOf(content, this.form)
    this.found = found
    this.loaded = true
    this.kept = 0
    this.scrolled = null
    const selection = { anchor: Math.min(position, this.saved.length) }
    const mixed = this.form.lineEnd === "\n" && content.includes("\r")
    const extensions = [this.extensions(), mixed ? EditorState.lineSeparator.of("\n") : []]
    const before = this.view.state
    this.view.setState(EditorState.create({ doc: this.saved, selection, extensions }))
    if (searchPanelOpen(before)) openSearchPanel(this.view)
    const sought = setSearchQuery.of(getSearchQuery(before))
    this.view.dispatch({ effects: [sought, EditorView.scrollIntoView(selection.anchor, { y: "center" })] })
    this.follow()
    this.highlight()
  }

  /** Restores unsaved text from another page, and the position of its cursor. Its changes can be undone. */
  restore([first, ...rest]: string[], position?: number) {
    const { content, found, server } = JSON.parse(first!) as Saved
    this.server = server
    this.load(content, found)
    const pieces = rest.map((piece) => JSON.parse(piece) as Change)
    const changes = pieces
      .map((piece) => ChangeSet.fromJSON(piece.changes))
      .reduce((before, after) => before.compose(after))
    let last = 0
    changes.iterChangedRanges((_from, _to, _start, end) => (last = end))
    this.changedAt = pieces.at(-1)!.at
    this.kept = 1
    this.view.dispatch({
      changes,
      selection: { anchor: Math.min(position ?? last, changes.newLength) },
      scrollIntoView: true,
      annotations: restored.of(true),
    })
  }

  /** Notes what was written to the file. Text typed since then is still unsaved. */
  wasSaved(lines: Text, found: FileEntry | null) {
    this.saved = lines
    this.found = found
    this.keepAnew()
  }

  private extensions() {
    return [
      lineNumbers(),
      highlightActiveLine(),
      highlightActiveLineGutter(),
      highlightSpecialChars(),
      history(),
      drawSelection(),
      typing,
      bracketMatching(),
      syntaxHighlighting(classHighlighter),
      indentUnit.of(indentOf(this.saved, this.path)),
      search({ literal: true, createPanel: () => ({ dom: document.createElement("div"), top: true }) }),
      keymap.of([...ownKeys, ...defaultKeymap]),
      EditorView.contentAttributes.of({ "aria-label": "File content", spellcheck: "false" }),
      EditorState.readOnly.of(this.locked),
      this.language.of([]),
      EditorView.updateListener.of((update) => this.updated(update)),
    ]
  }

  private async highlight() {
    const writing = writingOf(this.path, this.saved.line(1).text)
    this.tell.written(writing.name)
    const language = await writing.load()
    if (language) this.view.dispatch({ effects: this.language.reconfigure(language) })
  }

  private updated(update: ViewUpdate) {
    if (update.docChanged && !update.transactions.some((one) => one.annotation(restored))) this.keep(update)
    if (update.docChanged || update.selectionSet) this.follow()
  }

  private follow() {
    const { doc, selection } = this.view.state
    const { head } = selection.main
    const line = doc.lineAt(head)
    this.tell.moved(line.number, head - line.from + 1, head)
  }

  /** Sends each change to the back end immediately, as this page may end at any time. */
  private keep({ changes }: ViewUpdate) {
    this.changedAt = Date.now()
    if (!this.kept || !this.unsaved || this.kept > mostKept) return this.keepAnew()
    const piece = this.piece(changes)
    this.kept += piece.length
    call("session_add_unsaved", { tabId: this.pane, piece }).catch(() => {})
  }

  private keepAnew() {
    const pieces: string[] = []
    if (this.unsaved) {
      const { saved, savedContent, found, server } = this
      const { doc } = this.view.state
      pieces.push(JSON.stringify({ content: savedContent, found, server } satisfies Saved))
      pieces.push(this.piece(ChangeSet.of(difference(saved, doc), saved.length)))
    }
    this.kept = pieces.at(-1)?.length ?? 0
    call("session_keep_unsaved", { tabId: this.pane, pieces }).catch(() => {})
  }

  private piece = (changes: ChangeSet) =>
    JSON.stringify({ at: this.changedAt, changes: changes.toJSON() } satisfies Change)
}
