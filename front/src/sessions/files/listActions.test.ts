import type { ReactElement } from "react"
import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import type { FileEntry, SessionTab } from "../../backend"
import type { Action } from "../../ui/actions"
import { useQuestions } from "../../ui/questions"
import { listActions } from "./listActions"
import { listsOf } from "./lists"

/** Runs the action of a list with this label. */
const run = (tab: SessionTab, label: string) =>
  listActions(tab, "remote", true)
    .flatMap((group) => group.filter((action) => !!action))
    .find((action) => action.label === label)!
    .act()

test("an entry that can't be deleted doesn't keep the others", async () => {
  const names = Array.from({ length: 20 }, (_, index) => String(index))
  const { remote } = listsOf("pane")
  const entries = names.map((name) => ({ name, path: name, isDir: false, isHidden: false }))
  remote.use.setState({ path: "/srv", entries, choice: { at: null, from: null, all: new Set(names) } })
  const removed: string[] = []
  vi.spyOn(remote.files, "remove").mockImplementation(async (path) => {
    if (path === "3") throw "Failed to delete: IO error: Permission denied"
    removed.push(path)
  })
  run({ id: "pane", title: "web", metadata: {} } as SessionTab, "Delete")
  const asked = useQuestions.getState().questions[0]!.show() as ReactElement<{ children: ReactElement[] }>
  const { danger } = (asked.props.children[1] as ReactElement<{ danger: Action }>).props
  await danger.act()
  expect(removed).toEqual(names.filter((name) => name !== "3"))
  expect(remote.now.problem).toBe("Couldn’t delete: Permission denied")
})

test("the permissions of a link are those of its target", async () => {
  const file = { isDir: false, isHidden: false, permissions: "rwxrwxrwx" }
  const entries = ["file", "link", "broken"].map((name) => ({
    ...{ ...file, name, path: `/srv/${name}` },
    isLink: name !== "file",
  }))
  const { remote } = listsOf("pane")
  remote.use.setState({
    path: "/srv",
    entries,
    choice: { at: null, from: null, all: new Set(["file", "link", "broken"]) },
  })
  const target = { ...file, name: "target", path: "/srv/target", permissions: "rw-r-----" }
  vi.spyOn(remote.files, "stat").mockImplementation(async (path) => (path === "/srv/link" ? target : null))

  const tab = { id: "pane", title: "web", sftpSessionId: "files", metadata: {} } as SessionTab
  await run(tab, "Permissions")
  const { props } = useQuestions.getState().questions[0]!.show() as ReactElement<{ children: ReactElement[] }>
  const shown = (props.children[1] as ReactElement<{ entries: FileEntry[] }>).props.entries
  expect(Object.fromEntries(shown.map(({ name, permissions }) => [name, permissions]))).toEqual({
    file: "rwxrwxrwx",
    link: "rw-r-----",
    broken: "rwxrwxrwx",
  })
})
