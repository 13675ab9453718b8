import { expect, test } from "vitest"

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
