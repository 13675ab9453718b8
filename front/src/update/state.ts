import { call, environment } from "../backend"

const file = "update-state.local.json"
const key = "updateState"

/** An update that was downloaded or installed. It is kept until the next one, because the back end needs it to go back
 *  to the previous release. Times are in milliseconds. */
interface PendingUpdate {
  releaseId: string
  targetVersion: string
  downloadedArtifactPath: string | null
  downloadedArtifactSha256: string | null
  downloadedAt: number | null
  installScheduled: boolean
  /** "deadline" would keep new work from starting. */
  installMode: string
  deadlineAt: number | null
  /** The release notes. */
  notes?: string
}

interface Installed {
  version: string
  installedAt: number
  confirmedAt: number | null
  rolledBackFromVersion?: string
}

/** What is saved about updates. The back end reads it to go back to an older release. */
export interface UpdateState {
  pendingUpdate: PendingUpdate | null
  currentVersion: string
  lastConfirmedGoodVersion: string | null
  /** The oldest version that a rollback may install. */
  lastKnownMinimumVersion: string | null
  /** Which releases this installation gets. */
  activeChannel: string
  installRing: string
  /** The newest first. */
  installedHistory: Installed[]
  /** Whether the back end may report a release that didn't start, and the random id in that report. */
  telemetryOptIn: boolean
  diagnosticsId: string | null
}

const nothing = (version: string): UpdateState => ({
  pendingUpdate: null,
  currentVersion: version,
  lastConfirmedGoodVersion: null,
  lastKnownMinimumVersion: null,
  activeChannel: environment()?.buildChannel ?? "stable",
  installRing: "general",
  installedHistory: [],
  telemetryOptIn: false,
  diagnosticsId: null,
})

export async function readState(version: string): Promise<UpdateState> {
  const stored = (await call("store.get", { file, key })) as Partial<UpdateState> | null
  return { ...nothing(version), ...stored }
}

/** Keeps members that pages don't know. */
export async function changeState(state: UpdateState, change: Partial<UpdateState>): Promise<UpdateState> {
  const changed = { ...state, ...change }
  await call("store.set", { file, values: { [key]: changed } })
  return changed
}
