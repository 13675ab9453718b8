import { create } from "zustand"

import { type Running, call, kindOf, thisWindow } from "../backend"
import { countedAll } from "../ui/text"
import { endpointOf, findRelease } from "./release"
import { type UpdateState, changeState, readState } from "./state"
import { isNewer } from "./version"

interface Updates {
  /** Of this program. */
  version: string
  /** Null as long as it isn't known, and in a program that takes no updates. */
  state: UpdateState | null
  /** What is being done, in a word for the user. */
  doing: string
  /** Whether the last check found nothing newer. */
  newest: boolean
}

export const useUpdates = create<Updates>(() => ({ version: "", state: null, doing: "", newest: false }))

const change = async (change: Partial<UpdateState>) =>
  useUpdates.setState({ state: await changeState(useUpdates.getState().state!, change) })

/** The update that waits for a restart. */
export function ready({ version, state }: Updates) {
  const pending = state?.pendingUpdate
  return pending?.downloadedArtifactPath && isNewer(pending.targetVersion, version) ? pending : null
}

/** Tells the back end that this release runs. One that never gets so far is taken back. */
export async function pageWorks() {
  await call("update_report_frontend_ready")
  if (!thisWindow().id) await loadUpdates()
}

/** Finds out what runs here. The first start of a release notes that it's the one that is installed now. */
async function loadUpdates() {
  const version = await call("app.version")
  useUpdates.setState({ version })
  if (!(await call("update.is_supported"))) return
  const state = await readState(version)
  useUpdates.setState({ state })
  if (state.currentVersion === version) return
  const installed = { version, installedAt: Date.now(), confirmedAt: null }
  const others = state.installedHistory.filter((entry) => entry.version !== version)
  await change({ currentVersion: version, installedHistory: [installed, ...others].slice(0, 3) })
  await call("update_prune_downloaded_artifacts", {})
}

async function doing(what: string, act: () => Promise<void>) {
  useUpdates.setState({ doing: what, newest: false })
  await act().finally(() => useUpdates.setState({ doing: "" }))
}

/** Looks for a newer release, and downloads it. */
export const check = () =>
  doing("Checking for updates", async () => {
    const { version, state } = useUpdates.getState()
    const release = await findRelease(version, state!)
    if (!release) return useUpdates.setState({ newest: true })
    if (ready(useUpdates.getState())?.targetVersion === release.version) return

    useUpdates.setState({ doing: `Downloading ${release.version}` })
    const payload = {
      endpoint: endpointOf(release.version, state!),
      expectedVersion: release.version,
      expectedSha256: release.sha256,
      releaseId: release.id,
    }
    const { path, sha256 } = await call("update_download_artifact", { payload })
    await call("update_prune_downloaded_artifacts", { keep: path })
    await change({
      lastKnownMinimumVersion: release.minimumVersion,
      pendingUpdate: {
        releaseId: release.id,
        targetVersion: release.version,
        downloadedArtifactPath: path,
        downloadedArtifactSha256: sha256,
        downloadedAt: Date.now(),
        installScheduled: false,
        installMode: "restart",
        deadlineAt: null,
        notes: release.notes,
      },
    })
  })

/** Installs the update that is ready, and starts it. Not before it's agreed that all may end. */
export async function install() {
  if (await call("update.confirm_restart")) await doing("Installing", installNow)
}

async function installNow() {
  const { version, state } = useUpdates.getState()
  const pending = ready(useUpdates.getState())!
  const payload = {
    endpoint: endpointOf(pending.targetVersion, state!),
    expectedVersion: pending.targetVersion,
    expectedSha256: pending.downloadedArtifactSha256!,
    artifactPath: pending.downloadedArtifactPath!,
  }
  // Known before the new release can start: without it there is no way back from that one.
  await change({
    pendingUpdate: { ...pending, installScheduled: true },
    lastConfirmedGoodVersion: version,
    installedHistory: state!.installedHistory.map((entry) =>
      entry.version === version ? { ...entry, confirmedAt: entry.confirmedAt ?? Date.now() } : entry,
    ),
  })
  try {
    await call("update_install_downloaded", { payload })
  } catch (reason) {
    await change({ pendingUpdate: kindOf(reason) === "downloadDamaged" ? null : pending })
    throw reason
  }
  await call("process.restart")
}

const kinds: [keyof Running, string][] = [
  ["activeSshSessions", "terminal"],
  ["activeTunnels", "port forward"],
  ["activeSftpSessions", "file browser"],
  ["activeSftpJobs", "transfer"],
  ["activeSftpWatchers", "open file"],
]

/** "2 terminals and 3 forwards would end." */
export function losses(activity: Running): string {
  const ending = countedAll(...kinds.map(([kind, name]): [number, string] => [activity[kind], name]))
  return ending ? `Restarting will interrupt ${ending}.` : "Nothing is running."
}
