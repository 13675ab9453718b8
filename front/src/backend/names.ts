import type {
  ArchiveCapabilities,
  AutoBackupRunInput,
  Commands,
  FingerprintSaved,
  FingerprintUpdated,
  LocalVaultPassword,
  SqlBatchStatement,
  SshConnectInput,
  Tree,
} from "./contract"

// Shorter names, and narrower types, for what pages use of ./contract.
export type {
  ActivityEntry as Activity,
  AgentsSnapshot as AgentsState,
  AutoBackupStatus as BackupStatus,
  BackupImportResult as BackupImport,
  CreateTabConfig as NewTab,
  EncryptedEntry as SealedEntry,
  DecryptedFingerprint as SeenHostKey,
  KeyView as AgentKey,
  LocalVaultSummary as LocalVault,
  PinRequired as PinQuestion,
  RemoteEntry as FileEntry,
  SealedFields as Seal,
  SessionLogStatus as SessionLog,
  SftpSessionState as FileSession,
  SshHostInfo as HostInfo,
  TransferDirection as Direction,
  TunnelRecord as Tunnel,
  WatchInfo as WatchedCopy,
} from "./contract"

/** A host key that a connection has accepted. */
export type AcceptedKey = FingerprintUpdated & Partial<Pick<FingerprintSaved, "wasStored">>
export type PanePlacement = Parameters<Commands["session_place_pane"]>[0]["placement"]
/** The password of the open vault, which the user has just entered. */
export type VaultProof = { kind: "local" } & LocalVaultPassword
export type BackupContents = Pick<AutoBackupRunInput, "entries">
/** Identities to sign in with instead of the hosts' own credentials. */
export type Overrides = Pick<SshConnectInput, "overrideIdentityId" | "jumpOverrideIdentityIds">
/** What a column of the local database holds. */
export type SqlValue = string | number | null
export type SqlStatement = SqlBatchStatement & { params: SqlValue[] }
/** The hosts and folders as pages tell the back end about them, for its rules for agents. */
export type AgentsTree = Required<Tree>
/** What a host, or this computer, can do with archives. */
export type ArchiveAbilities = Pick<ArchiveCapabilities, Extract<keyof ArchiveCapabilities, `can${string}`>>
