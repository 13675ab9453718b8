import type { Answers } from "./part"

const manifest = {
  release: {
    version: "1.4.1",
    notes: "Forwards come back at once after the laptop has slept.\nNames with line ends can be changed.",
  },
  artifacts: [{ sha256: "0".repeat(64) }],
}

export const updates: Answers = {
  "app.version": () => "1.4.0",
  "update.is_supported": () => true,
  system_os_label: () => "Debian GNU/Linux 12",
  cloud_fetch: () => ({
    status: 200,
    headers: {},
    body: JSON.stringify({ message: JSON.stringify(manifest), signature: "", keyId: "" }),
  }),
  update_verify_manifest_signature: () => true,
  update_download_artifact: ({ payload }) => ({
    path: `/updates/pending/${payload.releaseId}/vostel`,
    sizeBytes: 1,
    sha256: payload.expectedSha256,
  }),
  update_get_runtime_activity_snapshot: () => ({
    activeSshSessions: 2,
    activeSftpSessions: 0,
    activeSftpJobs: 0,
    activeSftpWatchers: 0,
    activeTunnels: 3,
  }),
}
