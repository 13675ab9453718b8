import type { ReactElement } from "react"
import { beforeAll, beforeEach, expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import { type TabUpdates, call } from "../../backend"
import { closeQuestionsOf, useQuestions } from "../../ui/questions"
import { readEntry, writeEntries } from "../../vault/entries"
import { followNames } from "../../vault/hosts/distinctName"
import { moveInto, saveFolder } from "../../vault/hosts/folders"
import { saveHost } from "../../vault/hosts/saveHosts"
import { loadHosts, useHosts } from "../../vault/hosts/store"
import { loadKeys } from "../../vault/keys/store"
import { until } from "../../ui/stores"
import { changeTab, followWorkspace, openTab, tabNow, update, useWorkspace } from "../../workspace/workspace"
import { takePane } from "../../workspace/paneInUse"
import type { ConnectAs } from "../connecting/connectAs"
import { type Secret, giveSecret } from "../connecting/secrets"
import { useProgress } from "../connecting/connection"
import { followConnections } from "../connecting/paneConnections"
import { filesOf } from "../files/filesOf"
import { listsOf } from "../files/lists"
import { connectFiles, openFiles } from "../files/sessions"
import { keepForwards } from "../forwards/ofTerminals"
import { stopForward } from "../forwards/store"
import { useNotices } from "./notices"
import { terminalOn } from "./terminalOn"
import { connect, followTerminals, paste, screenOf } from "./terminals"

vi.mock("./screen", () => ({
  screens: new Map(),
  Screen: class {
    constructor(readonly tell: object) {}
    isHalf = false
    line = { last: {}, isHalf: () => this.isHalf }
    type = vi.fn((text: string) => (this.isHalf = !text.endsWith("\r")))
    size = { cols: 80, rows: 24 }
    isFullScreen = () => false
    listen() {
      this.line.last = {}
      this.isHalf = false
    }
    lines = (gone: () => void) => ({ gone })
    dispose() {}
  },
}))

declare const standIn: {
  emit: (event: string, payload: unknown) => void
  end: (sessionId: string, end: object) => void
}

const draft = { port: 22, username: "root", authType: "password" as const, password: "secret" }
const host = (name: string, jumpHostIds: string[] = []) =>
  saveHost(null, { name, host: name, folderId: null, jumpHostIds, tags: [], notes: "", ...draft })
const storedHost = async (id: string) => JSON.parse((await readEntry("host", "me", id)).encryptedPayload)

/** Opens a tab and shows it, as the window does. */
async function open(hostId: string, chosen?: ConnectAs) {
  const id = await openTab(terminalOn(hostId, chosen))
  await until(useWorkspace, ({ tabs }) => id in tabs)
  screenOf(id)
  return id
}
const typeInto = (id: string, text: string) =>
  (screenOf(id) as unknown as { tell: { typed: (text: string) => void } }).tell.typed(text)
const becomes = (id: string, status: string) =>
  vi.waitFor(() => expect(tabNow(id)?.status).toBe(status), { timeout: 5000 })
const asked = (id: string) =>
  vi.waitFor(() => {
    const question = useQuestions.getState().questions.find(({ place }) => place === id)
    expect(question).toBeDefined()
    return question!
  })
const answer = (id: string, accept: boolean) => {
  const connectionId = tabNow(id)!.sshSessionId!
  return call("ssh_confirm_fingerprint", { connectionId, questionId: connectionId, accept })
}

let leave = () => {}
beforeAll(async () => {
  followWorkspace()
  followNames()
  leave = followTerminals()
  await loadHosts("me")
  await loadKeys("me")
})
beforeEach(() => useQuestions.setState({ questions: [] }))

test("a new terminal connects to its host", async () => {
  const id = await open(await host("web"))
  await becomes(id, "connected")
})

test("a renamed host renames its tabs, but not that of a file which is called like it", async () => {
  const hostId = await host("mail")
  const file = await openTab({ ...terminalOn(hostId), tabType: "file-editor" })
  const id = await open(hostId)
  await saveHost(hostId, { ...draft, name: "shop", host: "web", folderId: null, jumpHostIds: [], tags: [] })
  await vi.waitFor(() => expect(tabNow(id)?.title).toBe("shop"))
  expect(tabNow(file)?.title).toBe("mail")
})

test("tabs of hosts with the same name also show their folders, or else their addresses", async () => {
  const first = await open(await host("db"))
  expect(tabNow(first)?.title).toBe("db")
  const staging = await saveFolder(null, "staging", null)
  const other = { ...draft, name: "db", host: "10.0.0.2", jumpHostIds: [], tags: [] }
  const hostId = await saveHost(null, { ...other, folderId: staging })
  const second = await open(hostId)
  const become = (...titles: string[]) =>
    vi.waitFor(() => expect([first, second].map((id) => tabNow(id)?.title)).toEqual(titles))
  await become("db (root@db)", "db (staging)")
  await moveInto(null, [{ kind: "host", host: useHosts.getState().hosts.get(hostId)!, depth: 0 }])
  await become("db (root@db)", "db (root@10.0.0.2)")
  await saveHost(hostId, { ...other, name: "cache" })
  await become("db", "cache")
})

test("text typed while connecting reaches the host completely, or not at all if a question took some of it", async () => {
  const web = await open(await host("web"))
  await becomes(web, "connecting")
  ;[..."rm -r old\r"].forEach((key) => typeInto(web, key))
  await becomes(web, "connected")
  expect(screenOf(web).type).toHaveBeenCalledWith("rm -r old\r")

  const asks = await open(await host("new"))
  await becomes(asks, "connecting")
  typeInto(asks, "rm -r ")
  await asked(asks)
  await answer(asks, true)
  await becomes(asks, "connected")
  expect(screenOf(asks).type).not.toHaveBeenCalled()
})

test("a host is asked for its system only after a line was typed there, and not again if it has no answer", async () => {
  const { invoke } = window.__VOSTEL__
  const asked = vi.fn(async () => null)
  const spy = vi
    .spyOn(window.__VOSTEL__, "invoke")
    .mockImplementation((command, args) => (command === "ssh_detect_os" ? asked() : invoke(command, args)))
  const hostId = await host("backup")
  const id = await open(hostId)
  await becomes(id, "connected")
  typeInto(id, "\r")
  typeInto(id, "l")
  expect(asked).not.toHaveBeenCalled()
  typeInto(id, "\r")
  expect(asked).toHaveBeenCalledOnce()
  await vi.waitFor(async () => expect((await storedHost(hostId)).os).toEqual({ id: "unknown" }))

  const backup = { ...draft, name: "backup", folderId: null, jumpHostIds: [], tags: [] }
  await saveHost(hostId, { ...backup, host: "new address" })
  typeInto(id, "l\r") // on the old server
  expect(asked).toHaveBeenCalledOnce()
  spy.mockRestore()
})

test("a failed session log is reported, also if its pane was hidden", async () => {
  const told = (id: string, why: string) =>
    vi.waitFor(() => expect(tabNow(id)?.metadata.logFailure).toContain(why))
  await told(await open(await host("unlogged")), "isn’t logged. The folder for session logs is not there")

  const web = await open(await host("web"))
  await becomes(web, "connected")
  const log = { sessionId: tabNow(web)!.sshSessionId!, state: "failed", path: "/logs/web.log" }
  standIn.emit("ssh-session-log", { ...log, error: "The disk is full." })
  await told(web, "The disk is full.")
})

test("a failed connection shows the back end's error until that leaves the scrollback", async () => {
  const id = await open(await host("refuses"))
  await becomes(id, "error")
  await vi.waitFor(() =>
    expect(useNotices.getState()[id]).toMatchObject([
      { state: "failed", why: "Failed to connect: Connection refused" },
    ]),
  )
  const [{ place }] = useNotices.getState()[id] as unknown as [{ place: { gone: () => void } }]
  place.gone()
  expect(useNotices.getState()[id]).toEqual([])
})

test.each([
  ["new", true, "connected"],
  ["changed", false, "error"],
] as const)("a %s host key, trusted: %s", async (name, accept, status) => {
  const id = await open(await host(name))
  await asked(id)
  await answer(id, accept)
  await becomes(id, status)
  await vi.waitFor(() => expect(useQuestions.getState().questions).toEqual([]))
})

test("a trusted host key is saved with its host, but not a password that was only typed to connect", async () => {
  const hostId = await host("new")
  await call("host_update_and_encrypt", {
    hostId,
    updatesJson: JSON.stringify({ password: "for today" }),
    personalWorkspaceId: "me",
  })
  const id = await open(hostId)
  await asked(id)
  await answer(id, true)
  await vi.waitFor(async () =>
    expect(await storedHost(hostId)).toMatchObject({
      serverFingerprint: expect.stringContaining("SHA256"),
      password: "secret",
    }),
  )
})

test("the host keys of all jump hosts are saved, also of one that leads to another", async () => {
  const first = await host("first")
  const second = await host("second", [first])
  const id = await open(await host("slow", [second]))
  await vi.waitFor(() => expect(useProgress.getState()).toHaveProperty(tabNow(id)?.sshSessionId ?? "none"))
  standIn.emit(`ssh-fingerprint-saved-${first}`, { hostId: first, fingerprint: "SHA256:first" })
  await vi.waitFor(async () =>
    expect(await storedHost(first)).toMatchObject({ serverFingerprint: "SHA256:first" }),
  )

  // An entry that already has the key isn't written again.
  standIn.emit(`ssh-fingerprint-saved-${first}`, { hostId: first, fingerprint: "SHA256:x", wasStored: true })
  standIn.emit(`ssh-fingerprint-saved-${second}`, { hostId: second, fingerprint: "SHA256:second" })
  await vi.waitFor(async () =>
    expect(await storedHost(second)).toMatchObject({ serverFingerprint: "SHA256:second" }),
  )
  expect(await storedHost(first)).toMatchObject({ serverFingerprint: "SHA256:first" })
})

test("a rejected password is asked for again, also by the page that shows the tab next", async () => {
  const hostId = await saveHost(null, {
    ...{ name: "password", host: "password", folderId: null, jumpHostIds: [], tags: [] },
    ...{ ...draft, password: "wrong" },
  })
  const id = await open(hostId)
  await asked(id)
  expect(useNotices.getState()[id]).toBeUndefined()
  expect(useHosts.getState().hosts.get(hostId)?.passwordLength).toBe(5)

  await until(useWorkspace, ({ tabs }) => !!tabs[id]?.metadata.wanted)
  leave()
  closeQuestionsOf(id) // the next page begins without any
  leave = followTerminals()
  await asked(id)
})

test("a typed password is saved once the host has accepted it", async () => {
  const hostId = await saveHost(null, {
    ...{ name: "password", host: "password", folderId: null, jumpHostIds: [], tags: [] },
    ...{ ...draft, password: "old" },
  })
  const stored = async () => JSON.parse((await readEntry("host", "me", hostId)).encryptedPayload).password
  const id = await open(hostId)
  const signIn = async (password: string) => {
    const { show } = await asked(id)
    const { secret, connect } = (show() as ReactElement<{ secret: Secret; connect: () => void }>).props
    await giveSecret(secret, password, true)
    connect()
  }
  await signIn("mistyped")
  await signIn("secret")
  expect(await stored()).toBe("old")
  await becomes(id, "connected")
  await vi.waitFor(async () => expect(await stored()).toBe("secret"))
})

test("files that ask for a one-time code connect once their host’s terminal has", async () => {
  const [web, other] = [await host("web"), await host("mail")]
  const connect = vi.fn()
  const stop = followConnections({
    sessionOf: ({ type, sftpSessionId }) => (type === "sftp" ? sftpSessionId : null),
    ...{ connect, failed: () => {} },
  })
  const asking = async (hostId: string) => {
    const id = await openTab(filesOf(hostId))
    const wanted = JSON.stringify({ connectionId: "", hostId, secret: "code" })
    await changeTab(id, { status: "error", sftpSessionId: id, metadata: { wanted } })
    await until(useWorkspace, ({ tabs }) => !!tabs[id]?.metadata.wanted)
    return id
  }
  const files = await asking(web)
  await asking(other)
  await becomes(await open(web), "connected")
  await vi.waitFor(() => expect(connect.mock.calls).toEqual([[files]]))
  stop()
})

test.each([
  ["is saved with the host", { whose: "mira@password", host: "secret", identity: "of others" }],
  ["is only remembered", { chosen: true, whose: "mira@password", identity: "of others" }],
  ["becomes the identity’s if it has none", { whose: "the identity Me on password", identity: "secret" }],
  [
    "becomes the chosen identity’s if it has none",
    { chosen: true, whose: "the identity Me on password", identity: "secret" },
  ],
] as const)("a password that is typed for an identity %s", async (_, expected) => {
  const { whose, identity, host, chosen } = { host: undefined, chosen: false, ...expected }
  const isSet = identity === "of others"
  const payload = { type: "identity", label: "Me", username: "mira", createdAt: 0 }
  const mira = crypto.randomUUID()
  const members = { ...payload, ...(isSet && { password: identity }) }
  await writeEntries("me", [{ kind: "identity", id: mira, personalWorkspaceId: "me", members }])
  await loadKeys("me")
  const hostId = await saveHost(null, {
    ...{ name: "password", host: "password", folderId: null, jumpHostIds: [], tags: [] },
    ...{ port: 22, username: "root" },
    ...(chosen ? { authType: "password", password: "root’s" } : { authType: "identity", identityId: mira }),
  })
  const id = await open(hostId, { identities: chosen ? { [hostId]: mira } : {} })
  for (const password of ["mistyped", "secret"]) {
    const { show } = await asked(id)
    const { secret, connect } = (show() as ReactElement<{ secret: Secret; connect: () => void }>).props
    expect(secret).toMatchObject({ whose, canSave: !chosen || !isSet })
    await giveSecret(secret, password, true)
    connect()
  }
  await becomes(id, "connected")
  const stored = async (kind: "host" | "identity", id: string) =>
    JSON.parse((await readEntry(kind, "me", id)).encryptedPayload).password ?? undefined
  await vi.waitFor(async () => {
    expect(await stored("identity", mira)).toBe(identity)
    expect(await stored("host", hostId)).toBe(chosen ? "root’s" : host)
  })
})

test("a host without credentials asks for an identity, which also reconnects it and opens its files", async () => {
  const members = { type: "identity", label: "Me", username: "mira", createdAt: 0 }
  await writeEntries("me", [{ kind: "identity", id: "mira", personalWorkspaceId: "me", members }])
  await loadKeys("me")
  const hostId = await saveHost(null, {
    ...{ name: "web", host: "web", folderId: null, jumpHostIds: [], tags: [] },
    ...{ port: 22, username: "root", authType: "none" },
  })
  const invoke = vi.spyOn(window.__VOSTEL__, "invoke")
  const inputOf = (command: string) =>
    invoke.mock.calls.findLast(([called]) => called === command)?.[1] as { input: object } | undefined
  const id = await open(hostId)
  const { show } = await asked(id)
  const question = show() as ReactElement<{ connect: (chosen: ConnectAs) => void }>
  question.props.connect({ identities: { [hostId]: "mira" }, sessionLog: "on" })
  await becomes(id, "connected")

  standIn.end(tabNow(id)!.sshSessionId!, { exitStatus: null, lost: { kind: "timedOut" } })
  await becomes(id, "error")
  connect(id)
  await becomes(id, "connected")
  const chosen = { overrideIdentityId: "mira", sessionLog: "on" }
  expect(inputOf("ssh_connect_with_vault_entry")?.input).toMatchObject(chosen)

  const files = await openFiles(hostId, tabNow(id))
  await until(useWorkspace, ({ tabs }) => files in tabs)
  await connectFiles(files)
  expect(inputOf("sftp_open_session")?.input).toMatchObject({ overrideIdentityId: "mira" })
  invoke.mockRestore()
})

test("Enter reconnects a terminal, but not at the end of text that was meant for its old session", async () => {
  const id = await open(await host("web"))
  await becomes(id, "connected")
  const sessionId = tabNow(id)!.sshSessionId!
  standIn.end(sessionId, { exitStatus: null, lost: { kind: "timedOut" } })
  await becomes(id, "error")
  const type = async (text: string, pause: number) => {
    await new Promise((resolve) => setTimeout(resolve, pause))
    typeInto(id, text)
  }
  await type("\r", 0)
  await type("x", 400)
  await type("\r", 600)
  await new Promise((resolve) => setTimeout(resolve, 600))
  expect(tabNow(id)).toMatchObject({ status: "error", sshSessionId: sessionId })
  typeInto(id, "\r")
  await becomes(id, "connected")
})

test("if reconnecting can’t begin, Enter tries it again, and the file list doesn’t hold keys back", async () => {
  const hostId = await host("web")
  const id = await open(hostId)
  await becomes(id, "connected")
  const files = await openFiles(hostId)
  await until(useWorkspace, ({ tabs }) => files in tabs)
  standIn.end(tabNow(id)!.sshSessionId!, { exitStatus: null, lost: { kind: "timedOut" } })
  await becomes(id, "error")

  const { invoke } = window.__VOSTEL__
  const spy = vi
    .spyOn(window.__VOSTEL__, "invoke")
    .mockImplementation((command, args) =>
      (args as { updates?: TabUpdates } | undefined)?.updates?.status === "connecting"
        ? Promise.reject("failed")
        : invoke(command, args),
    )
  await expect(connect(id)).rejects.toBe("failed")
  await expect(connectFiles(files)).rejects.toBe("failed")
  spy.mockRestore()
  expect(listsOf(files).remote.isOpening).toBe(false)
  await new Promise((resolve) => setTimeout(resolve, 600))
  typeInto(id, "\r")
  await becomes(id, "connected")
})

test("pressing Reconnect twice opens one session", async () => {
  const hostId = await host("web")
  const id = await open(hostId)
  await becomes(id, "connected")
  const files = await openFiles(hostId)
  await until(useWorkspace, ({ tabs }) => files in tabs)
  const invoke = vi.spyOn(window.__VOSTEL__, "invoke")
  await Promise.all([connect(id), connect(id), connectFiles(files), connectFiles(files)])
  const opened = invoke.mock.calls
    .map(([command]) => command)
    .filter((name) => /^(ssh_connect|sftp_open)/.test(name))
  expect(opened.sort()).toEqual(["sftp_open_session", "ssh_connect_with_vault_entry"])
  invoke.mockRestore()
})

test("a session that ends as soon as it begins isn’t also shown as a failed connection", async () => {
  const id = await open(await host("new"))
  await asked(id)
  standIn.end(tabNow(id)!.sshSessionId!, { exitStatus: null, lost: { kind: "ended" } })
  await becomes(id, "error")
  await new Promise((resolve) => setTimeout(resolve, 600))
  expect(useNotices.getState()[id]).toBeUndefined()
  typeInto(id, "\r")
  await becomes(id, "connecting")
})

/** Opens two terminals in one tab. The user is in the first. */
async function openTwo(hostId: string) {
  const first = await open(hostId)
  const split = { tabId: first, orientation: "row", config: terminalOn(hostId) } as const
  const { id: second } = await call("session_split_pane", split)
  await until(useWorkspace, ({ tabs }) => !!tabs[first]?.panes)
  screenOf(second)
  await becomes(first, "connected")
  await becomes(second, "connected")
  takePane(first)
  return [first, second] as const
}
async function typeInAll(tabId: string, enabled: boolean) {
  await call("session_set_pane_broadcast", { tabId, enabled })
  await until(useWorkspace, ({ tabs }) => tabs[tabId]?.panes?.broadcast === enabled)
}

test("text goes to all terminals of a tab only while the tab types into all panes", async () => {
  const [first, second] = await openTwo(await host("web"))
  typeInto(first, "a\r")
  await typeInAll(first, true)
  typeInto(first, "b")
  expect(vi.mocked(screenOf(second).type).mock.calls).toEqual([["b"]])
})

test("keys of a terminal that has ended or is connecting reach no other one", async () => {
  const [first, second] = await openTwo(await host("web"))
  await typeInAll(first, true)
  standIn.end(tabNow(first)!.sshSessionId!, { exitStatus: null, lost: { kind: "timedOut" } })
  await becomes(first, "error")
  typeInto(first, "x")
  connect(first)
  await becomes(first, "connecting")
  typeInto(first, "secret\r")
  await becomes(first, "connected")
  expect(screenOf(first).type).toHaveBeenCalledWith("secret\r")
  expect(screenOf(second).type).not.toHaveBeenCalled()
})

test("a command that is half typed in other terminals isn’t continued from one that has reconnected", async () => {
  const [first, second] = await openTwo(await host("web"))
  await typeInAll(first, true)
  typeInto(first, "rm -r /srv/old")
  standIn.end(tabNow(first)!.sshSessionId!, { exitStatus: null, lost: { kind: "timedOut" } })
  await becomes(first, "error")
  connect(first)
  await becomes(first, "connected")
  typeInto(first, " ls\r")
  expect(vi.mocked(screenOf(second).type).mock.calls).toEqual([["rm -r /srv/old"]])
})

test("half a line that was typed in one terminal isn’t completed in all, nor from another one", async () => {
  const [first, second] = await openTwo(await host("web"))
  const received = (id: string) => vi.mocked(screenOf(id).type).mock.calls.flat()
  typeInto(second, "rm -r old/")
  await typeInAll(first, true)
  typeInto(first, "ls\r")
  takePane(second)
  typeInto(second, "tmp\r")
  typeInto(second, "date")
  takePane(first)
  typeInto(first, "\r")
  expect(received(first)).toEqual(["ls\r", "date", "\r"])
  expect(received(second)).toEqual(["rm -r old/", "tmp\r", "date", "\r"])
})

test("text that is typed or pasted right after “Reconnect” reaches the host completely", async () => {
  const id = await open(await host("web"))
  await becomes(id, "connected")
  standIn.end(tabNow(id)!.sshSessionId!, { exitStatus: null, lost: { kind: "timedOut" } })
  await becomes(id, "error")
  connect(id)
  ;[..."ls "].forEach((key) => typeInto(id, key))
  paste(id, "/srv\n")
  await becomes(id, "connected")
  expect(screenOf(id).type).toHaveBeenCalledWith("ls /srv\r")
})

test.each(["the user has been in it", "typing in all panes is turned on again"])(
  "Enter in another pane doesn’t reconnect a terminal, which then receives no text from there until %s",
  async (event) => {
    const [first, second] = await openTwo(await host("web"))
    await typeInAll(first, true)
    const sessionId = tabNow(second)!.sshSessionId!
    standIn.end(sessionId, { exitStatus: null, lost: { kind: "timedOut" } })
    await becomes(second, "error")
    await new Promise((resolve) => setTimeout(resolve, 600))
    typeInto(first, "\r")
    await new Promise((resolve) => setTimeout(resolve, 100))
    expect(tabNow(second)).toMatchObject({ status: "error", sshSessionId: sessionId })

    connect(second)
    await becomes(second, "connected")
    typeInto(first, "touch x\r")
    expect(screenOf(second).type).not.toHaveBeenCalled()

    if (event === "the user has been in it") {
      takePane(second)
      await vi.waitFor(() => expect(tabNow(first)?.panes?.inUse).toBe(second))
      takePane(first)
    } else {
      await typeInAll(first, false)
      await typeInAll(first, true)
    }
    typeInto(first, "ls\r")
    expect(screenOf(second).type).toHaveBeenCalledWith("ls\r")
  },
)

test("a tab that is closed while it connects leaves no notice", async () => {
  const id = await open(await host("refuses"))
  await call("session_close_tab", { tabId: id })
  await new Promise((resolve) => setTimeout(resolve, 200))
  expect(useNotices.getState()[id] ?? []).toEqual([])
})

test("a shell learns only of the size at which the user stops resizing", async () => {
  const id = await open(await host("web"))
  await becomes(id, "connected")
  const invoke = vi.spyOn(window.__VOSTEL__, "invoke")
  const screen = screenOf(id) as unknown as { size: object; tell: { resized: () => void } }
  for (const cols of [70, 60, 90]) {
    screen.size = { cols, rows: 24 }
    screen.tell.resized()
  }
  const told = () => invoke.mock.calls.filter(([command]) => command === "ssh_resize_terminal")
  await vi.waitFor(() => expect(told()).toHaveLength(1))
  expect(told()[0]![1]).toMatchObject({ cols: 90 })
  invoke.mockRestore()
})

test("a terminal offers its host's files if there was no shell to type into", async () => {
  const id = await open(await host("web"))
  await becomes(id, "connected")
  const offers = (end: object) => {
    ;(screenOf(id) as unknown as { tell: { ended: (end: object) => void } }).tell.ended(end)
    return !!useNotices.getState()[id]!.at(-1)!.hasNoShell
  }
  const refused = { exitStatus: null, lost: { kind: "refusedByHost", request: "terminal" } }
  expect([refused, { exitStatus: 1, lost: null }, { exitStatus: 0, lost: null }].map(offers)).toEqual([
    true,
    true,
    false,
  ])
  typeInto(id, "exit 1")
  expect(offers({ exitStatus: 1, lost: null })).toBe(false)
})

test("the port forwards of a terminal start again when it reconnects, except for those that the user stopped", async () => {
  const { invoke } = window.__VOSTEL__
  const started = vi.fn(async (_: unknown) => ({ failed: [] }))
  const spy = vi.spyOn(window.__VOSTEL__, "invoke").mockImplementation(async (command, args) => {
    if (command === "tunnel_start") return started(args)
    return command === "tunnel_stop" ? null : invoke(command, args)
  })
  const hostId = await host("web")
  const id = await open(hostId)
  await becomes(id, "connected")
  const forward = (id: string) => ({ id, localPort: 5432, targetHost: "localhost", targetPort: 5432 })
  await keepForwards(id, [forward("wanted"), forward("stopped")])
  await update()
  await stopForward(hostId, "stopped")
  await connect(id)
  await vi.waitFor(() => expect(started).toHaveBeenCalledOnce())
  const sessionId = tabNow(id)!.sshSessionId
  expect(started).toHaveBeenCalledWith({
    input: expect.objectContaining({ hostEntryId: hostId, forwards: [forward("wanted")], sessionId }),
  })
  spy.mockRestore()
})
