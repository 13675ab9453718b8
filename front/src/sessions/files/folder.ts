import { create } from "zustand"

import type { ArchiveCapabilities, FileEntry } from "../../backend"
import { folderOf, inFolder, nameOf } from "../../ui/paths"
import { type Choice, choose, find, goTo, kept, noChoice, toggle } from "../../ui/choice"
import { type Order, arranged, byName, useHidden } from "./order"
import type { Place } from "./places"

interface Shown {
  /** As the user came here; links in it stay. Null until something is shown. */
  path: string | null
  /** Where that really is. */
  realPath: string
  /** The user's own folder there, which "~" stands for. */
  home: string | null
  entries: readonly FileEntry[]
  order: Order
  choice: Choice
  /** The one whose name is being changed, or what is being made. */
  naming: FileEntry | null
  /** What takes its time: "Packing shop.tar.gz". */
  doing: string | null
  /** Why the last thing that was tried didn't go, in the back end's words. */
  problem: string | null
  /** The last folder that the user wasn't allowed to see, with the `problem` that said so. */
  denied: { path: string; problem: string } | null
  archives: ArchiveCapabilities | null
}

const nothing: Shown = {
  path: null,
  realPath: "",
  home: null,
  entries: [],
  order: byName,
  choice: noChoice,
  naming: null,
  doing: null,
  problem: null,
  denied: null,
  archives: null,
}

/** How long somebody may rest between two letters of a name, in milliseconds. */
const rest = 1000
/** What arrives is shown after so long, together with what follows it. */
const soon = 300

const noPermission = /permission denied/i

const opening = (path: string) => `Opening ${nameOf(path) || "/"}`

const nothingTyped = { text: "", at: 0 }

/** A folder that is shown, with what is chosen in it. It outlives the page that draws it. */
export class Folder {
  readonly use = create<Shown>(() => nothing)
  private turn = 0
  private typed = nothingTyped
  /** Where somebody is going just now. */
  private goal: string | null = null
  /** What is being done just now. */
  private readonly works: string[] = []
  private isStale = false
  private catchingUp = false
  private arrangement: { of: unknown[]; rows: readonly FileEntry[] } = { of: [], rows: [] }

  constructor(
    readonly place: Place,
    private readonly wentTo: (path: string) => unknown,
  ) {}

  get now() {
    return this.use.getState()
  }

  /** The folder that the user wasn't allowed to see, as long as the list says so. */
  get deniedPath() {
    const { problem, denied } = this.now
    return denied && denied.problem === problem ? denied.path : null
  }

  /** The entries that show, in their order. */
  rows(): readonly FileEntry[] {
    const { entries, order } = this.now
    const of = [entries, order, useHidden.getState().value]
    if (of.some((part, index) => part !== this.arrangement.of[index]))
      this.arrangement = { of, rows: arranged(entries, order, useHidden.getState().value) }
    return this.arrangement.rows
  }

  /** What is done now is done to these: all that are chosen, or the one that keys go out from. */
  targets(): readonly FileEntry[] {
    const { all, at } = this.now.choice
    return this.rows().filter(({ name }) => (all.size ? all.has(name) : name === at))
  }

  /** Shows a folder. One that can't be read changes nothing, but says why. */
  async go(path: string, from?: string): Promise<boolean> {
    const turn = ++this.turn
    this.goal = path
    const patience = setTimeout(() => {
      if (turn === this.turn && !this.now.doing) this.use.setState({ doing: opening(path) })
    }, rest / 2)
    try {
      const { path: realPath, entries: listed } = await this.place.list(path)
      // A host may list a name twice. All that is done goes by the names.
      const entries = [...new Map(listed.map((entry) => [entry.name, entry])).values()]
      if (turn !== this.turn) return true // somebody has gone on meanwhile
      const isSame = path === this.now.path
      const before = this.rows()
      this.use.setState({ path, realPath, entries, problem: null, ...(!isSame && { naming: null }) })
      const rows = this.rows()
      const choice = isSame
        ? kept(this.now.choice, before, rows)
        : goTo(rows.find(({ name }) => name === from)?.name ?? rows[0]?.name ?? null)
      this.use.setState({ choice })
      if (!isSame) this.wentTo(path)
      return true
    } catch (reason) {
      const problem = String(reason)
      if (turn === this.turn)
        this.use.setState({ problem, denied: noPermission.test(problem) ? { path, problem } : null })
      return false
    } finally {
      clearTimeout(patience)
      if (turn === this.turn) this.goal = null
      if (this.now.doing === opening(path)) this.use.setState({ doing: null })
    }
  }

  /** Loads the folder again, unless somebody is leaving it. */
  async refresh(chosen?: string) {
    const { path } = this.now
    if (path === null || (this.goal ?? path) !== path || !(await this.go(path))) return
    if (chosen && this.rows().some(({ name }) => name === chosen)) this.choose(goTo(chosen))
  }

  /** Waits no longer for a folder that doesn't open. */
  stay() {
    if (this.goal === null) return
    ++this.turn
    if (this.now.doing === opening(this.goal)) this.use.setState({ doing: null })
    this.goal = null
  }

  up() {
    const { path } = this.now
    return path === null || path === "/" ? undefined : this.go(folderOf(path), nameOf(path))
  }

  /** Something has come into a folder: if it's this one, it shows soon. */
  arrived(path: string) {
    const { realPath, entries } = this.now
    const inside = realPath === "/" ? "/" : `${realPath}/`
    if (!path.startsWith(inside)) return
    const [name] = path.slice(inside.length).split("/")
    const isDeep = path.length > inside.length + name!.length
    if (isDeep && entries.some((entry) => entry.name === name)) return
    this.isStale = true
    if (!this.catchingUp) this.catchUp()
  }

  private async catchUp() {
    this.catchingUp = true
    for (let took = 0; this.isStale;) {
      await new Promise((resolve) => setTimeout(resolve, Math.max(soon, took * 3))) // a large folder has its rests
      this.isStale = false
      const begun = Date.now()
      await this.refresh()
      took = Date.now() - begun
    }
    this.catchingUp = false
  }

  /** Does something that may take its time or go wrong. What it has changed shows in any case. */
  async act(doing: string, work: () => Promise<unknown>, chosen?: string) {
    this.works.push(doing)
    this.use.setState({ doing, problem: null })
    const problem = await work().then(
      () => null,
      (reason) => String(reason),
    )
    await this.refresh(problem === null ? chosen : undefined)
    this.works.splice(this.works.indexOf(doing), 1)
    this.use.setState({ doing: this.works.at(-1) ?? null, ...(problem !== null && { problem }) })
  }

  choose(choice: Choice) {
    this.use.setState({ choice })
  }

  press(name: string, held: { shiftKey: boolean; ctrlKey: boolean }, byKey: boolean) {
    this.endTyping()
    this.choose(choose(this.rows(), this.now.choice, name, held, byKey))
  }

  chooseAll() {
    this.choose({ ...this.now.choice, all: new Set(this.rows().map(({ name }) => name)) })
  }

  /** Letters find a name; a blank chooses a row or leaves it out, unless it belongs to a name. */
  type(letter: string, now = Date.now()) {
    const { choice } = this.now
    const goesOn = now - this.typed.at < rest
    if (letter === " " && !goesOn) return choice.at !== null && this.choose(toggle(choice, choice.at))
    // What no name has begins another one.
    for (const text of [(goesOn ? this.typed.text : "") + letter, letter]) {
      const name = find(this.rows(), choice.at, text)
      this.typed = { text, at: now }
      if (name !== undefined) return this.choose(goTo(name))
    }
  }

  /** Another key was struck: what is typed next begins another name. */
  endTyping() {
    this.typed = nothingTyped
  }

  sortBy(by: Order["by"]) {
    const { order } = this.now
    this.use.setState({ order: { by, down: order.by === by && !order.down } })
  }

  /** Asks for the name of something new, in the list. */
  make(isDir: boolean) {
    this.use.setState({ naming: { name: "", path: "", isDir, isHidden: false } })
  }

  /** Takes the name that was asked for; without one, all stays as it is. Says whether it could be taken. */
  name(to: string): boolean {
    const { naming } = this.now
    const problem = !naming || to === naming.name ? null : this.objection(to)
    this.use.setState(problem ? { problem } : { naming: null, problem })
    if (naming && to && to !== naming.name && !problem) this.give(naming, to)
    return !problem
  }

  private objection(name: string) {
    if (name.includes("/") || name === "." || name === "..") return `“${name}” isn’t a valid name.`
    return this.now.entries.some((entry) => entry.name === name) ? `“${name}” already exists.` : null
  }

  private async give(naming: FileEntry, to: string) {
    const { realPath } = this.now
    const path = inFolder(realPath, to)
    const { place } = this
    if (naming.name) await this.act(`Renaming ${naming.name}`, () => place.rename(naming.path, path), to)
    else
      await this.act(
        `Creating ${to}`,
        () => (naming.isDir ? place.makeFolder(path) : place.makeFile(path)),
        to,
      )
  }
}
