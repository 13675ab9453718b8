import { expect, test, vi } from "vitest"

import "../../../stand-in/backend"
import type { ArchiveCapabilities } from "../../backend"
import { archiving } from "./archiving"
import { listsOf } from "./lists"

test.each([
  [["site"], ["Compress to site.tar.gz", "Compress to site.zip"]],
  [["site.tar.gz"], ["Show contents", "Extract here"]],
  [["old.tar.xz"], []], // an archive that this computer can't read
  [
    ["site.tar.gz", "site.zip"],
    ["Compress to srv.tar.gz", "Compress to srv.zip"],
  ],
])("%j can be compressed unless it is an archive", (names, offered) => {
  const { local } = listsOf("pane")
  const archives = { canCreateTarGz: true, canCreateZip: true, canExtractTarGz: true } as ArchiveCapabilities
  const entries = names.map((name) => ({ name, path: `/srv/${name}`, isDir: false, isHidden: false }))
  const choice = { at: names[0]!, from: names[0]!, all: new Set(names) }
  local.use.setState({ archives, entries, choice, path: "/srv", realPath: "/srv" })
  expect(archiving("pane", "local").flatMap((action) => (action ? action.label : []))).toEqual(offered)
})

test("an archive isn't extracted twice at the same time", async () => {
  const { local } = listsOf("twice")
  const entries = [{ name: "site.zip", path: "/srv/site.zip", isDir: false, isHidden: false }]
  const choice = { at: "site.zip", from: "site.zip", all: new Set(["site.zip"]) }
  const archives = { canExtractZip: true } as ArchiveCapabilities
  local.use.setState({ archives, entries, choice, path: "/srv", realPath: "/srv" })
  const unpack = vi.spyOn(local.files, "unpack").mockReturnValue(new Promise(() => {}))
  for (let press = 0; press < 2; ++press)
    for (const action of archiving("twice", "local").flat())
      if (action && action.label === "Extract here") void action.act()
  expect(unpack).toHaveBeenCalledOnce()
})
