import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { call } from "../../backend"
import { followWorkspace, openTab, tabNow } from "../../workspace/workspace"
import { localEditorOf } from "./editorOf"
import { followTitles } from "./titles"

test("tabs of files with the same name also say on which host, or else in which folder they are", async () => {
  followWorkspace()
  followTitles()
  const fileOn = (hostname: string, path: string) => {
    const editor = localEditorOf(path)
    return openTab({ ...editor, hostId: hostname, metadata: { hostname, remotePath: path } })
  }
  const ids = [await openTab(localEditorOf("/srv/app.conf")), await fileOn("web", "/etc/motd")]
  const become = (...titles: string[]) =>
    expect.poll(() => ids.map((id) => tabNow(id)?.title)).toEqual(titles)
  await become("app.conf", "motd")
  ids.push(await fileOn("web", "/etc/app.conf"), await fileOn("db", "/etc/app.conf"))
  await become("app.conf on this computer", "motd", "app.conf on web", "app.conf on db")
  ids.push(await fileOn("web", "/home/mira/srv/app.conf"))
  await become(
    ...["app.conf on this computer", "motd"],
    ...["etc/app.conf on web", "app.conf on db", "srv/app.conf on web"],
  )
  for (const tabId of ids.splice(2)) await call("session_close_tab", { tabId })
  await become("app.conf", "motd")
})
