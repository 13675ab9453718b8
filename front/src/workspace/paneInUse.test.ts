import { expect, test, vi } from "vitest"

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

test("a new page also goes back to the pane that was used before it came", async () => {
  const config = { title: "web", tabType: "ssh", status: "connected", metadata: {} } as const
  const first = await openTab(config)
  const split = async () =>
    (await call("session_split_pane", { tabId: first, orientation: "row", config })).id
  const [second, third] = [await split(), await split()]
  await update()
  takePane(third)
  await update()

  vi.resetModules()
  const page = { ...(await import("./paneInUse")), ...(await import("./workspace")) }
  await page.update()
  page.takePane(second)
  await page.update()
  await call("session_close_pane", { tabId: second })
  await page.update()
  expect(page.paneInUse(page.tabNow(page.tabOf(first))!)).toBe(third)
})
