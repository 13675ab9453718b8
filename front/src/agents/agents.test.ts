import { expect, test } from "vitest"

import type { AgentsState, EntrySummary, SessionState } from "../backend"
import type { Folder, Host } from "../vault/hosts/store"
import { useKeys } from "../vault/keys/store"
import { type Part, countForeign, countHidden, drawable, partsOf, reachesHistory } from "./hiddenCharacters"
import { folderAround, sharedRows } from "./shares"
import { tabShowing } from "./TabOfTerminal"
import { treeOf } from "./sendHosts"
import { explainOutcome, sayLevels, sayUse, toneOf, whyAsked } from "./words"

const host = (id: string, folderId: string | null): Host => ({
  id,
  name: id,
  host: `${id}.example.org`,
  port: 22,
  username: "root", // not used beside an identity
  authType: "identity",
  identityId: "me",
  createdAt: 0,
  folderId,
  lastUsedAt: null,
})
const folder = (id: string, parentId: string | null): Folder => ({ id, name: id, createdAt: 0, parentId })
const byId = <Entry extends { id: string }>(...entries: Entry[]) =>
  new Map(entries.map((entry) => [entry.id, entry]))

const hosts = byId(host("web", "shop"), host("new", "shop"), host("mail", "shop"), host("nas", null))
const folders = byId(folder("shop", "all"), folder("all", "shop")) // a loop, as in a damaged database

const levels = { commands: "allowlist", files: "read", rules: ["df *"], filesAsRoot: false } as const
const label = (name: string) => ({ name, hostname: name, port: 22 })
const state = {
  folders: { shop: { ...levels, blocked: false, label: { name: "Shop" } } },
  hosts: { nas: { ...levels, commands: "ask", files: "none", moved: true, label: label("nas") } },
  blockedHosts: ["mail"],
  resolved: {
    web: { ...levels, folder: "shop", unacknowledged: false, label: label("web") },
    new: { ...levels, folder: "shop", unacknowledged: true, label: label("new") },
    nas: { ...levels, unacknowledged: false, moved: true, label: label("nas") },
  },
} as unknown as AgentsState

const marked = (parts: Part[]) => parts.flatMap(({ text, is }) => (is === "plain" ? [] : text))
const joined = (parts: Part[]) => parts.map(({ text }) => text).join("")

test("invisible characters are marked and counted, but no other text in brackets", () => {
  const text = "ls⟨U+200B⟩ ⟨U+3164 ×12⟩ a⟨5 invisible characters⟩\n⟨3 blank lines⟩\nrm <all>"
  const parts = partsOf(text, false)
  expect(countHidden(parts)).toBe(1 + 12 + 5)
  expect(marked(parts)).toEqual(["⟨U+200B⟩", "⟨U+3164 ×12⟩", "⟨5 invisible characters⟩", "⟨3 blank lines⟩"])
  const many = drawable(partsOf("a⟨U+200B⟩".repeat(10_000), false))
  expect(many.length).toBeLessThan(5000)
  expect(joined(many)).toBe("a⟨U+200B⟩".repeat(10_000))
})

test.each([
  ["cd ~/\u0441\u043e\u0440\u0443; rm -rf *", ["\u0441\u043e\u0440\u0443"], []], // a whole Cyrillic word
  ["curl g\u0456thub.com", ["\u0456"], ["\u0456"]],
  ["p\u0430yp\u0430l⟨U+200B⟩", ["\u0430", "\u0430", "⟨U+200B⟩"], ["\u0430", "\u0430", "⟨U+200B⟩"]],
  ["\u{1D690}ithub", ["\u{1D690}"], ["\u{1D690}"]], // a letter for formulas
  ["rm \u2013rf \uFF0F", ["\u2013", "\uFF0F"], []], // a dash and a slash
  ["sleep 5\u00B5s 5\u03BCs", [], []],
  ["rm -r /srv/bu\u0131ld \u0133 \u017Fetup", ["\u0131", "\u0133", "\u017F"], []],
  ["Grüße naïve Łódź log日志.txt サーバー 한국어", [], []],
  // Each of these is drawn like a text with other codes.
  ["cd ~/si\u0307te/cafe\u0301 \u0131\u0307", ["i\u0307", "e\u0301", "\u0131\u0307"], []],
  ["rm \uFF70rf \u1112\u1161\u11AB \u30AB\u3099", ["\uFF70", "\u1112\u1161\u11AB", "\u30AB\u3099"], []],
])("marks what may look like other characters in %j", (text, inCommand, inFile) => {
  for (const [anyLanguage, expected] of [[false, inCommand] as const, [true, inFile] as const]) {
    const parts = partsOf(text, anyLanguage)
    expect(marked(parts)).toEqual(expected)
    expect(joined(parts)).toBe(text)
    const foreign = expected.filter((part) => !part.startsWith("⟨")).join("")
    expect(countForeign(parts)).toBe([...foreign.replace(/\p{M}/gu, "")].length)
  }
})

test("keys are told apart from the same characters as text", () => {
  const parts = partsOf("^U^Urm x⏎", false, [2, 8])
  expect(parts.map(({ text, is }) => [text, is])).toEqual([
    ["^U", "plain"],
    ["^U", "key"],
    ["rm x", "plain"],
    ["⏎", "key"],
  ])
})

test.each([
  [true, "\0^[[A\0^[[A\0⏎", "\0^[OB", "\0^[[1;5A", "\0^P\0⏎", "\0^Rrm\0⏎", "r\0^[[C\0⏎", "\0^[k\0⏎"],
  [true, "!!\0⏎", "sudo !!", 'echo "it\'s !$"', "ls\0⏎^ls^rm\0⏎", "echo \"a 'b !! c'\0⏎"],
  [false, "ls -la\0⏎", "a ^P", "\0^U\0^Cls\0⏎", "\0^[:wq\0⏎", "\0^[[D", "a^b"],
  [false, "[ ! -f x ] && a != b", "echo 'Hi!!' \\!! \"Hi!\"\0⏎", "awk '!seen[$0]++' x\0⏎"],
])("whether input can bring up an earlier command: %s", (expected, ...inputs) => {
  for (const input of inputs as string[]) {
    const pieces = input.split("\0")
    const keys = pieces.slice(0, -1).map((_, index) => pieces.slice(0, index + 1).join("").length)
    expect(reachesHistory(partsOf(pieces.join(""), false, keys)), input).toBe(expected)
  }
  const enter = partsOf("⏎", false, [0])
  expect(reachesHistory(enter, "~/shop on main [!?] ❯ ls")).toBe(false)
  expect(reachesHistory(enter, "root@shop:~# sudo !!")).toBe(true)
})

test("a word of any length is marked at once", () => {
  const begun = process.cpuUsage()
  expect(countForeign(partsOf(`a${"\u0430a".repeat(30_000)}`, true))).toBe(30_000)
  expect(process.cpuUsage(begun).user).toBeLessThan(2e6) // CPU time, so that other programs don't matter
})

test("the list has each shared folder with the hosts that have joined it, then hosts of their own", () => {
  expect(sharedRows(state, hosts).map(({ id, isNew }) => [id, !!isNew])).toEqual([
    ["shop", false],
    ["new", true],
    ["mail", false],
    ["nas", true],
  ])
  expect(folderAround({ kind: "host", id: "web" }, state, hosts, folders)).toBe("shop")
  expect(folderAround({ kind: "host", id: "nas" }, state, hosts, folders)).toBeUndefined()
  expect(
    folderAround({ kind: "folder", id: "all" }, { ...state, folders: {} }, hosts, folders),
  ).toBeUndefined()
})

test("a terminal is named as its tab is, also in a split one or another window", () => {
  const tab = (id: string, createdAt: number, more = {}) => ({
    id,
    createdAt,
    title: "box",
    type: "ssh",
    sshSessionId: `session of ${id}`,
    panes: null,
    ...more,
  })
  const leaf = (tabId: string) => ({ kind: "leaf", tabId })
  const root = { kind: "split", first: leaf("split"), second: leaf("inside") }
  const tabs = [
    tab("first", 1),
    tab("second", 2),
    tab("split", 3, { panes: { root, name: "Web" } }),
    tab("inside", 4),
  ]
  const state = {
    tabs: Object.fromEntries(tabs.map((tab) => [tab.id, tab])),
    windows: { main: { id: null, tabIds: ["second", "first"] }, other: { id: "other", tabIds: ["split"] } },
  } as unknown as SessionState
  const shown = (id: string) => tabShowing(state, `session of ${id}`)
  expect(shown("first")).toMatchObject({ name: "box", tab: "first", window: null })
  expect(shown("second")).toMatchObject({ name: "box (2)" })
  expect(shown("inside")).toEqual({ name: "Web", pane: "inside", tab: "split", window: "other" })
  expect(shown("closed")).toBeNull()
})

test("shares, uses and reasons in words", () => {
  expect(sayLevels(levels as never)).toBe("runs 1 command without asking, reads files")
  expect(sayLevels({ ...levels, files: "none", filesAsRoot: true } as never)).toMatch(/, no files$/)
  const now = new Date(2026, 5, 14, 15).getTime()
  expect(sayUse(now - 125_000, now)).toBe("used 2 minutes ago")
  expect(sayUse(now - 12 * 3_600_000, now)).toBe("used at 03:00")
  expect(sayUse(now - 48 * 3_600_000, now)).toBe("used on Jun 12")
  const why = (hostId: string) => whyAsked({ kind: "command", hostId, hostName: hostId } as never, state)
  expect(why("web")).toBe("no rule in Shop allows it")
  expect(why("new")).toBe("new is new in Shop and not confirmed yet")
  expect(why("nas")).toBe("nas has changed since you shared it")
})

test("a command that failed isn't shown as approved", () => {
  const tone = (exitCode: number) => toneOf({ outcome: "approved", exitCode } as never)
  expect([tone(0), tone(1)]).toEqual(["approved", "allowed"])
  expect(explainOutcome({ outcome: "approved", exitCode: 1 } as never)).toBe("approved by you, exit 1")
})

test("the back end receives the address and the user of each host", () => {
  useKeys.setState({ identities: new Map([["me", { entryId: "me", username: "mira" } as EntrySummary]]) })
  const tree = treeOf(hosts.values(), folders.values())
  expect(tree.hosts.web).toEqual({
    folderId: "shop",
    label: { name: "web", hostname: "web.example.org", port: 22, way: "", username: "mira" },
  })
  expect(tree.hosts.nas).not.toHaveProperty("folderId")
  expect(tree.folders.shop).toEqual({ name: "shop", parentId: "all" })
})
