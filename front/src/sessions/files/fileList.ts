import { create } from "zustand"

import { type ArchiveAbilities, type FileEntry, kindOf } from "../../backend"
import { folderOf, inFolder, nameOf } from "../../ui/paths"
import { loseKeys } from "../../ui/heldKeys"
import { typingPause } from "../../ui/surprise"
import { inBrief } from "../../ui/text"
import { type Choice, choose, find, goTo, kept, noChoice, toggle } from "../../ui/choice"
import { type Order, arranged, byName, showHidden, useHidden } from "./order"
import type { FileSystem } from "./fileSystems"
import { KeysAhead } from "./keysAhead"

interface Shown {
  /** The path as the user reached it, with links unresolved. Null until a folder is shown. */
  path: string | null
  /** The same path with links resolved. */
  realPath: string
  /** The path that the user typed while the files couldn't be reached yet. */
  wanted: string | null
  /** The user's home folder, which "~" stands for. */
  home: string | null
  entries: readonly FileEntry[]
  order: Order
  choice: Choice
  /** The entry that is being renamed or created. */
  naming: FileEntry | null
  /** The action in progress: "Compressing to shop.tar.gz". */
  doing: string | null
  /** The error message of the last action that failed. */
  problem: string | null
  /** The last folder that the user lacked a permission for, with the `problem` that was shown. */
  denied: { path: string; problem: string } | null
  /** Null if there can't be any. */
  archives: ArchiveAbilities | null
  /** The beginning of a name that is being typed. */
  typed: { text: string; isFound: boolean } | null
}

/** What can be done with archives, as far as is known before a host has been asked: nearly all have "tar" and "gzip". */
const usual: ArchiveAbilities = {
  canCreateZip: false,
  canExtractZip: false,
  canCreateTarGz: true,
  canExtractTar: true,
  canExtractTarGz: true,
  canExtractTarBz2: false,
  canExtractTarXz: false,
}

const nothing: Shown = {
  path: null,
  realPath: "",
  wanted: null,
  home: null,
  entries: [],
  order: byName,
  choice: noChoice,
  naming: null,
  doing: null,
  problem: null,
  denied: null,
  archives: usual,
  typed: null,
}

/** In milliseconds. Most folders open sooner, and a message would only flicker. */
const openingDelay = 500
/** How long to wait before showing new files, in milliseconds, so that those that follow are shown together with
 *  them. */
const soon = 300
/** How long new files may have to wait, however long the last listing took: the host may have been silent, or this
 *  computer may have slept. */
const longestPause = 60_000

/** In milliseconds. Folders that take longer to list are only reloaded when there is a reason to. */
const quick = 1000

/** An action whose outcome the next keys are for. */
export interface Asked {
  /** Whether they still are: the user may have gone on to something else in the list. */
  isLast: () => boolean
  /** Aborted when the user cancels it. */
  signal: AbortSignal
}

/** A folder that is being opened, or reloaded. */
interface Opening {
  path: string
  /** Resolves with false if it can't be read. */
  arrival: Promise<boolean>
}

const sayOpening = (path: string) => `Opening ${nameOf(path) || "/"}`

/** A list of files, which goes from folder to folder, with its selection. It exists independently of the page that draws
 *  it. */
export class FileList {
  readonly use = create<Shown>(() => nothing)
  private typedAt = 0
  /** How often the user has chosen something or gone to another folder. */
  private choices = 0
  private typingEnds: ReturnType<typeof setTimeout> | undefined
  private opening: Opening | null = null
  /** How long the last listing took, in milliseconds. */
  private took = 0
  /** The last folder that couldn't be listed, and the message about it. */
  private unlisted: { path: string; problem: string | null } | null = null
  /** Whether the files can't be reached yet. */
  isAway = false
  /** Set while it isn't known yet what the next keys are for: an opened entry may be a link to a folder, and a renamed
   *  one isn't chosen yet. */
  private asked: AbortController | null = null
  /** The key presses that wait for one of these. */
  private readonly keys = new KeysAhead(() => this.isOpening)
  /** The actions in progress. */
  private readonly works: { doing: string; path: string | null; stop: (() => unknown) | undefined }[] = []
  /** Whether new files are shown already. */
  private news: "shown" | "waiting" | "loading" = "shown"
  private arrangement: { of: unknown[]; rows: readonly FileEntry[] } = { of: [], rows: [] }

  constructor(
    readonly files: FileSystem,
    private readonly wentTo: (path: string) => unknown,
  ) {}

  get now() {
    return this.use.getState()
  }

  /** The folder that the user may not read, or in which something else isn't allowed, while the message about it is
   *  shown. */
  get deniedPath() {
    const { problem, denied } = this.now
    return denied && denied.problem === problem ? denied.path : null
  }

  /** Returns the entries to show, in their order. */
  rows(): readonly FileEntry[] {
    const { entries, order } = this.now
    const of = [entries, order, useHidden.getState().value]
    if (of.some((part, index) => part !== this.arrangement.of[index]))
      this.arrangement = { of, rows: arranged(entries, order, useHidden.getState().value) }
    return this.arrangement.rows
  }

  /** Returns the entries that actions apply to: the selected ones, or else the one at the cursor. */
  targets(): readonly FileEntry[] {
    const { all, at } = this.now.choice
    return this.rows().filter(({ name }) => (all.size ? all.has(name) : name === at))
  }

  /** Waits for the folder that is being opened. Returns false if it can't be read. */
  async arrive(): Promise<boolean> {
    while (this.goesElsewhere) if (!(await this.opening!.arrival)) return false
    return true
  }

  /** Opens a folder. If it can't be read, the list stays as it is and shows why. `quietly` is for what the user hasn't
   *  asked for: then a message about something else stays. */
  go(path: string, from?: string, quietly = false) {
    if (path !== this.now.path) this.asked = null
    this.opening = { path, arrival: Promise.resolve(true) }
    return (this.opening.arrival = this.load(this.opening, from, quietly))
  }

  private async load(opening: Opening, from: string | undefined, quietly: boolean): Promise<boolean> {
    const { path } = opening
    const isLast = () => opening === this.opening
    const begun = performance.now()
    const ended = this.announce(path, () => isLast() && !quietly)
    try {
      const { path: realPath, entries: listed } = await this.files.list(path)
      // A host may list a name twice, but entries are identified by their names.
      const entries = [...new Map(listed.map((entry) => [entry.name, entry])).values()]
      if (!isLast()) return true // the user has gone on to another folder
      this.took = performance.now() - begun
      const isSame = path === this.now.path
      if (!isSame) ++this.choices
      const before = this.rows()
      const { unlisted } = this
      const { problem, naming } = this.now
      /** The entry that is being renamed has vanished, and the field for its name with it. */
      const isGone = !!naming?.name && !entries.some(({ name }) => name === naming.name)
      if (isGone) loseKeys() // the rest of the new name isn't for the list
      this.use.setState({
        ...{ path, realPath, entries },
        ...((!quietly || (path === unlisted?.path && problem === unlisted.problem)) && { problem: null }),
        ...((!isSame || isGone) && { naming: null }),
      })
      const rows = this.rows()
      const choice = isSame
        ? kept(this.now.choice, before, rows)
        : goTo(rows.find(({ name }) => name === from)?.name ?? rows[0]?.name ?? null)
      this.use.setState({ choice })
      if (!isSame) this.wentTo(path)
      return true
    } catch (reason) {
      if (isLast()) {
        this.keys.drop()
        this.fail(reason, path)
        this.unlisted = { path, problem: this.now.problem }
      }
      return false
    } finally {
      ended()
      if (isLast()) this.opening = null
      this.keys.give()
    }
  }

  /** Goes to a path that the user has typed: a folder, or a file in its folder. */
  async goToTyped(path: string): Promise<boolean> {
    let isThere = false
    await this.ask(async ({ isLast }) => {
      const found = await this.files.stat(path).catch(() => null)
      if (!isLast()) return false
      const name = found && !found.isDir ? nameOf(path) : undefined
      if (name?.startsWith(".")) showHidden()
      const folder = name === undefined ? path : folderOf(path)
      const isHere = folder === this.now.path
      isThere = await this.go(folder, name)
      if (isThere && isHere && name !== undefined) this.choose(goTo(name))
      return isThere
    })
    return isThere
  }

  /** Shows why something has failed in this folder, or in the one at `path`. */
  fail(reason: unknown, path = this.now.path) {
    const problem = inBrief(reason)
    const isDenied = path !== null && kindOf(reason) === "noPermission"
    this.use.setState({ problem, denied: isDenied ? { path, problem } : null })
  }

  /** Says what is being opened if that takes a while, until the returned function is called. */
  private announce(path: string, isCurrent: () => boolean) {
    const patience = setTimeout(() => {
      if (isCurrent() && !this.now.doing) this.use.setState({ doing: sayOpening(path) })
    }, openingDelay)
    return () => {
      clearTimeout(patience)
      if (this.now.doing === sayOpening(path)) this.use.setState({ doing: null })
    }
  }

  /** Opens a folder of this one, or a link to a folder. Passes other entries to `open`, as they were found. */
  async enter({ name, path, isDir }: FileEntry, open: (found: FileEntry | null, asked: Asked) => unknown) {
    const goal = inFolder(this.now.path!, name)
    if (isDir) return void (await this.go(goal))
    await this.ask(async (asked) => {
      const ended = this.announce(path, asked.isLast)
      asked.signal.addEventListener("abort", ended)
      try {
        const found = await this.files.stat(path)
        if (!found?.isDir) await open(found, asked)
        else if (asked.isLast()) await this.go(goal)
      } finally {
        ended()
      }
    })
  }

  /** Holds key presses back until `work` is done. Those that are left then are for the list if it returns true, and
   *  discarded if not. */
  private async ask(work: (asked: Asked) => Promise<unknown>) {
    const asked = (this.asked = new AbortController())
    const isLast = () => asked === this.asked
    let isOurs = false
    try {
      isOurs = (await work({ isLast, signal: asked.signal })) === true
    } catch (reason) {
      if (!asked.signal.aborted) throw reason
    } finally {
      if (isLast()) {
        this.asked = null
        if (!isOurs) this.keys.drop()
      }
      this.keys.give()
    }
  }

  /** Holds key presses back until the files can be reached. */
  awaitFiles() {
    this.isAway = true
  }
  /** Ends `awaitFiles`. If the files still can't be reached, the key presses are discarded. */
  endWaiting(isThere: boolean) {
    this.isAway = false
    if (!isThere) this.keys.drop()
    this.keys.give()
  }

  /** Whether keys wait for another folder, or for what an action leads to. */
  get isOpening() {
    return this.isAway || this.asked !== null || this.goesElsewhere
  }
  private get goesElsewhere() {
    return this.opening !== null && this.opening.path !== this.now.path
  }

  get holdsKeys() {
    return this.keys.any
  }
  hold = (event: KeyboardEvent, list: HTMLElement) => this.keys.hold(event, list)
  passKeysOn = () => this.keys.passOn()

  /** Reloads the folder, unless the user is opening another one. If none is shown yet, opens the home folder. */
  async refresh(quietly = false) {
    const path = this.now.path ?? this.now.home
    if (path !== null && (this.opening?.path ?? path) === path) await this.go(path, undefined, quietly)
  }

  /** Shows what other windows and programs have changed meanwhile. */
  async lookAgain() {
    if (this.took < quick) await this.refresh(true)
  }

  /** Cancels opening a folder or a file. */
  stay() {
    this.isAway = false
    this.asked?.abort()
    this.asked = null
    this.keys.drop()
    if (this.opening && this.now.doing === sayOpening(this.opening.path)) this.use.setState({ doing: null })
    this.opening = null
  }

  up() {
    const { path } = this.now
    return path === null || path === "/" ? undefined : this.go(folderOf(path), nameOf(path))
  }

  /** Shows a new file soon, if it's in this folder. */
  arrived(path: string) {
    const { realPath, entries } = this.now
    const inside = realPath === "/" ? "/" : `${realPath}/`
    if (!realPath || !path.startsWith(inside)) return
    const [name] = path.slice(inside.length).split("/")
    const isDeep = path.length > inside.length + name!.length
    if (isDeep && entries.some((entry) => entry.name === name)) return
    const isFirst = this.news === "shown"
    this.news = "waiting"
    if (isFirst) this.showNews()
  }

  private async showNews() {
    for (let took = 0; this.news === "waiting";) {
      const pause = Math.min(Math.max(soon, took * 3), longestPause) // large folders reload less often
      await new Promise((resolve) => setTimeout(resolve, pause))
      this.news = "loading"
      const begun = performance.now()
      await this.refresh(true)
      took = performance.now() - begun
    }
    this.news = "shown"
  }

  /** Runs an action that may take a while or fail. Reloads the folder afterwards in either case. The cursor then moves to
   *  the entry `made`, unless the user has chosen something meanwhile. `stop` makes the action reject as cancelled.
   *  Returns whether it succeeded. */
  async act(doing: string, work: () => Promise<unknown>, made?: string, stop?: () => unknown) {
    const entry = { doing, path: this.now.path, stop }
    const { choices } = this
    this.works.push(entry)
    this.use.setState({ doing, problem: null })
    const failure: unknown = await work().then(
      () => null,
      (reason) => (kindOf(reason) === "cancelled" ? null : reason),
    )
    await this.refresh()
    const isThere = failure === null && this.rows().some(({ name }) => name === made)
    if (isThere && choices === this.choices) this.choose(goTo(made!))
    this.works.splice(this.works.indexOf(entry), 1)
    this.use.setState({ doing: this.works.at(-1)?.doing ?? null })
    if (failure !== null) this.fail(failure)
    return failure === null
  }

  /** Whether this action is in progress in this folder. */
  isDoing(doing: string) {
    return this.works.some((work) => work.doing === doing && work.path === this.now.path)
  }

  /** Whether an action is in progress that can be stopped. */
  get canStop() {
    return this.works.some(({ stop }) => stop)
  }
  stop() {
    for (const { stop } of this.works) stop?.()
  }

  choose(choice: Choice) {
    ++this.choices
    this.use.setState({ choice })
  }

  press(name: string, held: { shiftKey: boolean; ctrlKey: boolean }, byKey: boolean) {
    this.endTyping()
    this.choose(choose(this.rows(), this.now.choice, name, held, byKey))
  }

  chooseAll() {
    this.choose({ ...this.now.choice, all: new Set(this.rows().map(({ name }) => name)) })
  }

  /** Letters find a name; a space selects or deselects a row, unless it belongs to a name. After a typo the last row
   *  that matched stays current. */
  type(letter: string, now = performance.now()) {
    const { choice, typed } = this.now
    const before = typed && now - this.typedAt < typingPause ? typed.text : ""
    if (letter === " " && !before) return choice.at !== null && this.choose(toggle(choice, choice.at))
    const text = before + letter
    const name = find(this.rows(), choice.at, text)
    this.typeOn(text, name !== undefined, now)
    if (name !== undefined) this.choose(goTo(name))
  }

  /** Whether a key is ignored: after a name that isn't found, it would act on another entry. What is typed on without a
   *  pause still belongs to that name. */
  ignores(key: string, now = performance.now()) {
    const { typed } = this.now
    if (!typed || typed.isFound || key.length === 1 || ["Escape", "Tab"].includes(key)) return false
    this.typeOn(typed.text, false, now)
    return true
  }

  private typeOn(text: string, isFound: boolean, now: number) {
    clearTimeout(this.typingEnds)
    this.typingEnds = setTimeout(() => this.endTyping(), typingPause)
    this.typedAt = now
    this.use.setState({ typed: { text, isFound } })
  }

  /** What is typed next begins another name. */
  endTyping() {
    clearTimeout(this.typingEnds)
    if (this.now.typed) this.use.setState({ typed: null })
  }

  sortBy(by: Order["by"]) {
    const { order } = this.now
    this.use.setState({ order: { by, down: order.by === by && !order.down } })
  }

  /** Asks for the name of a new file or folder, in the list. */
  make(isDir: boolean) {
    this.use.setState({ naming: { name: "", path: "", isDir, isHidden: false } })
  }

  /** Accepts the name that the user entered; an empty one changes nothing. Returns whether the name was valid. */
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
    const { files } = this
    if (!naming.name && to.startsWith(".")) showHidden() // otherwise the new entry would vanish
    await this.ask(() =>
      naming.name
        ? this.act(`Renaming ${naming.name}`, () => files.rename(naming.path, path), to)
        : this.act(
            `Creating ${to}`,
            () => (naming.isDir ? files.makeFolder(path) : files.makeFile(path)),
            to,
          ),
    )
  }
}
