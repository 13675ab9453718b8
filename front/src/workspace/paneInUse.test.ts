import { expect, test } from "vitest"

import "../../stand-in/backend"
import { call } from "../backend"
import { paneInUse, takePane } from "./paneInUse"
import { openTab, tabNow, tabOf, update } from "./workspace"

test("a pane that closes leaves the keyboard to the one that was used before", async () => {
  const config = { title: "web", tabType: "ssh", status: "connected", metadata: {} } as const
  const first = await openTab(config)
  const split = async (tabId: string) => {
    const { id } = await call("session_split_pane", { tabId, orientation: "row", config })
    await update()
    takePane(id)
    return id
  }
  const second = await split(first)
  const third = await split(second)
  for (const [closed, next] of [
    [third, second],
    [first, second],
  ] as const) {
    await call("session_close_pane", { tabId: closed })
    await update()
    expect(paneInUse(tabNow(tabOf(second))!)).toBe(next)
  }
})
