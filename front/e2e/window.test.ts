import { expect, test } from "vitest"

import { App } from "./app"

test("the page reaches the back end, and only its commands", async () => {
  await using app = await App.start()
  expect(await app.run("return __VOSTEL__.invoke('system_os_label')")).toContain("Debian")
  expect(await app.run("return Object.isFrozen(__VOSTEL_ENVIRONMENT__)")).toBe(true)
  const refused = app.run("return __VOSTEL__.invoke('format_disk')")
  await expect(refused).rejects.toThrow("Command format_disk not allowed by ACL")
})
