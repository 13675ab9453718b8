import { call, environment } from "../backend"
import type { UpdateState } from "./state"
import { isNewer } from "./version"

/** A release whose signature is valid. */
export interface Release {
  version: string
  /** Names its folder among the downloads. */
  id: string
  sha256: string
  notes: string
  minimumVersion: string | null
}

/** The members of a manifest that pages read. */
interface Manifest {
  release: { id?: string; version: string; notes?: string; minimumVersion?: string }
  artifacts: { sha256: string; target?: string; arch?: string }[]
}

interface SignedManifest {
  message: string
  signature: string
  keyId: string
}

/** Reads the server's response, which may be anything. */
function readSigned(body: string): SignedManifest {
  try {
    const { message, signature, keyId } = JSON.parse(body)
    if ([message, signature, keyId].every((part) => typeof part === "string"))
      return { message, signature, keyId }
  } catch {}
  throw "The update server’s response couldn’t be read."
}

type Asked = Pick<UpdateState, "activeChannel" | "installRing">

function addressOf(what: "manifest" | "vostel-check", { activeChannel, installRing }: Asked, more: object) {
  const query = new URLSearchParams({ channel: activeChannel, ring: installRing, ...more })
  return `${environment()?.releaseApiUrl}/api/releases/${what}?${query}`
}

/** The address at which the back end asks for the release of this version. */
export const endpointOf = (version: string, asked: Asked) =>
  addressOf("vostel-check", asked, {
    target: "{{target}}",
    arch: "{{arch}}",
    currentVersion: "{{current_version}}",
    targetVersion: version,
  })

/** Asks the release service for a newer release. Nothing in its response is used before the signature has been
 *  checked. */
export async function findRelease(currentVersion: string, asked: Asked): Promise<Release | null> {
  const url = addressOf("manifest", asked, { target: "linux", arch: "x86_64", currentVersion })
  const { status, body } = await call("cloud_fetch", { url, method: "GET" })
  if (status === 204) return null
  if (status !== 200) throw `The update server returned an error (${status}).`

  const signed = readSigned(body)
  if (!(await call("update_verify_manifest_signature", signed)))
    throw "The update isn’t signed by the vostel developers."
  const { release, artifacts } = JSON.parse(signed.message) as Manifest
  const { version, id = version, notes = "", minimumVersion = null } = release
  if (!isNewer(version, currentVersion)) return null
  const ours = artifacts.find(
    ({ target = "linux", arch = "x86_64" }) => target === "linux" && arch === "x86_64",
  )
  if (!ours) throw "The update isn’t available for this computer."
  return { version, id, sha256: ours.sha256, notes, minimumVersion }
}
