// Arguments: BRIDGE FOLDER SSH_PORT SSH_KEY PORT. Runs agents of both protocol generations with the client packages
// that real agents use. vostel is locked and restarted in between, and the agents must be able to continue.
import assert from "node:assert/strict"
import { spawn } from "node:child_process"
import { readFileSync } from "node:fs"
import { createInterface } from "node:readline"
import { setTimeout as sleep } from "node:timers/promises"
import * as modern from "@modelcontextprotocol/client"
import { Client } from "@modelcontextprotocol/sdk/client/index.js"
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js"

const [bridge, folder, sshPort, sshKey, port] = process.argv.slice(1)
const info = { name: "test", version: "1" }

/** The main window: responds to requests for the window, and collects those to the user. */
class Page {
  calls = new Map()
  approvals = []

  start() {
    this.process = spawn(bridge, [folder], {
      env: { ...process.env, VOSTEL_LONGEST_AGENT_CALL: "300" },
      stdio: ["pipe", "pipe", "ignore"],
    })
    createInterface({ input: this.process.stdout }).on("line", (line) => this.hear(JSON.parse(line)))
  }
  async end() {
    const ended = new Promise((resolve) => this.process.once("exit", resolve))
    this.process.stdin.end()
    await ended
  }

  call(cmd, args = {}) {
    const id = this.calls.size
    return new Promise((resolve, reject) => {
      this.calls.set(id, { resolve, reject, cmd })
      this.process.stdin.write(JSON.stringify({ id, cmd, args }) + "\n")
    })
  }
  hear({ id, ok, error, event, payload }) {
    const call = this.calls.get(id)
    if (call) return error === undefined ? call.resolve(ok) : call.reject(new Error(`${call.cmd}: ${error}`))
    if (event === "agents://approval-requested") this.approvals.push(payload)
    if (event === "agents://prepare-host") this.answer(payload, {})
    if (event === "agents://open-terminal")
      this.connect(payload.terminalId).then(() => this.answer(payload, { sessionId: payload.terminalId }))
  }
  answer({ requestId }, value) {
    return this.call("agents_bridge_answer", { requestId, value })
  }
  connect(sessionId) {
    return this.call("ssh_connect_with_vault_entry", { input: { hostEntryId: "box", sessionId } })
  }

  /** Allows the latest request to the user, which may come after its agent was told to wait. */
  async allow() {
    while (!this.approvals.length) await sleep(10)
    const asked = this.approvals.pop()
    await this.call("agents_answer_approval", { id: asked.id, answer: "once" })
    return asked
  }

  /** Loads the vault's key and host, as pages do after each unlock. */
  async load() {
    const seal = async (entryId, payload) => ({
      ...(await this.call("km_create_vault_entry", {
        payloadJson: JSON.stringify({ ...payload, createdAt: 1 }),
        entryId,
        expectedUserId: this.userId,
        personalWorkspaceId: this.userId,
      })),
      id: entryId,
      personalWorkspaceId: this.userId,
    })
    const key = await this.call("ssh_import_key", { content: readFileSync(sshKey, "utf8") })
    const { key_type: keyType, public_key: publicKey, private_key: privateKey, fingerprint } = key
    const entry = { type: "ssh-key", label: "key", keyType, publicKey, privateKey, fingerprint }
    await this.call("vm_load_key_entry", { encryptedEntry: await seal("key", entry) })
    const host = { name: "box", host: "127.0.0.1", port: Number(sshPort), username: "alice" }
    await this.call("host_load", {
      encryptedHost: await seal("box", { ...host, authType: "publicKey", sshKeyId: "key" }),
    })
  }
  async unlock() {
    await this.call("km_local_vault_unlock", { input: { userId: this.userId, password: "" } })
    await this.load()
    await this.call("agents_get_state")
  }
}

const page = new Page()
page.start()
page.userId = (await page.call("km_local_vault_create", { input: { password: "" } })).userId
await page.load()
await page.connect("first") // so that this device knows the host's key
const label = { name: "Box", hostname: "127.0.0.1", port: Number(sshPort) }
const share = { commands: "allowlist", files: "readWrite", rules: ["echo *"], label }
await page.call("agents_set_host_share", { hostId: "box", share })
await page.call("agents_set_port", { port: Number(port) })
await page.call("agents_set_enabled", { enabled: true })

const newKey = async () => (await page.call("agents_create_key", { name: "Agent" })).token
async function connected(client, Transport, token) {
  const url = new URL(`http://127.0.0.1:${port}/mcp`)
  await client.connect(new Transport(url, { requestInit: { headers: { Authorization: `Bearer ${token}` } } }))
  return client
}
const pinned = { versionNegotiation: { mode: { pin: "2026-07-28" } } }
const agents = {
  "of 2025": (key) => connected(new Client(info), StreamableHTTPClientTransport, key),
  "of 2025, in the newer package": (key) =>
    connected(new modern.Client(info), modern.StreamableHTTPClientTransport, key),
  "of 2026": (key) => connected(new modern.Client(info, pinned), modern.StreamableHTTPClientTransport, key),
}

for (const [name, connect] of Object.entries(agents)) {
  const key = await newKey()
  let client = await connect(key)
  const once = async (tool, args = {}) => {
    const { content, isError } = await client.callTool({ name: tool, arguments: args })
    assert(!isError, `${tool}: ${content[0].text}`)
    return content[0].text
  }
  const waiting = /^status: (.*)\nrequest_id: (.*)\n/
  const use = async (tool, args) => {
    let text = await once(tool, args)
    for (let open; (open = waiting.exec(text));) text = await once("await_request", { request_id: open[2] })
    return text
  }
  const onBox = { server: "box" }

  assert.equal((await client.listTools()).tools.length, 10)
  assert.equal(JSON.parse(await use("list_servers")).servers[0].commands, "rules")
  assert.match(
    await use("run_command", { ...onBox, command: "echo hello" }),
    /^exit_code: 0\nstdout:\nhello\n/,
  )

  const writing = await once("write_file", { ...onBox, path: "notes", content: "Grüße" })
  const [, status, request_id] = waiting.exec(writing)
  assert.equal(status, "waiting_for_approval")
  assert.equal((await page.allow()).preview, "Grüße")
  assert.match(await use("await_request", { request_id }), /^Wrote 7 bytes/)
  assert.equal(JSON.parse(await use("read_file", { ...onBox, path: "notes" })).content, "Grüße")

  // The agent disconnects while it waits for a result, and must get it after reconnecting.
  const [, , late] = waiting.exec(await once("write_file", { ...onBox, path: "notes", content: "late" }))
  once("await_request", { request_id: late }).catch(() => {})
  await sleep(50)
  await client.close()
  const deeds = async () => (await page.call("agents_list_activity")).length
  const before = await deeds()
  await page.allow()
  while ((await deeds()) === before) await sleep(10)
  client = await connect(key)
  assert.match(await once("await_request", { request_id: late }), /^Wrote 4 bytes/)

  const { terminal_id } = JSON.parse(await use("open_terminal", onBox))
  assert.equal(JSON.parse(await use("terminal_read", { terminal_id, wait_ms: 0 })).closed, false)
  assert.equal(await use("close_terminal", { terminal_id }), "Closed.")

  await page.call("km_logout")
  await assert.rejects(use("list_servers"), /locked/)
  await page.unlock()
  assert.match(await use("list_servers"), /"box"/)

  await page.end()
  page.start()
  await page.unlock()
  assert.match(await use("run_command", { ...onBox, command: "echo again" }), /again/)
  await client.close()
  console.log(`An agent ${name} did all its work.`)
}
await page.end()
