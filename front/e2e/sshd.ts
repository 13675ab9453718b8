import { type ChildProcess, execFileSync, spawn } from "node:child_process"
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { type Socket, connect, createServer } from "node:net"
import { tmpdir } from "node:os"
import { join } from "node:path"

import { freePort, removeFolder, until } from "./wait"

/**
 * A real OpenSSH server on this computer, with an account of its own: it has the rights of whoever runs the tests, but
 * neither their shell nor their home folder. `key` signs in to it.
 */
export class Sshd {
  readonly user = "alice"
  /** The account's home folder, which also holds the server's own files. */
  readonly folder = mkdtempSync(join(tmpdir(), "vostel-sshd-"))
  readonly key: string
  private server: ChildProcess | undefined

  private constructor(readonly port: number) {
    this.keygen("key")
    this.key = readFileSync(join(this.folder, "key"), "utf8")
  }

  static async start(): Promise<Sshd> {
    const server = new Sshd(await freePort())
    await server.restart()
    return server
  }

  /** Restarts the server with a new host key. */
  async restart() {
    await this.stop()
    this.keygen("host")
    await this.serve()
  }

  /** Starts the server with the same host key as before. */
  async serve() {
    const path = (name: string) => join(this.folder, name)
    const [uid, gid] = [process.getuid!(), process.getgid!()]
    if (uid === 0) mkdirSync("/run/sshd", { recursive: true })
    writeFileSync(path(".profile"), "unset PROMPT_COMMAND; PS1='\\$ '\n")
    const accounts = [
      `${this.user}:x:${uid}:${gid}::${this.folder}:/bin/bash`,
      "sshd:x:102:65534::/run/sshd:/usr/sbin/nologin",
    ]
    writeFileSync(path("passwd"), accounts.join("\n") + "\n")
    // Only root may give a terminal to the group "tty", and the server tries if that exists.
    writeFileSync(path("group"), `${this.user}:x:${gid}:\n${uid === 0 ? "tty:x:5:\n" : ""}`)
    const options = [
      `HostKey ${path("host")}`,
      `AuthorizedKeysFile ${path("key.pub")}`,
      `ListenAddress 127.0.0.1:${this.port}`,
      "StrictModes no",
      "PermitRootLogin yes",
      "PidFile none",
      "PrintMotd no",
      "PrintLastLog no",
      "Subsystem sftp internal-sftp",
    ]
    writeFileSync(path("config"), options.join("\n"))
    const env = {
      ...process.env,
      LD_PRELOAD: "libnss_wrapper.so",
      NSS_WRAPPER_PASSWD: path("passwd"),
      NSS_WRAPPER_GROUP: path("group"),
    }
    this.server = spawn("/usr/sbin/sshd", ["-D", "-f", path("config")], { env, stdio: "ignore" })
    await until("sshd doesn't listen", async () => ({ done: await this.listens(), state: "" }))
  }

  /** Breaks all connections. */
  drop() {
    cut(processesBelow(this.server!.pid!))
  }

  async [Symbol.asyncDispose]() {
    await this.stop()
    await removeFolder(this.folder)
  }

  /** Stops the server. Its connections stay open unless `cut` is true. */
  async stop({ cut: andConnections = false } = {}) {
    const server = this.server
    if (!server) return
    this.server = undefined
    const connections = andConnections ? processesBelow(server.pid!) : []
    const ended = new Promise((resolve) => server.once("exit", resolve))
    server.kill()
    await ended
    cut(connections)
  }

  private listens(): Promise<boolean> {
    return new Promise((resolve) => {
      const socket = connect(this.port, "127.0.0.1", () => socket.end(() => resolve(true)))
      socket.on("error", () => resolve(false))
    })
  }

  private keygen(name: string) {
    const path = join(this.folder, name)
    rmSync(path, { force: true })
    execFileSync("ssh-keygen", ["-q", "-t", "ed25519", "-N", "", "-C", name, "-f", path])
  }
}

/** Returns the port of a relay to another port of this computer. Data arrives later by some milliseconds. */
export async function farAway(port: number, delay: number): Promise<AsyncDisposable & { port: number }> {
  const sockets: Socket[] = []
  const pass = (from: Socket, to: Socket) => {
    sockets.push(from)
    from.on("data", (data) => setTimeout(() => to.write(data), delay))
    from.on("close", () => setTimeout(() => to.destroy(), delay))
    from.on("error", () => {})
  }
  const relay = createServer((near) => {
    const far = connect(port, "127.0.0.1")
    pass(near, far)
    pass(far, near)
  })
  const own = await freePort()
  await new Promise<void>((resolve) => relay.listen(own, "127.0.0.1", resolve))
  return {
    port: own,
    async [Symbol.asyncDispose]() {
      sockets.forEach((socket) => socket.destroy())
      await new Promise((resolve) => relay.close(resolve))
    },
  }
}

/** Returns all descendants of a process: an ordinary user's connection has several processes. */
function processesBelow(pid: number) {
  const all = execFileSync("ps", ["-eo", "ppid=,pid="], { encoding: "utf8" }).trim().split("\n")
  const found = [pid]
  for (const parent of found)
    for (const line of all) {
      const [its, child] = line.trim().split(/\s+/).map(Number)
      if (its === parent) found.push(child!)
    }
  return found.slice(1)
}

function cut(processes: number[]) {
  for (const pid of processes)
    try {
      process.kill(pid, "SIGKILL")
    } catch {
      // It ended together with the previous one.
    }
}
