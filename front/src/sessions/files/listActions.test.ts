import type { ReactElement } from "react"
import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import type { FileEntry, SessionTab } from "../../backend"
import { useQuestions } from "../../ui/questions"
import { listActions } from "./listActions"
import { listsOf } from "./lists"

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
  const actions = listActions(tab, "remote", true).flatMap((group) => group.filter((action) => !!action))
  await actions.find(({ label }) => label === "Permissions")!.act()
  const { props } = useQuestions.getState().questions[0]!.show() as ReactElement<{ children: ReactElement[] }>
  const shown = (props.children[1] as ReactElement<{ entries: FileEntry[] }>).props.entries
  expect(Object.fromEntries(shown.map(({ name, permissions }) => [name, permissions]))).toEqual({
    file: "rwxrwxrwx",
    link: "rw-r-----",
    broken: "rwxrwxrwx",
  })
})
