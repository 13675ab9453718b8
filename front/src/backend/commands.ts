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
  /** Creates a new key for the vaults' database if the keyring has lost the old one. */
  "cache.start_over"(): null
  /** Whether the desktop's keyring has kept the back end waiting for 2 seconds. */
  "keychain.is_awaited"(): boolean
  cache_execute_sql(args: SqlStatement): SqlResult
  cache_execute_sql_batch(args: { statements: SqlStatement[] }): SqlResult[]
  cache_get_local_startup_state(): StartupState
  cache_set_active_user_verified(args: { userId: string }): null
  cache_clear_active_user(): null
  /** Deletes a vault from this computer, unless it's open or was used last. */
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
  /** Returns the first of these words that no recovery key can contain. */
  "km.find_unknown_recovery_word"(args: { words: string }): string | null
  km_local_vault_confirm_recovery(args: { userId: string }): null
  km_local_vault_new_recovery_key(args: { userId: string; password?: string }): string
  /** The new recovery key that is to be saved, as long as neither of the other two commands was called. */
  "vault.unsaved_recovery_key"(args: { userId: string }): string | null
  "vault.forget_recovery_key"(args: { userId: string }): null
  km_local_vault_change_password(args: {
    input: { userId: string; currentPassword?: string; newPassword?: string }
  }): null
  /** Rejects unless this is the vault's password. */
  "vault.check_password"(args: { userId: string; password?: string }): null
  km_local_vault_rename(args: { userId: string; displayName: string | null }): null
  km_logout(): null
  /** Null when no vault is open. */
  km_is_logged_in(): boolean
  /** Rejects when no vault is open. */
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
  /** Seals a copy of an entry under another id. The copy isn't stored yet. */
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
  /** Rejects if any of them can't be opened. */
  folder_decrypt_batch(args: { encryptedEntries: SealedEntry[] }): Folder[]
}

interface Hosts {
  /** Returns the hosts that have been loaded. */
  host_list_cached(): HostInfo[]
  host_load(args: { encryptedHost: SealedEntry }): HostInfo
  /** Stops trusting the host key of an address, and returns the ids of the hosts that had it. Their stored entries
   *  still contain it. */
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
  /** Returns a ZIP archive in base64. */
  vm_export_key_bundle(args: { entryId: string }): { data: string; filename: string }
  ssh_parse_certificate(args: { certificate: string }): CertificateMetadata
  /** The certificate that `ssh` would find beside a key file, if there is one. */
  ssh_check_companion_certificate(args: { keyFilePath: string }): { content: string } | null
  /** The security keys that are plugged in. */
  fido2_list_devices(): { path: string; name: string }[]
  /** Generates a key pair on a security key, which waits for a touch. Without a path, uses the first security key. */
  fido2_generate_key(args: {
    options: { keyType: "sk-ed25519" | "sk-ecdsa"; comment?: string; devicePath?: string | undefined }
  }): SecurityKey
  /** Without a PIN, cancels the request. */
  fido2_answer_pin_prompt(args: { promptId: string; pin?: string }): null
}

interface Terminals {
  ssh_connect_with_vault_entry(args: { input: ConnectInput }): string
  ssh_cancel_connection(args: { connectionId: string }): null
  ssh_confirm_fingerprint(args: { connectionId: string; questionId: string; accept: boolean }): null
  ssh_send_data(args: { sessionId: string; data: number[] }): null
  ssh_resize_terminal(args: { sessionId: string; cols: number; rows: number }): null
  ssh_ack_output(args: { sessionId: string; bytes: number }): null
  /** Deletes the saved output from which a terminal is redrawn. */
  ssh_clear_session_history(args: { sessionId: string }): null
  /** Returns the host key as a line of a public key file. */
  ssh_get_server_key(args: { sessionId: string }): string
  /** Asks the host. Returns null if its response doesn't name a system. */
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
  /** Where the dialog opens: a folder, or a path that ends in the suggested file name. */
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
  /** Chooses dark or light for what the desktop draws in all windows, such as file dialogs. Null follows the
   *  desktop. */
  "window.set_dark"(args: { dark: boolean | null }): null
  "clipboard-manager.read_text"(): string
  "clipboard-manager.write_text"(args: { text: string }): null
  "opener.open_url"(args: { url: string }): null
  /** Returns a path, or several with `multiple`. Returns null if the user cancels. */
  "dialog.open"(args: {
    options: FileDialog & { multiple?: boolean; directory?: boolean }
  }): string | string[] | null
  /** Returns the path to write to, or null if the user cancels. Writes nothing; the user has already agreed to replace
   *  an existing file. */
  "dialog.save"(args: { options: FileDialog }): string | null
}
