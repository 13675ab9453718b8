import type { BackupImport, BackupStatus } from "../src/backend"
import type { Answers } from "./part"

const seal = { encryptedCek: "", cekNonce: "", payloadNonce: "", payloadAad: "" }
const place = { favorite: false, folder: null, sortOrder: null, fromTeam: false }

/** The content of every backup: a folder with a host and its key. */
const brought = (): BackupImport => {
  const [folder, key, host] = [crypto.randomUUID(), crypto.randomUUID(), crypto.randomUUID()]
  const sealed = (payload: object) => ({ ...seal, encryptedPayload: JSON.stringify(payload) })
  const way = {
    host: "web-9.example.org",
    port: 22,
    username: "deploy",
    authType: "publicKey",
    sshKeyId: key,
  }
  return {
    exportedAt: Date.now() - 86_400_000,
    entries: [
      {
        ...place,
        ...sealed({
          type: "ssh-key",
          label: "Old laptop",
          keyType: "ssh-ed25519",
          fingerprint: "SHA256:old",
        }),
        id: key,
        kind: "ssh-key",
        folderId: null,
        label: "Old laptop",
      },
      {
        ...place,
        ...sealed({ name: "web-9", ...way }),
        id: host,
        kind: "host",
        folderId: folder,
        label: "web-9",
      },
    ],
    folders: [{ id: folder, name: "From the backup", parentId: null, favorite: false, sortOrder: null }],
    fingerprints: [],
  }
}

const status: BackupStatus = {
  lastBackupAt: new Date().setHours(9, 14),
  autoFolder: "/mnt/nas/mira/vostel backups",
  defaultFolder: "/home/mira/Documents/vostel backups",
}

export const backup: Answers = {
  vault_backup_status: () => status,
  vault_backup_auto_enable: ({ input }) => Object.assign(status, { autoFolder: input.folder }),
  vault_backup_auto_disable: () => Object.assign(status, { autoFolder: null }),
  vault_backup_auto_run() {
    status.lastBackupAt = Date.now()
    return { written: true, fileName: "vostel-auto-me.vostel-vault", lastBackupAt: status.lastBackupAt }
  },
  vault_backup_export: ({ input }) => ({ contents: "{}", count: input.entries.length }),
  vault_backup_import({ input }) {
    if (input.password === "wrong") throw "The backup could not be opened: wrong password?"
    return brought()
  },
  "dialog.open": () => "/home/mira/Documents/vostel-auto-me-2026-12-30.vostel-vault",
  "dialog.save": () => "/home/mira/vostel.vostel-vault",
}
