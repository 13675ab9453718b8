import { defaultKeymap, history, indentLess, indentMore, redo } from "@codemirror/commands"
import { bracketMatching, indentUnit, syntaxHighlighting } from "@codemirror/language"
import { findNext, findPrevious, search, selectNextOccurrence } from "@codemirror/search"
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

/** What the back end keeps of a text that isn't saved: first how it was when it was, then each change. */
interface Saved {
  content: string
  found: FileEntry | null
}
interface Change {
  at: number
  changes: unknown
}

/** Once the changes that are kept are as long as this, one takes their place. */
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

/** The one change that makes a text of another. */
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
  moved: (line: number, column: number) => void
  /** What the text is written in. */
  written: (name: string) => void
}

/** The text of a file, while it's edited. It can be shown in any place of the page, and knows what isn't saved. */
export class Editor {
  readonly view = new EditorView({ extensions: EditorState.readOnly.of(true) })
  /** Whether it has the text of the file. */
  loaded = false
  /** The file, when it was read or saved last. Null if nobody could look at it. */
  found: FileEntry | null = null
  /** When the text was changed last. */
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

  /** Shows itself in an element until the function that it gives is called. */
  show(place: HTMLElement): () => void {
    place.append(this.view.dom)
    if (this.scrolled) this.view.dispatch({ effects: this.scrolled })
    return () => {
      this.scrolled = this.view.scrollSnapshot()
      // The web view doesn't tell when what has the focus is taken away: the cursor would begin at the top again.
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

  /** Shows what a file holds. The place in the text stays, where there is one. */
  load(content: string, found: FileEntry | null) {
    const { head } = this.view.state.selection.main
    this.form = formOf(content)
    this.saved = linesOf(content, this.form)
    this.found = found
    this.loaded = true
    this.scrolled = null
    const selection = { anchor: Math.min(head, this.saved.length) }
    const mixed = this.form.lineEnd === "\n" && content.includes("\r")
    const extensions = [this.extensions(), mixed ? EditorState.lineSeparator.of("\n") : []]
    this.view.setState(EditorState.create({ doc: this.saved, selection, extensions }))
    this.view.dispatch({ effects: EditorView.scrollIntoView(selection.anchor, { y: "center" }) })
    this.follow()
    this.highlight()
  }

  /** Shows a text that another page has left unsaved. Its changes can be undone. */
  restore([first, ...rest]: string[]) {
    const { content, found } = JSON.parse(first!) as Saved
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
      selection: { anchor: last },
      scrollIntoView: true,
      annotations: restored.of(true),
    })
  }

  /** The file holds this now. What was typed since is still unsaved. */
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
      bracketMatching(),
      syntaxHighlighting(classHighlighter),
      indentUnit.of(indentOf(this.saved, this.path)),
      search({ createPanel: () => ({ dom: document.createElement("div"), top: true }) }),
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
    const line = doc.lineAt(selection.main.head)
    this.tell.moved(line.number, selection.main.head - line.from + 1)
  }

  /** Each change goes to the back end at once: this page may end at any moment. */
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
      const { saved, savedContent, found } = this
      const { doc } = this.view.state
      pieces.push(JSON.stringify({ content: savedContent, found } satisfies Saved))
      pieces.push(this.piece(ChangeSet.of(difference(saved, doc), saved.length)))
    }
    this.kept = pieces.at(-1)?.length ?? 0
    call("session_keep_unsaved", { tabId: this.pane, pieces }).catch(() => {})
  }

  private piece = (changes: ChangeSet) =>
    JSON.stringify({ at: this.changedAt, changes: changes.toJSON() } satisfies Change)
}
