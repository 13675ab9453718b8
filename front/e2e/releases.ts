import { execFileSync } from "node:child_process"
import { createHash, generateKeyPairSync, sign } from "node:crypto"
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs"
import { type Server, createServer } from "node:https"
import { tmpdir } from "node:os"
import { join } from "node:path"

import { freePort } from "./wait"

interface Release {
  version: string
  notes: string
  file: string
}

/** A publisher of releases: its signing keys, and the service from which vostel downloads the releases. */
export class Releases {
  readonly folder = mkdtempSync(join(tmpdir(), "vostel-releases-"))
  private readonly manifestKey = generateKeyPairSync("ed25519")
  private server: Server | undefined
  private release: Release | undefined

  private constructor(private readonly port: number) {}

  static async start(): Promise<Releases> {
    const releases = new Releases(await freePort())
    const { folder, port } = releases
    const path = (name: string) => join(folder, name)
    const certificate = ["req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes"]
    const name = ["-subj", "/CN=localhost", "-addext", "subjectAltName=DNS:localhost"]
    execFileSync("openssl", [...certificate, ...name, "-keyout", path("tls"), "-out", path("tls.pem")], {
      stdio: "ignore",
    })
    execFileSync("minisign", ["-G", "-W", "-p", path("key.pub"), "-s", path("key")], { stdio: "ignore" })
    const tls = { key: readFileSync(path("tls")), cert: readFileSync(path("tls.pem")) }
    releases.server = createServer(tls, (request, response) => {
      const answer = releases.answer(new URL(request.url!, releases.url))
      response.writeHead(answer === null ? 204 : 200).end(answer)
    })
    await new Promise<void>((resolve) => releases.server!.listen(port, "127.0.0.1", resolve))
    return releases
  }

  /** The environment in which vostel-for-tests accepts these releases. */
  get env(): Record<string, string> {
    const key = this.manifestKey.publicKey.export({ type: "spki", format: "der" }).subarray(-32)
    return {
      VOSTEL_TEST_SERVICE: this.url,
      VOSTEL_TEST_UPDATER_KEY: readFileSync(join(this.folder, "key.pub")).toString("base64"),
      VOSTEL_TEST_MANIFEST_KEYS: `release-manifest-v1:${key.toString("base64")}`,
      SSL_CERT_FILE: join(this.folder, "tls.pem"),
    }
  }

  publish(release: Release) {
    this.release = release
  }

  async [Symbol.asyncDispose]() {
    this.server!.closeAllConnections()
    await new Promise((resolve) => this.server!.close(resolve))
    rmSync(this.folder, { recursive: true, force: true })
  }

  private get url() {
    return `https://localhost:${this.port}`
  }

  private answer({ pathname, searchParams }: URL): string | null {
    if (!this.release) return null
    const { version, file } = this.release
    if (pathname === "/files/vostel") return file
    if (pathname === "/api/releases/manifest") return this.manifest(this.release)
    if (searchParams.get("targetVersion") !== version) return null
    return JSON.stringify({
      version,
      url: `${this.url}/files/vostel`,
      signature: this.signature(this.release),
    })
  }

  private manifest({ version, notes, file }: Release) {
    const sha256 = createHash("sha256").update(file).digest("hex")
    const message = JSON.stringify({ release: { version, notes }, artifacts: [{ sha256 }] })
    const signature = sign(null, Buffer.from(message), this.manifestKey.privateKey).toString("base64")
    return JSON.stringify({ message, signature, keyId: "release-manifest-v1" })
  }

  private signature({ version, file }: Release) {
    const path = join(this.folder, "vostel")
    writeFileSync(path, file)
    const comment = ["-t", `version:${version}`]
    execFileSync("minisign", ["-S", "-s", join(this.folder, "key"), "-m", path, ...comment], {
      stdio: "ignore",
    })
    return readFileSync(`${path}.minisig`).toString("base64")
  }
}
