import { create } from "zustand"

import { type RuntimeActivitySnapshot, call, kindOf, thisWindow } from "../backend"
import { countedAll } from "../ui/text"
import { endpointOf, findRelease } from "./release"
import { type UpdateState, changeState, readState } from "./state"
import { isNewer } from "./version"

interface Updates {
  /** The running version. */
  version: string
  /** Null until it's loaded, and in a build that can't be updated. */
  state: UpdateState | null
  /** What is being done, as shown to the user. */
  doing: string
  /** Whether the last check found nothing newer. */
  newest: boolean
  /** Why the last automatic check failed. */
  failed: string
  /** The version that was installed and runs from the next start on. */
  installed: string
}

/** Remembers it while the program runs, also for a page that was loaded anew. */
const installedKey = "installed-update"

export const useUpdates = create<Updates>(() => ({
  version: "",
  state: null,
  doing: "",
  newest: false,
  failed: "",
  installed: globalThis.sessionStorage?.getItem(installedKey) ?? "",
}))

const change = async (change: Partial<UpdateState>) =>
  useUpdates.setState({ state: await changeState(useUpdates.getState().state!, change) })

/** The downloaded update that waits to be installed. */
export function ready({ version, state }: Updates) {
  const pending = state?.pendingUpdate
  return pending?.downloadedArtifactPath && isNewer(pending.targetVersion, version) ? pending : null
}

/** Returns whether vostel has gone back from a version because that didn't start here. */
export const hasFailedHere = ({ state }: Updates, version: string) =>
  !!state?.installedHistory.some((entry) => entry.rolledBackFromVersion === version)

/** Saves whether the back end may report releases that didn't start. */
export const allowReports = (allowed: boolean) =>
  change({ telemetryOptIn: allowed, diagnosticsId: allowed ? crypto.randomUUID() : null })

/** Reports to the back end that this release works. Without this report, vostel goes back to the previous one. */
export async function pageWorks() {
  await call("update_report_frontend_ready")
  if (!thisWindow.isMain || useUpdates.getState().state) return
  await loadUpdates()
  if (useUpdates.getState().state) followReleases()
}

/** Loads the running version and the saved state. The first start of a release records it as installed. */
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
  useUpdates.setState({ doing: what, newest: false, failed: "" })
  await act().finally(() => useUpdates.setState({ doing: "" }))
}

const minute = 60_000
/** How often vostel looks whether a check is due. A timer for a whole day would stop while the computer sleeps. */
const updateDueInterval = minute / 2
/** The first check waits until this release has proved that it works, which takes a minute. An update that is found
 *  earlier would replace what is needed to go back from this release. */
const trial = 2 * minute
const pauseAfterFailure = 60 * minute
const day = 24 * 60 * minute

/** Checks for a newer release soon and then daily. Returns a function that stops it. */
export function followReleases() {
  let next = Date.now() + trial
  const checkIfDue = async () => {
    next = Math.min(next, Date.now() + day) // the clock may have been set back
    if (Date.now() < next || useUpdates.getState().doing) return
    next = Date.now() + day
    await check().catch((reason) => {
      next = Date.now() + pauseAfterFailure
      useUpdates.setState({ failed: String(reason) })
    })
  }
  const timer = setInterval(checkIfDue, updateDueInterval)
  return () => clearInterval(timer)
}

/** Discards an update that is ready but no longer offered. */
async function withdraw() {
  if (!ready(useUpdates.getState())) return
  await change({ pendingUpdate: null })
  await call("update_prune_downloaded_artifacts", {})
}

/** Checks for a newer release and downloads it. */
export const check = () =>
  doing("Checking for updates", async () => {
    const { version, state } = useUpdates.getState()
    const release = await findRelease(version, state!)
    const isReady = release && ready(useUpdates.getState())?.targetVersion === release.version
    if (isReady) return
    await withdraw()
    if (!release) return useUpdates.setState({ newest: true })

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

/** Installs the update that is ready, unless that has been done, and restarts. As installing takes a while, the user is
 *  asked afterwards if something would be lost. Without a restart, the new release runs from the next start on. */
export const install = () =>
  doing("Installing", async () => {
    const updates = useUpdates.getState()
    if (updates.installed !== ready(updates)!.targetVersion) await installNow()
    if (await call("update.confirm_restart")) await call("process.restart")
  })

async function installNow() {
  const { version, state } = useUpdates.getState()
  const pending = ready(useUpdates.getState())!
  const payload = {
    endpoint: endpointOf(pending.targetVersion, state!),
    expectedVersion: pending.targetVersion,
    expectedSha256: pending.downloadedArtifactSha256!,
    artifactPath: pending.downloadedArtifactPath!,
  }
  // Saved before the new release can start, because going back from that release needs it.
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
    await change({ pendingUpdate: kindOf(reason) === "updateUnusable" ? null : pending })
    throw reason
  }
  useUpdates.setState({ installed: pending.targetVersion })
  globalThis.sessionStorage?.setItem(installedKey, pending.targetVersion)
}

const kinds: [keyof RuntimeActivitySnapshot, string][] = [
  ["activeSshSessions", "terminal"],
  ["activeTunnels", "port forward"],
  ["activeSftpSessions", "file browser"],
  ["activeSftpJobs", "transfer"],
  ["activeSftpWatchers", "open file"],
]

/** "Restarting will interrupt 2 terminals and 3 port forwards." */
export function losses(activity: RuntimeActivitySnapshot): string {
  const ending = countedAll(...kinds.map(([kind, name]): [number, string] => [activity[kind], name]))
  return ending ? `Restarting will interrupt ${ending}.` : "Nothing is running."
}
