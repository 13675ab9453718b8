// New versions of vostel.

interface WantedRelease {
  /** The address of the release service that is asked for this version. */
  endpoint: string
  expectedVersion: string
  expectedSha256: string
}

/** What runs and would end with the program. */
export interface Running {
  activeSshSessions: number
  activeSftpSessions: number
  activeSftpJobs: number
  activeSftpWatchers: number
  activeTunnels: number
}

export interface Updates {
  "app.version"(): string
  /** Whether this build installs updates. */
  "update.is_supported"(): boolean
  /** This computer's operating system with its version. */
  system_os_label(): string
  /** Ends the program as usual, and starts what then lies in its file. */
  "process.restart"(): null
  /** Asks the user if something would be lost, and says whether to go on. */
  "update.confirm_restart"(): boolean
  /** Says that pages work. A release that doesn't get so far three times is taken back. */
  update_report_frontend_ready(): null
  /** Keeps the manifest if its signature is good. Rejects when this program takes no updates. */
  update_verify_manifest_signature(args: { message: string; signature: string; keyId: string }): boolean
  update_download_artifact(args: { payload: WantedRelease & { releaseId: string } }): {
    path: string
    sizeBytes: number
    sha256: string
  }
  /** Puts the release in the program's place. The running one isn't disturbed. */
  update_install_downloaded(args: { payload: WantedRelease & { artifactPath: string } }): {
    version: string
    currentVersion: string
  }
  update_get_runtime_activity_snapshot(): Running
  update_prune_downloaded_artifacts(args: { keep?: string }): string[]
  /** Asks the service. Every answer is one, whatever its status. */
  cloud_fetch(args: { url: string; method: "GET" }): {
    status: number
    headers: Record<string, string>
    body: string
  }
}
