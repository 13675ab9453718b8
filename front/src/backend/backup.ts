import type { EntrySummary, HostInfo, Seal, SealedEntry } from "./records"

// Backups of the vault: files that only their password opens.

interface BackupPlace {
  favorite: boolean
  /** Of identities and keys. */
  folder: string | null
  /** Of hosts. */
  folderId: string | null
  sortOrder: number | null
}

/** An entry of the vault, to be backed up. */
export interface BackupEntry extends SealedEntry, BackupPlace {
  kind: "host" | "folder" | "ssh-key" | "identity" | "fingerprint"
  /** Of folders. */
  parentId: string | null
}

export interface BackupContents {
  entries: BackupEntry[]
}

/** A backup's content as new entries, sealed for the account. They aren't stored yet. */
export interface BackupImport {
  exportedAt: number
  entries: (Seal &
    BackupPlace & { id: string; kind: "host" | "ssh-key" | "identity"; label: string; fromTeam: boolean })[]
  /** Parents first. */
  folders: {
    id: string
    name: string
    parentId: string | null
    favorite: boolean
    sortOrder: number | null
  }[]
  fingerprints: KnownHostKey[]
}

/** The host key that was saved for a host. */
export interface KnownHostKey {
  hostname: string
  port: number
  fingerprint: string
  algorithm: string
  hostName: string | null
  username: string | null
  hostKeyType: string | null
  hostEntryId: string | null
}

/** When a host key was seen, in milliseconds since 1970. */
interface Seen {
  firstSeen: number
  lastSeen: number
  seenCount: number
}

export interface SeenHostKey extends KnownHostKey, Seen {
  id: string
  /** The keys before this one, the oldest first. */
  history?: (Seen & Pick<KnownHostKey, "fingerprint" | "hostKeyType"> & { replacedAt: number })[]
}

export type SealedHostKey = SealedEntry & {
  hostnameHash: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
}

export interface BackupStatus {
  lastBackupAt: number | null
  /** The folder for automatic backups; null while they are turned off. */
  autoFolder: string | null
  defaultFolder: string | null
}

/** The password of the open vault, which the user has just entered. */
export interface VaultProof {
  kind: "local"
  password: string
}

export interface Backups {
  /** `complete` marks a backup of the whole vault, which counts as the latest backup once its file is written. Without
   *  a path, returns the file's text and writes nothing. */
  vault_backup_export(args: {
    input: BackupContents & {
      expectedUserId: string
      account: VaultProof
      password: string
      complete: boolean
      path?: string
    }
  }): { contents: string; count: number }
  vault_backup_import(args: {
    input: { expectedUserId: string; path: string; password: string; personalWorkspaceId: string }
  }): BackupImport
  /** Opens an entry that isn't stored, without its secrets. */
  inspect_parked_payload(args: {
    entityType: "host" | "vault_key" | "identity"
    entityId: string
    payload: string
  }): {
    data: { metadata: HostInfo | EntrySummary }
  }
  /** Without a folder, backups go to the default one. */
  vault_backup_auto_enable(args: {
    input: { expectedUserId: string; account: VaultProof; password: string; folder: string | null }
  }): BackupStatus
  vault_backup_auto_disable(args: { expectedUserId: string }): BackupStatus
  vault_backup_status(args: { expectedUserId: string }): BackupStatus
  /** Writes nothing when nothing has changed since the last time. */
  vault_backup_auto_run(args: { input: BackupContents & { expectedUserId: string } }): {
    written: boolean
    fileName: string | null
    lastBackupAt: number | null
  }
  fingerprint_encrypt(args: { input: SeenHostKey & { userId: string } }): SealedHostKey
  /** Loads a row of the database, so that `fingerprint_get` finds it. */
  fingerprint_load(args: { record: SealedHostKey }): null
  fingerprint_get(args: { hostname: string; port: number }): SeenHostKey | null
  fingerprint_remove(args: { id: string }): null
  /** Returns the value under which the database stores the host key of an address. */
  fingerprint_hostname_hash(args: { hostname: string; port: number; expectedUserId: string }): string
}
