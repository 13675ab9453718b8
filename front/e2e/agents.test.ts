import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js"
import { expect, test } from "vitest"

import { App, keys } from "./app"
import { Sshd } from "./sshd"
import { createVault, openTerminal, unlock } from "./vault"
import { freePort } from "./wait"

/** An agent that connects with the configuration from the page. */
class Agent {
  private readonly client = new Client({ name: "test", version: "1" })

  async connect(configuration: string) {
    const { url, headers } = JSON.parse(configuration).mcpServers.vostel
    await this.client.connect(new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } }))
  }

  /** Calls a tool and returns its final result, however long the user takes to answer a request. */
  async use(name: string, args: Record<string, unknown>): Promise<string> {
    const { content } = await this.client.callTool({ name, arguments: args })
    const { text } = (content as { text: string }[])[0]!
    const [, request_id] = /^status: .*\nrequest_id: (.*)\n/.exec(text) ?? []
    return request_id ? this.use("await_request", { request_id }) : text
  }
  run(command: string) {
    return this.use("run_command", { server: "127.0.0.1", command })
  }
  /** Asks to run a command, and cancels that soon. */
  async bother(command: string) {
    const call = { name: "run_command", arguments: { server: "127.0.0.1", command } }
    await this.client.callTool(call, undefined, { signal: AbortSignal.timeout(300) }).catch(() => {})
  }
}

/** Turns agents on, on the agents page, and connects one with a new access key. */
async function letIn(app: App): Promise<Agent> {
  await app.run("await __VOSTEL__.invoke('agents_set_port', { port: args[0] })", await freePort())
  await app.press("Let AI agents use shared hosts")
  await app.sees(/AI agents\s+on/)

  await app.press("New access key")
  await app.type("Name", "Laptop")
  await app.press("Create key")
  await app.sees("Copy the key now")
  await app.press("New access key")
  await app.sees("The access key for Laptop won’t be shown again.")
  await app.answer("Cancel")
  await app.sees("Copy the key now")
  const agent = new Agent()
  await agent.connect(await app.run("return document.querySelector('.configuration').textContent"))
  await app.press("Done")
  return agent
}

/** Creates a host for the server, and connects an agent that must ask before each command there. */
async function letInto(app: App, server: Sshd): Promise<Agent> {
  await openTerminal(app, server)
  await app.strike([keys.control, keys.shift, "h"])
  await app.press("AI agents off")
  const agent = await letIn(app)
  await app.press("Share")
  await app.type("Host or folder", "127")
  await app.strike(keys.enter)
  await app.press("Save")
  await app.sees("no files")
  return agent
}

test("the password prompt for an agent's terminal names the agent, and can be found from other windows", async () => {
  await using server = await Sshd.start()
  await using app = await App.start({ hasManager: true })
  await createVault(app)
  await app.type("Address", `${server.user}@127.0.0.1:${server.port}`)
  await app.press("Save")
  await app.sees(`${server.user}@127.0.0.1`)
  await app.press("Menu")
  await app.press("AI agent")
  await app.press("Allow any command")
  await app.press("Save")
  await app.sees("runs any command without asking")

  const agent = await letIn(app)
  await app.strike([keys.control, keys.shift, "t"])
  await app.sees("New tab")
  await app.strike([keys.control, keys.shift, "n"])
  await app.turnToOther()
  await app.sees("127.0.0.1")
  const opening = agent.use("open_terminal", { server: "127.0.0.1" })
  await app.sees("An AI agent needs your approval")
  await app.answer("Show request")
  await app.turnTo(null)
  await app.sees("The AI agent Laptop wants to open this terminal.")
  await app.answer("Cancel")
  expect(await opening).toMatch(/password/i)
})

test("an agent runs only what the user allows, and nothing while the vault is locked", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  await openTerminal(app, server)

  await app.strike([keys.control, keys.shift, "h"])
  await app.press("AI agents off")
  const agent = await letIn(app)
  expect(await agent.run("df")).toContain("No shared server")

  await app.press("Share")
  await app.type("Host or folder", "127")
  await app.strike(keys.enter)
  await app.press("Allow these, ask before others")
  await app.type("Allowed commands", "uptime; reboot")
  await app.sees("A rule cannot contain shell syntax")
  await app.type("Allowed commands", "uptime")
  await app.press("Save")
  await app.sees("runs 1 command without asking, no files")

  const asked = "Laptop wants to run a command on 127.0.0.1"
  const once = agent.run("df /")
  await app.sees(asked)
  const described = await app.run<string>(`
    const ids = document.querySelector("[role=alertdialog]").getAttribute("aria-describedby").split(" ")
    return ids.map((id) => document.getElementById(id).textContent).join(" ")`)
  expect(described).toContain("df /")
  await app.answer("Allow once")
  expect(await once).toMatch(/^exit_code: 0[^]*Filesystem/)

  const long = agent.run(`echo ${"word\n".repeat(80)}`)
  await app.sees(asked)
  await app.answer("Allow once")
  await app.sees("Scroll to the end of the text first.")
  await app.run("document.querySelector('.exactly').scrollTop = 1e6")
  await app.answer("Allow once")
  expect(await long).toMatch(/^exit_code: 127/)

  await app.run(`
    const [[hostId, share]] = Object.entries((await __VOSTEL__.invoke("agents_get_state")).hosts)
    await __VOSTEL__.invoke("agents_set_host_share", { hostId, share: { ...share, files: "readWrite" } })`)
  const writing = agent.use("write_file", { server: "127.0.0.1", path: "x", content: "word\n".repeat(80) })
  await app.sees("Laptop wants to write a file")
  await app.answer("Allow once")
  await app.sees("Scroll to the end of the text first.")
  await app.run("document.querySelectorAll('.exactly')[1].scrollTop = 1e6")
  await app.answer("Allow once")
  expect(await writing).toMatch(/^Wrote 400 bytes/)

  const denied = agent.run("id\u200b")
  await app.sees("Contains 1 invisible character")
  await app.strike([keys.control, keys.shift, "a"], keys.enter) // ignored: too soon after the request appeared
  await new Promise((resolve) => setTimeout(resolve, 600))
  await app.strike([keys.control, keys.shift, "a"], keys.enter)
  expect(await denied).toBe("The user denied this in vostel.")

  const always = agent.run("hostname")
  await app.sees(asked)
  await app.answer("Always allow")
  await always
  expect(await agent.run("hostname")).toContain("exit_code: 0")
  await app.sees("runs 2 commands without asking")
  await app.sees(/hostname\s+allowed\s[^]*hostname\s+approved\s[^]*id.*\s+denied\s[^]*df \/\s+approved/)

  const { terminal_id } = JSON.parse(await agent.use("open_terminal", { server: "127.0.0.1" }))
  await app.sees("Activity") // the agent's terminal doesn't take the focus

  // Its size changes when the user looks at it for the first time.
  const allowed = agent.use("terminal_send", { terminal_id, text: "echo $((6*7))", enter: true })
  await app.sees("Laptop wants to type")
  await app.answer("Show")
  await app.sees("Laptop is using this terminal")
  await new Promise((resolve) => setTimeout(resolve, 500))
  await app.answer("Allow once")
  expect(await allowed).toBe("Sent. Read the output with terminal_read.")

  await app.strike([keys.control, keys.shift, "i"])
  const typing = agent.use("terminal_send", { terminal_id, text: "id" })
  await app.sees(/Laptop wants to type[^]*Tab\s+127\.0\.0\.1 \(2\)/)
  await app.answer("Show")
  await app.sees("Laptop is using this terminal")
  await app.press("Take over")
  expect(await typing).toBe("vostel withdrew the request; nothing was done.")
  expect(await agent.use("terminal_read", { terminal_id })).toContain("The user took this terminal over")

  await app.strike([keys.control, keys.shift, "l"])
  await app.answer("Lock")
  await app.sees("Unlock")
  await expect(agent.run("hostname")).rejects.toThrow("vostel is locked or signed out.")
  await unlock(app)
  await app.sees(/AI agents\s+on/)
  expect(await agent.run("hostname")).toContain("exit_code: 0")
})

test("keys for a request that its agent withdraws go nowhere, and the next request doesn't take its place at once", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const agent = await letInto(app, server)
  const { terminal_id } = JSON.parse(await agent.use("open_terminal", { server: "127.0.0.1" }))

  await app.strike([keys.alt, "1"])
  const harmless = agent.use("terminal_send", { terminal_id, text: "ls" })
  await app.sees("Laptop wants to type in a terminal on 127.0.0.1")
  await app.run("await new Promise((resolve) => setTimeout(resolve, 600))")
  await app.strike([keys.control, keys.shift, "a"], "ab")
  const harmful = agent.run("rm x").catch(() => {})
  await agent.use("close_terminal", { terminal_id })
  await harmless
  await app.sees(/Result\s+withdrawn/)
  app.xdotool("type", "--delay", 300, "cdefgh")
  expect(await app.text()).not.toContain("wants to run a command on 127.0.0.1\n")
  await app.run("await new Promise((resolve) => setTimeout(resolve, 1100))")
  await app.strike("echo $((6 * 7))", [keys.enter])
  await app.sees(/[$#] echo \$\(\(6 \* 7\)\)\s+42/)
  await app.answer("Allow once")
  await harmful
})

test("an agent that asks and cancels again and again can be dismissed", async () => {
  await using server = await Sshd.start()
  await using app = await App.start()
  const agent = await letInto(app, server)

  let isDismissed = false
  const bothering = (async () => {
    for (let i = 0; !isDismissed; ++i) await agent.bother(`rm ${i}`)
  })()
  for (let i = 0; i < 2; ++i) {
    await new Promise((resolve) => setTimeout(resolve, 1500)) // the next request has come, and ended
    await app.sees(/Result\s+withdrawn/)
    await app.press("Dismiss")
  }
  await new Promise((resolve) => setTimeout(resolve, 1500))
  expect(await app.text()).not.toContain("Laptop wants to run a command")
  isDismissed = true
  await bothering
  await app.sees(/rm 1\s+cancelled/)
})
