import { expect, test, vi } from "vitest"

import { bridge } from "../../../stand-in/backend"
import { type SessionTab, call } from "../../backend"
import { useWorkspace } from "../../workspace/workspace"
import { copy, cut, followClipboard, paste, takeCutBack, useClipboard } from "./clipboard"
import { listsOf } from "./lists"

const carry = (name: string) => ({
  pane: "files",
  side: "remote" as const,
  entries: [{ name, path: `/${name}`, isDir: false, isHidden: false }],
})
const taken = () => useClipboard.getState().carried?.entries[0]?.name

test("files that are cut in another window replace those that were copied here before", async () => {
  const stop = followClipboard()
  copy(carry("ours"))
  const payload = { from: "another window", carried: carry("theirs"), cut: ["/theirs"] }
  await call("event.emit", { event: "files-taken", payload })
  expect([taken(), takeCutBack(), taken()]).toEqual(["theirs", true, undefined])
  stop()
})

test("what was cut or copied on a server isn't taken from another one after a reconnect", async () => {
  const leadTo = (server: string) => {
    const tab = { id: "files", sftpSessionId: "s", metadata: { server, username: "deploy" } }
    useWorkspace.setState({ tabs: { files: tab as SessionTab } })
  }
  const invoke = vi.spyOn(bridge, "invoke")
  const changes = () =>
    invoke.mock.calls.map(([command]) => command).filter((command) => /rename|enqueue/.test(command))
  for (const [take, side] of [
    [cut, "remote"],
    [cut, "local"],
    [copy, "local"],
  ] as const) {
    leadTo("old.example.org:22")
    await listsOf("files").remote.go("/srv")
    take(carry("notes"))
    leadTo("new.example.org:22")
    await paste(carry("notes"), "files", side)
    expect(listsOf("files")[side].now.problem).toContain("another server")
  }
  expect(changes()).toEqual([])

  leadTo("old.example.org:22")
  cut(carry("notes"))
  await paste(carry("notes"), "files", "remote")
  expect(changes()).toEqual(["sftp_rename"])
})
