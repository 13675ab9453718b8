// New versions of vostel.

interface WantedRelease {
  /** The release service's address for this version. */
  endpoint: string
  expectedVersion: string
  expectedSha256: string
}

/** What is running and would stop with the program. */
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
  /** Quits the program as usual, then starts its file again, which may hold a new release by then. */
  "process.restart"(): null
  /** Asks the user if something would be lost. Returns whether to continue. */
  "update.confirm_restart"(): boolean
  /** Reports that the pages work. After three starts without this report, vostel goes back to the previous release. */
  update_report_frontend_ready(): null
  /** Returns whether the signature is valid, and saves the manifest if it is. Rejects if this build can't be
   *  updated. */
  update_verify_manifest_signature(args: { message: string; signature: string; keyId: string }): boolean
  update_download_artifact(args: { payload: WantedRelease & { releaseId: string } }): {
    path: string
    sizeBytes: number
    sha256: string
  }
  /** Replaces the program's file with the release. The running program isn't affected. */
  update_install_downloaded(args: { payload: WantedRelease & { artifactPath: string } }): {
    version: string
    currentVersion: string
  }
  update_get_runtime_activity_snapshot(): Running
  update_prune_downloaded_artifacts(args: { keep?: string }): string[]
  /** Sends a request to the release service. Resolves with every response, whatever its status. */
  cloud_fetch(args: { url: string; method: "GET" }): {
    status: number
    headers: Record<string, string>
    body: string
  }
}
