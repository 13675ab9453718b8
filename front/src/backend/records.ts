// Records that pages and the back end exchange. Members are named as in the JSON.

import type { ForwardSpec } from "./forwards"

/** A sealed row of the vault: only the back end can open it. */
export interface SealedEntry {
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId: string | null
  personalWorkspaceId: string | null
}
export type Seal = Pick<
  SealedEntry,
  "encryptedCek" | "cekNonce" | "encryptedPayload" | "payloadNonce" | "payloadAad"
>

export interface LocalVault {
  userId: string
  displayName: string | null
  hasPassword: boolean
  recoveryConfirmed: boolean
  createdAt: number
  updatedAt: number
}

export interface StartupState {
  activeUserId: string | null
  tampered: boolean
  localAccounts: { userId: string; remembered: boolean; status: string }[]
}

export interface RememberedSession {
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
}

export type AuthType = "password" | "publicKey" | "identity" | "fido2Key" | "none"

export interface OsInfo {
  id: string
  idLike?: string
  name?: string
  version?: string
  prettyName?: string
}

export interface HostInfo {
  id: string
  name: string
  host: string
  port: number
  username: string
  authType: AuthType
  sshKeyId?: string
  /** All keys that are tried, beginning with `sshKeyId`, if there are several. */
  sshKeyIds?: string[]
  identityId?: string
  fido2KeyId?: string
  tags?: string[]
  jumpHostIds?: string[]
  portForwards?: ForwardSpec[]
  icon?: string
  os?: OsInfo
  createdAt: number
  passwordLength?: number
}

export interface HostData {
  metadata: HostInfo
  password?: string
  notes?: string
}

export interface Folder {
  id: string
  name: string
  createdAt: number
  icon?: string
}

export interface EntrySummary {
  entryId: string
  entryType: "ssh-key" | "identity"
  label: string
  fingerprint?: string
  keyType?: string
  username?: string
  createdAt: number
  hasCertificate?: boolean
  certValidBefore?: number
  icon?: string
}

export interface EntryLoadResult {
  entryId: string
  success: boolean
  error: string | null
  metadata?: EntrySummary
}

export interface CertificateMetadata {
  certType: "user" | "host"
  serial: string
  keyId: string
  principals: string[]
  validAfter: number
  validBefore: number
}

export interface CertificateValidation {
  matchesKey: boolean
  metadata: CertificateMetadata
  isExpired: boolean
}

export interface EntryData {
  metadata: EntrySummary
  privateKey?: string
  passphrase?: string
  password?: string
  publicKey?: string
  keyType?: string
  comment?: string
  notes?: string
  sshKeyId?: string
  certificate?: string
  certificateMetadata?: CertificateMetadata
}

export interface KeyFormat {
  format: string
  encrypted: boolean
  algorithm: string | null
  needsPassphrase: boolean
}

export interface ImportedKey {
  private_key: string
  original_private_key: string | null
  original_format: string | null
  public_key: string
  fingerprint: string
  key_type: string
  comment: string | null
}

export interface GeneratedKey {
  publicKey: string
  privateKey: string
  fingerprint: string
  keyType: string
  comment: string
}

/** A key pair that is stored on a security key. */
export interface SecurityKey {
  keyType: string
  publicKey: string
  privateKey: string
  fingerprint: string
  keyHandle: string
  applicationId: string
  deviceInfo: { name: string; aaguid: string | null }
  verifyRequired: boolean
  pinEnforcedByKey: boolean
}

/** Signing in to a host failed because a secret is missing or wrong. The failed call rejects after this event. */
export interface SecretWanted {
  connectionId: string
  hostId: string
  secret: "password" | "passphrase"
  /** The key that needs the passphrase. */
  keyId: string | null
}

/** A security key requires its PIN. */
export interface PinQuestion {
  promptId: string
  sessionId: string
  deviceName: string
  /** Set after a wrong PIN. */
  attemptsRemaining: number | null
}

/** Identities to sign in with instead of the hosts' own credentials. */
export interface Overrides {
  overrideIdentityId?: string
  /** By the ids of jump hosts. */
  jumpOverrideIdentityIds?: Record<string, string>
}

export interface ConnectInput extends Overrides {
  hostEntryId: string
  connectionId: string
  sessionId: string
  sessionLog?: "on" | "off"
}

export interface SessionLog {
  sessionId: string
  state: "on" | "failed" | "stopped" | "closed"
  path: string | null
  error: string | null
}

export interface Hop {
  index: number
  count: number
}

export interface JumpProgress {
  connectionId: string
  hop: Hop | null
  hostId: string
  hostName: string
  stage: "connecting" | "verified" | "signedIn"
}

/** Asks whether to trust a host key. Without a `kind`, the key differs from the saved one. */
export interface HostKeyQuestion {
  kind?: "firstUse" | "credential"
  connectionId: string
  questionId: string
  hostId: string
  hostname: string
  hostName: string
  port: number
  storedFingerprint: string
  actualFingerprint: string
  actualHostKeyType: string
  hop: Hop | null
  sendsPassword?: boolean
  identityId?: string
  reason?: "notYetApproved" | "addressChanged" | "hostKeyChanged"
}

/** A host key that a connection has accepted. */
export interface AcceptedKey {
  hostId: string
  fingerprint: string
  hostKeyType: string
  /** The host's entry already has this key. */
  wasStored?: boolean
}

export interface SessionEnd {
  exitStatus: number | null
  lost:
    | { kind: "timedOut" | "unreachable" | "reset" | "ended" | "other" }
    | { kind: "closedByHost"; message: string }
    | { kind: "refusedByHost"; request: "terminal" | "shell" }
    | null
  /** Why the connection was lost, as a sentence for the user. */
  why?: string
}

export interface LogFolder {
  path: string
  custom: boolean
  private: boolean
}

export type SqlValue = string | number | null

export interface SqlStatement {
  sql: string
  params: SqlValue[]
  method: "all" | "get" | "run"
}

export interface SqlResult {
  rows: Record<string, SqlValue>[]
  columns: string[]
  rowsAffected: number
  lastInsertRowid: number | null
}

/** What the page of another window asks of home. */
export interface HomeWish {
  lock?: true
  page?: "hosts" | "keys" | "forwards" | "agents" | "settings"
  /** What the panel shows. Without an id, it shows a form for a new item. The id of a backup is its path. */
  editing?: { kind: "host" | "folder" | "backup"; id: string | null; address?: string } | null
  /** The label of the window to send "host-saved" to. */
  waiting?: string
}
