import { createServer } from "node:http"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { openTerminal } from "./vault"
import { freePort } from "./wait"

test("a port forward works again after the host was down, and once its new host key is trusted", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const there = await freePort()
  const port = await freePort()
  const service = createServer((_, answer) => answer.end("all is well")).listen(there, "127.0.0.1")
  const ask = async () =>
    (await fetch(`http://127.0.0.1:${port}`, { headers: { connection: "close" } })).text()
  try {
    await openTerminal(app, server)
    await app.strike([keys.control, keys.shift, "h"])
    await app.press("Forwards")
    await app.press("New port forward")
    await app.type("Name", "Web page")
    await app.type("Remote port", String(there))
    await app.type("Local port", String(port))
    await app.press("Start")
    await app.sees(/127.0.0.1\s+open/)
    expect(await ask()).toBe("all is well")

    await server.stop({ cut: true })
    await app.sees("reconnecting")
    await server.serve()
    expect(await ask()).toBe("all is well")

    await server.stop({ cut: true })
    await server.restart()
    await app.sees("1 down")
    await app.press("Reconnect")
    await app.sees("The host key of 127.0.0.1 has changed")
    await app.answer("Trust new key")
    await app.sees(/127.0.0.1\s+open/)
    expect(await ask()).toBe("all is well")
  } finally {
    service.close()
  }
})
