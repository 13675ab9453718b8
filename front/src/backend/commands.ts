import type {
  CertificateMetadata,
  CertificateValidation,
  ConnectInput,
  EntryData,
  EntryLoadResult,
  EntrySummary,
  Folder,
  GeneratedKey,
  HostData,
  HostInfo,
  ImportedKey,
  KeyFormat,
  LocalVault,
  LogFolder,
  OsInfo,
  RememberedSession,
  Seal,
  SealedEntry,
  SecurityKey,
  SessionLog,
  SqlResult,
  SqlStatement,
  StartupState,
} from "./records"
import type { Agents } from "./agents"
import type { Backups } from "./backup"
import type { Files } from "./files"
import type { Forwards } from "./forwards"
import type { OpenSsh } from "./openssh"
import type { Updates } from "./updates"
import type { TerminalHistory, WindowOperations, Workspace } from "./workspace"

/** The back end's commands as their callers see them: the named arguments, and the answer. */
export interface Commands
  extends
    Vault,
    Entries,
    Hosts,
    Keys,
    Terminals,
    TerminalHistory,
    Files,
    Forwards,
    OpenSsh,
    Backups,
    Agents,
    Updates,
    Shell,
    WindowOperations,
    Workspace {}

interface Vault {
  /** "ready", "recovered_from_reset" or "degraded", with its quotation marks. */
  cache_init_device(): string
  /** Makes a new key to the vaults' database, if the keyring has lost the old one. */
  "cache.start_over"(): null
  /** Whether the desktop's keyring has kept the back end waiting for 2 seconds. */
  "keychain.is_awaited"(): boolean
  cache_execute_sql(args: SqlStatement): SqlResult
  cache_execute_sql_batch(args: { statements: SqlStatement[] }): SqlResult[]
  cache_get_local_startup_state(): StartupState
  cache_set_active_user_verified(args: { userId: string }): null
  cache_clear_active_user(): null
  /** Takes a vault off this computer, unless it's open or the one that was used last. */
  accounts_remove(args: { userId: string }): null
  cache_store_remembered_session(args: RememberedSession & { userId: string; createdAt: number }): null
  cache_load_remembered_session(args: { userId: string }): RememberedSession | null
  cache_delete_remembered_session(args: { userId: string }): null

  local_vault_list(): LocalVault[]
  km_local_vault_create(args: { input: { displayName?: string; password?: string } }): {
    userId: string
    recoveryKeyMnemonic: string
  }
  km_local_vault_unlock(args: { input: { userId: string; password?: string } }): null
  km_local_vault_restore_session(args: { userId: string }): { success: boolean; reason: string | null }
  km_local_vault_recover(args: {
    input: { userId: string; recoveryKeyMnemonic: string; newPassword?: string }
  }): null
  /** The first of these words that is in no recovery key. */
  "km.find_unknown_recovery_word"(args: { words: string }): string | null
  km_local_vault_confirm_recovery(args: { userId: string }): null
  km_local_vault_new_recovery_key(args: { userId: string; password?: string }): string
  km_local_vault_change_password(args: {
    input: { userId: string; currentPassword?: string; newPassword?: string }
  }): null
  /** Rejects unless this is the vault's password. */
  "vault.check_password"(args: { userId: string; password?: string }): null
  km_local_vault_rename(args: { userId: string; displayName: string | null }): null
  km_logout(): null
  /** Null when no vault is open. */
  km_is_logged_in(): boolean
  /** Fails when nobody is. */
  km_get_user_id(): string
  sek_store_session(args: { userId: string }): RememberedSession
  sek_disable_auto_unlock(args: { userId: string }): null
}

interface Entries {
  km_create_vault_entry(args: {
    payloadJson: string
    entryId: string
    expectedUserId: string
    personalWorkspaceId: string
  }): Seal
  vm_update_entry(args: {
    input: SealedEntry & { entryId: string; updatesJson: string; expectedUserId: string }
  }): Seal
  /** Seals an entry anew under another id, which nothing stores yet. */
  vm_reencrypt_entry(args: {
    input: Seal & {
      sourceEntryId: string
      newEntryId: string
      copyTitleStyle: "copySuffix"
      expectedUserId: string
      sourcePersonalWorkspaceId: string
      targetPersonalWorkspaceId: string
    }
  }): Seal
  vm_load_key_entries(args: { encryptedEntries: SealedEntry[]; skipParsing?: boolean }): EntryLoadResult[]
  vm_load_key_entry(args: { encryptedEntry: SealedEntry }): EntrySummary
  vm_load_identity_entries(args: { encryptedEntries: SealedEntry[] }): EntryLoadResult[]
  vm_load_identity_entry(args: { encryptedEntry: SealedEntry }): EntrySummary
  vm_get_entry_data(args: { entryId: string; includeSensitive: boolean }): EntryData
  vm_unload_entry(args: { entryId: string }): unknown
  folder_decrypt(args: { encryptedEntry: SealedEntry }): Folder
  /** All or nothing. */
  folder_decrypt_batch(args: { encryptedEntries: SealedEntry[] }): Folder[]
}

interface Hosts {
  /** Those that have been loaded. */
  host_list_cached(): HostInfo[]
  host_load(args: { encryptedHost: SealedEntry }): HostInfo
  /** Takes the host key at an address from what the back end trusts, and returns the ids of the hosts that had it. Their
   *  stored entries still have it. */
  host_forget_host_key(args: { hostname: string; port: number }): string[]
  host_unload(args: { hostId: string }): boolean
  host_get_data(args: { hostId: string; includePassword: boolean }): HostData
  host_update_and_encrypt(args: {
    hostId: string
    updatesJson: string
    personalWorkspaceId: string | null
  }): SealedEntry
}

interface Keys {
  ssh_detect_key_format(args: { content: string }): KeyFormat
  ssh_import_key(args: { content: string; passphrase?: string }): ImportedKey
  ssh_generate_keypair(args: {
    keyType: "ed25519" | "rsa"
    comment?: string
    passphrase?: string
  }): GeneratedKey
  ssh_validate_certificate(args: { certificate: string; publicKey: string }): CertificateValidation
  /** Gives a ZIP archive in base64. */
  vm_export_key_bundle(args: { entryId: string }): { data: string; filename: string }
  ssh_parse_certificate(args: { certificate: string }): CertificateMetadata
  /** The certificate that `ssh` would find beside a key file, if there is one. */
  ssh_check_companion_certificate(args: { keyFilePath: string }): { content: string } | null
  /** The security keys that are plugged in. */
  fido2_list_devices(): { path: string; name: string }[]
  /** Makes the pair inside a security key, which waits for a touch. Without a path the first one is taken. */
  fido2_generate_key(args: {
    options: { keyType: "sk-ed25519" | "sk-ecdsa"; comment?: string; devicePath?: string | undefined }
  }): SecurityKey
  /** Without a PIN the user gives up. */
  fido2_answer_pin_prompt(args: { promptId: string; pin?: string }): null
}

interface Terminals {
  ssh_connect_with_vault_entry(args: { input: ConnectInput }): string
  ssh_cancel_connection(args: { connectionId: string }): null
  ssh_confirm_fingerprint(args: { connectionId: string; questionId: string; accept: boolean }): null
  ssh_send_data(args: { sessionId: string; data: number[] }): null
  ssh_resize_terminal(args: { sessionId: string; cols: number; rows: number }): null
  ssh_ack_output(args: { sessionId: string; bytes: number }): null
  /** Drops the output that is kept to draw the terminal anew. */
  ssh_clear_session_history(args: { sessionId: string }): null
  /** As in a public key's file. */
  ssh_get_server_key(args: { sessionId: string }): string
  /** Asks the host itself. Null when its answer names no system. */
  ssh_detect_os(args: { sessionId: string }): OsInfo | null
  ssh_disconnect(args: { sessionId: string }): null
  ssh_session_logs(): SessionLog[]
  session_log_folder(): LogFolder
  session_log_choose_folder(): LogFolder | null
  session_log_reset_folder(): LogFolder
  session_log_open_folder(): null
}

interface FileDialog {
  title?: string
  /** Where it begins: a folder, or a file with the name that is proposed. */
  defaultPath?: string
  filters?: { name: string; extensions: string[] }[]
}

interface Shell {
  "store.get"(args: { file: string; key: string }): unknown
  "store.set"(args: { file: string; values: object }): null
  "window.show"(): null
  "window.minimize"(): null
  "window.toggle_maximize"(): null
  "window.close"(): null
  "window.start_dragging"(): null
  "window.is_maximized"(): boolean
  /** What the desktop draws for us in all windows: lists that open, file dialogs. Null: as the desktop is. */
  "window.set_dark"(args: { dark: boolean | null }): null
  "clipboard-manager.read_text"(): string
  "clipboard-manager.write_text"(args: { text: string }): null
  "opener.open_url"(args: { url: string }): null
  /** Gives a path, several if `multiple` says so, or null when nothing was chosen. */
  "dialog.open"(args: {
    options: FileDialog & { multiple?: boolean; directory?: boolean }
  }): string | string[] | null
  /** Gives the path to write to, or null when nothing was chosen. It writes nothing, and has asked before an old
   *  file is replaced. */
  "dialog.save"(args: { options: FileDialog }): string | null
}
