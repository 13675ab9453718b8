import { expect, test } from "vitest"

import "../../../stand-in/backend"
import { call } from "../../backend"
import { copy, followClipboard, takeCutBack, useClipboard } from "./clipboard"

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
