import { type ChildProcess, execFileSync, spawn } from "node:child_process"
import { mkdirSync, mkdtempSync } from "node:fs"
import { tmpdir } from "node:os"
import { join, resolve } from "node:path"

import { freePort, removeFolder, until } from "./wait"

export const program = process.env.VOSTEL ?? resolve(import.meta.dirname, "../../build/release/vostel")
const elementKey = "element-6066-11e4-a52e-4f735466cecf" // the key under which WebDriver returns an element's id

/** WebDriver's codes for keys that aren't characters. */
export const keys = {
  enter: "\uE007",
  escape: "\uE00C",
  tab: "\uE004",
  backspace: "\uE003",
  remove: "\uE017",
  end: "\uE010",
  left: "\uE012",
  up: "\uE013",
  down: "\uE015",
  control: "\uE009",
  shift: "\uE008",
  alt: "\uE00A",
  f2: "\uE032",
  f4: "\uE034",
  f5: "\uE035",
} as const

interface Options {
  /** The size of the display. */
  size?: string
  /** Whether windows can be moved and lie over each other. */
  hasManager?: boolean
  /** The program to start instead of vostel. */
  binary?: string
  env?: Record<string, string>
}

/**
 * vostel in a real window, with its own display and home folder, used as a person would use it:
 *
 *     await using app = await App.start()
 *     await app.type("Password", "correct horse")
 *     await app.press("Unlock")
 *     await app.sees("No hosts yet")
 *
 * Each call waits until what it needs is on the page.
 */
export class App {
  private processes: ChildProcess[] = []
  private session = ""
  /** The X display that the window is on. */
  display = ""

  private constructor(
    readonly home: string,
    private readonly options: Required<Options>,
  ) {}

  static async start(options: Options = {}): Promise<App> {
    const home = mkdtempSync(join(tmpdir(), "vostel-e2e-"))
    const app = new App(home, { size: "1280x800", hasManager: false, binary: program, env: {}, ...options })
    await app.open()
    return app
  }

  /** Ends the program and starts it again in the same home folder. */
  async restart(env: Record<string, string> = {}) {
    await this.close()
    Object.assign(this.options.env, env)
    await this.open()
  }

  async [Symbol.asyncDispose]() {
    await this.close()
    await removeFolder(this.home)
  }

  /** Presses the button, checkbox, tab or row with this name. */
  async press(name: string) {
    await this.command("POST", `/element/${await this.find(named(name, clickable))}/click`, {})
  }

  /** Answers a question. Waits first, since questions ignore answers for half a second. */
  async answer(name: string) {
    const button = await this.find(named(name, clickable))
    await new Promise((resolve) => setTimeout(resolve, 600))
    await this.command("POST", `/element/${button}/click`, {})
  }

  /** Replaces the text in the field with this label. */
  async type(label: string, text: string) {
    const field = await this.find(named(label, "self::input or self::textarea"))
    await this.command("POST", `/element/${field}/clear`, {})
    await this.command("POST", `/element/${field}/value`, { text })
  }

  /** Pastes a text into the field with this label, for texts that users wouldn't type. */
  async paste(label: string, text: string) {
    await this.run("await __VOSTEL__.invoke('clipboard-manager.write_text', { text: args[0] })", text)
    const field = await this.find(named(label, "self::input or self::textarea"))
    await this.command("POST", `/element/${field}/click`, {})
    await this.strike([keys.control, "v"])
  }

  /** Chooses an option of the list with this label. */
  async choose(label: string, option: string) {
    const found = await this.find(`${named(label, "self::select")}/option[normalize-space()="${option}"]`)
    await this.command("POST", `/element/${found}/click`, {})
  }

  /** Presses keys, wherever the focus is. Keys in an inner list are held together: `[keys.control, "t"]`. */
  async strike(...strokes: (string | string[])[]) {
    const actions = strokes.flatMap((stroke) => {
      if (typeof stroke === "string")
        return [...stroke].flatMap((value) => [
          { type: "keyDown", value },
          { type: "keyUp", value },
        ])
      return [
        ...stroke.map((value) => ({ type: "keyDown", value })),
        ...[...stroke].reverse().map((value) => ({ type: "keyUp", value })),
      ]
    })
    await this.command("POST", "/actions", { actions: [{ type: "key", id: "keyboard", actions }] })
  }

  /** Uses the display's real pointer and keyboard; see `man xdotool`. */
  xdotool(...args: (string | number)[]) {
    execFileSync("xdotool", args.map(String), {
      env: { ...process.env, LC_ALL: "C.UTF-8", DISPLAY: this.display },
      timeout: 60_000, // vitest's own limit can't end a call that blocks
    })
  }

  /** Does the same with the window whose title matches a pattern, once there is one. */
  async withWindow(title: string, ...args: (string | number)[]) {
    // The search fails, too, if any other window closes meanwhile.
    await until(`there is no window ${title}`, async () => {
      try {
        this.xdotool("search", "--onlyvisible", "--name", title, ...args)
        return { done: true, state: "" }
      } catch (error) {
        return { done: false, state: String(error) }
      }
    })
  }

  /** Gives the keyboard a layout that also has accents. xdotool adds missing keys to the layout only for a moment, too
   *  short for a busy window. */
  useAccents() {
    execFileSync("setxkbmap", ["-display", this.display, "us", "intl"])
  }

  /** Waits until the text is on the page. */
  async sees(text: string | RegExp) {
    await until(`${text} never came; the page says:`, async () => {
      const page = await this.text()
      return { done: typeof text === "string" ? page.includes(text) : text.test(page), state: page }
    })
  }

  /** Switches to the detached window with this id, or to the main window. */
  async turnTo(window: string | null) {
    await until("there is no such window", async () => {
      const handles: string[] = await this.command("GET", "/window/handles")
      for (const handle of handles) {
        const id = await this.command("POST", "/window", { handle })
          .then(() => this.run("return new URLSearchParams(location.search).get('window')"))
          .catch(() => undefined) // it has closed meanwhile
        if (id === window) return { done: true, state: "" }
      }
      return { done: false, state: handles.join() }
    })
  }

  /** Switches to the detached window that has tabs, once there is one. */
  async turnToOther() {
    const other = await this.run<string>(`
      for (;;) {
        const { windows } = await __VOSTEL__.invoke("session_get_state")
        const other = Object.values(windows).find(({ id, tabIds }) => id && tabIds.length)
        if (other) return other.id
      }`)
    await this.turnTo(other)
  }

  /** Reloads the page, and waits until the new one is there. */
  async reload() {
    await this.run("window.isOld = true; location.reload()")
    await until("the page wasn't drawn anew", async () => ({
      done: await this.run("return !window.isOld").catch(() => false), // the old page may be gone before it responds
      state: "",
    }))
  }

  text(): Promise<string> {
    return this.run("return document.body?.innerText ?? ''")
  }

  /** Runs the body of an async function in the page and returns its result. */
  async run<T>(body: string, ...args: unknown[]): Promise<T> {
    const script = `const [done, ...args] = [...arguments].reverse()
      ;(async (...args) => { ${body} })(...args.reverse())
        .then((value) => done({ value }), (error) => done({ error: String(error) }))`
    const { value, error } = await this.command("POST", "/execute/async", { script, args })
    if (error !== undefined) throw new Error(error)
    return value
  }

  screenshot(file: string) {
    execFileSync("import", ["-display", this.display, "-window", "root", file])
  }

  /** Ends the display under the program. */
  loseDisplay() {
    this.processes[0]!.kill()
  }

  private async find(xpath: string): Promise<string> {
    return until(`nothing matches ${xpath}; the page says:`, async () => {
      const [found] = await this.command("POST", "/elements", { using: "xpath", value: xpath })
      return { done: found?.[elementKey], state: found ? "" : await this.text() }
    })
  }

  private async open() {
    this.display = await this.startDisplay()
    const folder = (name: string) => {
      const path = join(this.home, name)
      mkdirSync(path, { recursive: true, mode: 0o700 })
      return path
    }
    // Before the program: it would move the first window, and the page could learn of that too late.
    if (this.options.hasManager) this.start("openbox", [], { ...process.env, DISPLAY: this.display })
    const port = await freePort()
    // Its own choice includes IPv6, without which it doesn't start, and many containers have none.
    this.start("WebKitWebDriver", [`--port=${port}`, "--host=127.0.0.1"], {
      PATH: "/usr/bin:/bin",
      LANG: "C.UTF-8",
      DISPLAY: this.display,
      GDK_BACKEND: "x11",
      NO_AT_BRIDGE: "1",
      DBUS_SESSION_BUS_ADDRESS: "disabled:",
      HOME: this.home,
      XDG_CONFIG_HOME: folder(".config"),
      XDG_DATA_HOME: folder(".local/share"),
      XDG_CACHE_HOME: folder(".cache"),
      XDG_STATE_HOME: folder(".local/state"),
      XDG_RUNTIME_DIR: folder("run"),
      TMPDIR: folder("tmp"),
      ...this.options.env,
    })

    const driver = `http://127.0.0.1:${port}/session`
    const options = { binary: this.options.binary, args: ["--automation"] }
    const created = await until("WebKitWebDriver didn't start:", () =>
      request("POST", driver, {
        capabilities: { alwaysMatch: { "webkitgtk:browserOptions": options } },
      }).then(
        (done) => ({ done, state: "" }),
        (error) => {
          if (error instanceof TypeError) return { done: undefined, state: String(error) } // not listening yet
          throw error
        },
      ),
    )
    this.session = `${driver}/${created.sessionId}`
  }

  private async startDisplay(): Promise<string> {
    const display = this.start(
      "Xvfb",
      ["-displayfd", "3", "-screen", "0", `${this.options.size}x24`, "-nolisten", "tcp"],
      process.env,
      "pipe",
    )
    const number = await new Promise<string>((resolve, reject) => {
      display.stdio[3]!.once("data", (data) => resolve(String(data).trim()))
      display.once("exit", () => reject(new Error("Xvfb didn't start")))
    })
    return `:${number}`
  }

  private start(
    command: string,
    args: string[],
    env: NodeJS.ProcessEnv,
    extra: "pipe" | "ignore" = "ignore",
  ) {
    const child = spawn(command, args, { env, stdio: ["ignore", "ignore", "ignore", extra] })
    this.processes.push(child)
    return child
  }

  private async close() {
    if (this.session) await request("DELETE", this.session).catch(() => {})
    this.session = ""
    for (const child of this.processes.splice(0).reverse()) {
      const ended = new Promise((resolve) => child.once("exit", resolve))
      if (child.exitCode === null && child.kill()) await ended
    }
  }

  private command(method: string, path: string, body?: object) {
    return request(method, this.session + path, body)
  }
}

const clickable =
  "self::button or self::a or @role='tab' or @role='option' or @role='menuitem' or @role='switch' or @type='radio' or @type='checkbox'"

/** Returns the XPath of elements with this name: their text, their own label or a label around them. A tab's name is
 *  followed by its state. */
function named(name: string, kind: string) {
  const text = name.includes('"') ? `'${name}'` : `"${name}"`
  return `//*[${kind}][normalize-space()=${text} or @aria-label=${text}
    or @role='tab' and starts-with(@aria-label, concat(${text}, ', ')) or ancestor::label[normalize-space()=${text}
    or span[normalize-space()=${text}]]]`
}

async function request(method: string, url: string, body?: object) {
  const response = await fetch(url, { method, ...(body && { body: JSON.stringify(body) }) })
  const { value } = (await response.json()) as { value: any }
  if (!response.ok) throw new Error(`${method} ${url}: ${value?.error}: ${value?.message}`)
  return value
}
