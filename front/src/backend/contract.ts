// What pages and the back end exchange. The back end writes this file: see tests/app/contract_test.cpp.

export interface Commands {
  accounts_list(): AccountListEntry[]
  accounts_record(args: { userId: string; authUrl: string; serverMode: ServerMode; selfHostedUrl?: string | null; profile: AccountProfileInput }): null
  /** Deletes an account or a vault from this computer, unless it's open or was used last. */
  accounts_remove(args: { userId: string }): null
  /** Must be called when an agent's terminal needs the user to sign in. */
  "agents.ask_to_sign_in"(args: { requestId: string; tabId: string }): null
  /** Must be called when the user closes a request that has ended. Otherwise its agent could cover the page by
   *  sending and cancelling one after another. */
  "agents.dismiss_request"(args: { agentId: string }): AgentsSnapshot
  /** Returns which older entries are missing, if there are any. */
  "agents.removed_activity"(): RemovedActivity | null
  /** Confirms what agents may do on hosts that are new in a shared folder, or that have moved. Returns those
   *  that weren't confirmed before. */
  agents_acknowledge_hosts(args: { hostIds: string[] }): string[]
  agents_answer_approval(args: { id: string; answer: ApprovalAnswer }): null
  agents_answer_password(args: { id: string; password: string }): null
  /** Returns false if the back end no longer waits for the answer. */
  agents_bridge_answer(args: { requestId: string; value?: unknown | null; error?: string | null }): boolean
  agents_clear_activity(args: { expectedUserId: string }): null
  agents_create_key(args: { name: string }): CreatedKey
  /** The first call after each unlock starts the server for agents, if they are turned on. */
  agents_get_state(): AgentsSnapshot
  /** Returns the oldest first. */
  agents_list_activity(): ActivityEntry[]
  agents_normalize_rule(args: { rule: string }): string
  agents_revoke_key(args: { id: string }): AgentsSnapshot
  agents_set_enabled(args: { enabled: boolean }): AgentsSnapshot
  agents_set_folder_grant(args: { folderId: string; grant?: FolderGrantInput | null }): AgentsSnapshot
  agents_set_host_blocked(args: { hostId: string; blocked: boolean }): AgentsSnapshot
  /** Null stops sharing the host directly. A shared folder still applies. */
  agents_set_host_share(args: { hostId: string; share?: HostShareInput | null }): AgentsSnapshot
  agents_set_port(args: { port: number }): AgentsSnapshot
  agents_set_team_policy(args: { teams: TeamAgentPolicy[] }): null
  agents_set_tree(args: { tree: Tree }): null
  agents_terminal_info(args: { sessionId: string }): AgentTerminalInfo | null
  /** From now on the agent can neither type in the terminal nor read it. If it has lost its access before, the
   *  terminal no longer counts as used by it. */
  agents_terminal_take_over(args: { sessionId: string }): boolean
  /** Ends what agents are doing on hosts that now have another address, way, user or team. There they may only
   *  ask until the user confirms what they were allowed before. */
  agents_update_labels(args: { labels: Record<string, HostLabelInput> }): null
  "app.name"(): string
  "app.supports_multiple_windows"(): boolean
  "app.version"(): string
  /** Stops listing the contents of an archive on a host, or on this computer. That then fails as cancelled. */
  "archive.stop_listing"(args: { sessionId?: string | null; archivePath: PagePath }): null
  /** For a user whose keyring has lost the key to the database. The database is set aside when it is opened
   *  next. */
  "cache.start_over"(): null
  /** Returns where the previous database is, if this device couldn't read it and has begun a new one. */
  "cache.unreadable_database"(): string | null
  cache_apply_full_sync_snapshot(args: { snapshot: FullSyncSnapshotPayload }): FullSyncSnapshotResult
  cache_clear_active_user(): null
  cache_delete_offline_session(args: { userId: string }): null
  cache_delete_remembered_session(args: { userId: string }): null
  cache_execute_sql(args: { sql: string; params: unknown[]; method: SqlMethod }): SqlResult
  cache_execute_sql_batch(args: { statements: SqlBatchStatement[] }): SqlResult[]
  cache_get_active_user_id(): string | null
  cache_get_device_id(): string
  cache_get_local_startup_state(): LocalStartupState
  cache_init(args: { userId: string }): '"ready"' | '"recovered_from_reset"' | '"degraded"'
  /** Returns the status as JSON text: pages expect the word with its quotes. */
  cache_init_device(): '"ready"' | '"recovered_from_reset"' | '"degraded"'
  cache_is_initialized(): boolean
  cache_load_local_user_state(args: { userId: string }): LocalUserState | null
  cache_load_offline_session(args: { userId: string }): string | null
  cache_load_remembered_session(args: { userId: string }): RememberedSession | null
  cache_lookup_user_id_by_email(args: { email: string }): string | null
  cache_set_active_user_pending(args: { userId: string }): null
  cache_set_active_user_verified(args: { userId: string }): null
  cache_store_local_user_state(args: { userId: string; selectedTeamIdsJson?: string | null; lastTeamId?: string | null }): null
  cache_store_offline_session(args: { userId: string; email: string; displayName?: string | null; snapshotJson: string; expiresAt: number; lastRefreshedAt: number; createdAt: number }): null
  cache_store_remembered_session(args: { userId: string; encryptedDekLocal: string; sekNonce: string; dekVersion: number; createdAt: number }): null
  cache_try_restore_local_session(): OfflineRestoreResult
  cache_try_restore_local_session_for_user(args: { userId: string }): OfflineRestoreResult
  cache_wipe_local_data(args?: { userId?: string | null }): boolean
  "clipboard-manager.read_text"(): string
  /** Copies a secret. Clipboard managers are asked not to save it, and locking the vault removes it. */
  "clipboard-manager.write_secret"(args: { text: string }): null
  "clipboard-manager.write_text"(args: { text: string }): null
  /** Closes a detached window whose last tab is gone, without asking. When the user closes a window, call
   *  "window.close". */
  close_detached_window(): null
  /** Sends a request to the release service. Returns every response, whatever its status. */
  cloud_fetch(args: { url: string; method: string; headers?: Record<string, string> | null; body?: string | null; userId?: string | null }): ProxyResponse
  /** Opens the window that `session_create_window` has created, whose id is passed as `tabId`. The title stays
   *  until the page sets its own. */
  create_detached_window(args: { tabId: string; backgroundColor?: Colour | null; title?: string | null }): string
  create_detached_window_at_position(args: { input: DetachedWindowInput }): null
  /** Returns a list, since some systems pass several links at once; null if there was none. */
  "deep-link.get_current"(): string[] | null
  /** Proves this device to a server of the signed-in account. */
  device_attest(args: { server: string; expectedUserId: string }): AttestationAnswer
  /** Returns the pressed button's text, or null if the user closed the message. */
  "dialog.message"(args: { options: MessageOptions }): string | null
  /** Returns a path, an array of paths if the page asked for several, or null. */
  "dialog.open"(args: { options: DialogOptions }): string | string[] | null
  /** Returns the path to write to, or null if the user cancels. Writes nothing; the user has already agreed to
   *  replace an existing file. */
  "dialog.save"(args: { options: DialogOptions }): string | null
  /** Stops dragging. The tab stays in its new window. */
  drag_cancel(): null
  /** Returns the new window's id. */
  drag_detach_tab(args: { input: DetachTabInput }): string
  /** Says what a drop would do now. Only counts from the window whose panes the tab is over. */
  drag_set_pane_placement(args?: { placement?: ({ kind: "beside" } & Beside) | ({ kind: "edge" } & Edge) | ({ kind: "swap" } & Swap) | null }): null
  /** Starts to drag a tab out of its window. While the tab is over its own window, the page moves it itself.
   *  When it leaves the window, or another one covers the place, the page calls `drag_detach_tab`. The back end
   *  then follows the pointer until the button is released, and sends "drag-end". A window's only tab drags the
   *  whole window: for that, the page calls `drag_start` with `singleTabWindow` and nothing else. Where the
   *  pointer can't be followed (on Wayland without X11), the new window opens immediately, and the desktop
   *  places it. */
  drag_start(args: { tabId: string; fromWindowId?: string | null; cursorX: number; cursorY: number; grabOffsetX: number; singleTabWindow: boolean; tabOffsetX?: number | null; tabOffsetY?: number | null }): null
  "event.emit"(args: { event: string; payload?: unknown | null }): null
  /** Sends an event to the page of the window with this label, which receives it like an event of the back end. */
  "event.emit_to"(args: { target: string; event: string; payload?: unknown | null }): null
  "event.listen"(args: { event: string }): null
  "event.unlisten"(args: { event: string }): null
  /** Without a PIN, cancels the request. */
  fido2_answer_pin_prompt(args: { promptId: string; pin?: string | null }): null
  fido2_check_pin_required(args: { devicePath: string }): boolean
  /** Generates a key pair on a security key, which waits for a touch. */
  fido2_generate_key(args: { options: Fido2KeyGenOptions }): Fido2Key
  /** Returns the security keys that are plugged in. */
  fido2_list_devices(): Fido2Device[]
  fido2_verify_pin(args: { devicePath: string; pin: string }): null
  finalize_detached_window(args: { windowId: string }): null
  fingerprint_clear_all(): null
  fingerprint_encrypt(args: { input: FingerprintEncryptInput }): EncryptedFingerprintRecord
  fingerprint_get(args: { hostname: string; port: number; teamId?: string | null }): DecryptedFingerprint | null
  /** Returns the value under which the database stores the host key of an address. */
  fingerprint_hostname_hash(args: { hostname: string; port: number; teamId?: string | null; expectedUserId: string }): string
  fingerprint_list_all(): DecryptedFingerprint[]
  /** Loads a row of the database, so that `fingerprint_get` finds it. */
  fingerprint_load(args: { record: EncryptedFingerprintRecordInput }): null
  fingerprint_remove(args: { id: string }): null
  /** The lookup value for a team's record that a page is about to write, from what the record itself seals. */
  fingerprint_team_write_hostname_hash(args: { teamId: string; encryptedCek: string; cekNonce: string; encryptedPayload: string; payloadNonce: string; payloadAad: string; expectedUserId: string }): string
  focus_detached_window(args: { windowId: string }): null
  folder_decrypt(args: { encryptedEntry: EncryptedEntryInput }): FolderSummary
  /** Fails if any of the folders can't be opened. */
  folder_decrypt_batch(args: { encryptedEntries: EncryptedEntryInput[] }): FolderSummary[]
  generate_random_bytes(args: { length: ByteCount }): number[]
  /** Returns the window that the user sees at a position. Pages ask this often while something is dragged. */
  get_window_at_position(args: { x: number; y: number; excludeWindowId?: string | null }): WindowAtPosition
  hide_detached_window(args: { windowId: string }): null
  /** Signs in to this host as this identity with a typed password, until the vault is locked. Other hosts don't
   *  get it. Null forgets it. Without an identity, `identityId` is empty. */
  "host.type_password"(args: { hostId: string; identityId: string; password?: string | null }): null
  /** Returns the password that was typed for this host and this identity. */
  "host.typed_password"(args: { hostId: string; identityId: string }): string | null
  host_clear_all(): null
  /** Stops trusting the host key of an address, on this device and in all personal hosts. Returns the ids of
   *  the hosts that had it. Their stored entries still contain it. Behind jump hosts, the same address is
   *  another server: only those of the host with the id `hostId` count, and none without an id. */
  host_forget_host_key(args: { hostname: string; port: number; hostId?: string | null }): string[]
  host_get_data(args: { hostId: string; includePassword: boolean }): SshHostData
  host_get_encrypted(args: { hostId: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }): EncryptedEntry
  /** Returns the hosts that have been loaded. */
  host_list_cached(): SshHostInfo[]
  host_load(args: { encryptedHost: EncryptedEntryInput }): SshHostInfo
  host_unload(args: { hostId: string }): boolean
  host_update_and_encrypt(args: { hostId: string; updatesJson: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }): EncryptedEntry
  /** Opens an entry that isn't stored, without its secrets. */
  inspect_parked_payload(args: { entityType: ParkedType; entityId: string; payload: string; teamId?: string | null }): InspectedPayload
  /** Whether the desktop's keyring has kept the back end waiting for 2 seconds. */
  "keychain.is_awaited"(): boolean
  keychain_delete_token(args: { userId: string }): null
  keychain_has_token(args: { userId: string }): boolean
  /** Returns the first word that isn't a recovery word, so that the page can mark it while the user types.
   *  Whether the words open a vault is checked elsewhere. */
  "km.find_unknown_recovery_word"(args: { words: string }): string | null
  /** Whether the words are a recovery key, of any vault. Otherwise a word is missing, wrong or in the wrong
   *  place. */
  "km.is_recovery_key"(args: { words: string }): boolean
  km_accept_team_invite(args: { input: AcceptTeamInviteInput }): AcceptedTeamInvite
  km_bound_recovery_proof_public_key(args: { userId: string }): BoundRecoveryProofKey
  km_create_team_invite_blob(args: { input: CreateInviteBlobInput }): TeamInviteBlob
  km_create_vault_entry(args: { payloadJson: string; entryId: string; expectedUserId: string; personalWorkspaceId?: string | null }): SealedFields
  km_generate_recovery_key(args?: { current?: CurrentSecretProof | null; setupFlowId?: string | null }): RecoveryKeyResult
  km_generate_signing_keypair(args?: { expectedUserId?: string | null }): CryptoGeneratedKeyPair
  km_generate_x25519_keypair(args?: { expectedUserId?: string | null }): CryptoGeneratedKeyPair
  km_get_dek_version(): number
  km_get_user_id(): string
  km_is_logged_in(): boolean
  km_kt_adopt_audited(args: { userId: string; token: string }): number | null
  km_kt_audit_progress(args: { userId: string }): AuditProgress | null
  km_kt_log_pinned(args: { userId: string }): boolean
  km_kt_pin_self_hosted(args: { userId: string; announced?: unknown | null }): PinOutcome
  km_kt_promise_audit(args: { userId: string; person: string; answer?: unknown | null }): (({ outcome: "notChecked" }) | ({ outcome: "kept" } & PromiseKept) | ({ outcome: "waiting" }) | ({ outcome: "broken" } & PromiseBroken))[]
  km_kt_promises(args: { userId: string }): PromisedPerson[]
  km_kt_self_audit(args: { userId: string; encryptedX25519PrivateKey: string; x25519PrivateKeyNonce: string; answer?: unknown | null }): ({ outcome: "notChecked" }) | ({ outcome: "clean" } & Clean) | ({ outcome: "foreign" } & Foreign) | ({ outcome: "unproven" } & Unproven) | ({ outcome: "deferred" })
  km_kt_self_audit_from(args: { userId: string }): number | null
  km_local_vault_authorize_upgrade(args: { userId: string; flowId: string; password: string }): null
  km_local_vault_change_password(args: { input: LocalVaultChangePasswordInput }): null
  km_local_vault_confirm_recovery(args: { userId: string }): null
  km_local_vault_create(args: { input: LocalVaultCreateInput }): LocalVaultCreated
  /** Deletes the local vault after the account was recorded with its server. */
  km_local_vault_finish_upgrade(args: { userId: string }): null
  km_local_vault_new_recovery_key(args: { userId: string; password?: string | null }): string
  km_local_vault_prepare_upgrade(args: { userId: string; flowId: string; dekVersion: number }): LocalVaultUpgradeBundle
  km_local_vault_recover(args: { input: LocalVaultRecoverInput }): null
  km_local_vault_rename(args: { userId: string; displayName?: string | null }): null
  km_local_vault_restore_session(args: { userId: string }): LocalVaultRestoreResult
  /** Whether the server's encryption data opens to the data key of the open vault. */
  km_local_vault_server_matches(args: { userId: string; flowId: string; encryptedDek: string; dekNonce: string; dekVersion: number }): boolean
  km_local_vault_unlock(args: { input: LocalVaultUnlockInput }): null
  km_login_with_export_key(args: { exportKey: string; encryptionData: UserEncryptionData; userId: string }): null
  km_login_with_pending_export_key(args: { flowId: string; encryptionData: UserEncryptionData; userId: string }): null
  km_logout(args?: { keepExportKeyFlowId?: string | null }): null
  km_recover_dek_into_pending(args: { flowId: string; recoveryKeyMnemonic: string; recoveryBlob: number[]; recoveryNonce: number[] }): null
  km_recovery_proof_public_key(args: { userId: string }): string
  km_rewrap_dek_with_export_key(args: { newExportKey: string; current: CurrentSecretProof }): WrappedDekRecord
  km_rewrap_dek_with_pending_export_key(args: { flowId: string; userId: string; dekVersion: number }): WrappedDekRecord
  km_safety_adopt_marks(args: { userId: string; marks: SafetyMarkInput[] }): number
  km_safety_marks(args: { userId: string }): SafetyMark[]
  km_safety_number_clear(args: { userId: string; person: string }): null
  km_safety_number_verify(args: { userId: string; person: ServedPerson; safetyNumber: string }): ({ state: "ready" } & SafetyNumberReady) | ({ state: "noList" } & SafetyNumberNoList) | ({ state: "refused" } & SafetyNumberRefused)
  km_safety_numbers(args: { userId: string; people: ServedPerson[] }): (({ state: "ready" } & SafetyNumberReady) | ({ state: "noList" } & SafetyNumberNoList) | ({ state: "refused" } & SafetyNumberRefused))[]
  km_set_signing_key(args: { encryptedSigningKey: string; signingKeyNonce: string; signingPublicKey?: string | null; expectedUserId?: string | null }): null
  km_setup_encryption_with_pending_export_key(args: { flowId: string; userId: string; dekVersion: number }): WrappedDekRecord
  km_sign_entry(args: { entryId: string; userId: string; cekVersion: string; encryptedCek: string; cekNonce: string; encryptedPayload: string; payloadNonce: string; payloadAad: string }): string
  km_sign_recovery_proof(args: { userId: string; purpose: string; challenge: string }): string
  km_sign_recovery_proof_pending(args: { flowId: string; userId: string; purpose: string; challenge: string }): string
  km_signed_key_list(args: { userId: string; encryptedX25519PrivateKey: string; x25519PrivateKeyNonce: string }): SignedKeyList
  /** Whether `local.trash` can be used for this file. Otherwise, it can only be deleted for good. */
  "local.has_trash"(args: { path: PagePath }): boolean
  "local.read_link"(args: { path: PagePath }): PagePath
  /** Stops the deletions of these paths, which then fail as cancelled. */
  "local.stop_deleting"(args: { paths: PagePath[] }): null
  /** Moves a file or a folder to the desktop's trash. */
  "local.trash"(args: { path: PagePath }): null
  local_canonicalize(args: { path: PagePath }): PagePath
  local_create_archive(args: { baseDir: PagePath; sourceNames: PagePath[]; outputName: PagePath; format: ArchiveFormat }): null
  local_create_dir(args: { path: PagePath }): null
  local_create_file(args: { path: PagePath }): null
  local_delete(args: { path: PagePath }): null
  local_extract_archive(args: { archivePath: PagePath; destinationDir: PagePath }): null
  /** Returns the home folder if there is no downloads folder. */
  local_get_downloads_dir(): PagePath
  local_get_drives(): Drive[]
  local_get_home_dir(): PagePath
  local_get_path_info(args: { path: PagePath }): RemoteEntry | null
  local_list_archive_contents(args: { archivePath: PagePath }): ArchiveEntry[]
  local_list_dir(args: { path: PagePath }): RemoteListing
  local_read_text_file(args: { path: PagePath }): string
  local_rename(args: { from: PagePath; to: PagePath }): null
  local_vault_list(): LocalVaultSummary[]
  /** Permissions are a number such as 0o600. Without them, an existing file keeps its own. */
  local_write_text_file(args: { path: PagePath; content: string; permissions?: number | null }): null
  "log.log"(args: { level: LogLevel; message: string }): null
  "notification.is_permission_granted"(): boolean
  open_file_editor_window(args: { windowId: string; sourceX?: number | null; sourceY?: number | null; sourceWidth?: number | null; sourceHeight?: number | null; backgroundColor?: Colour | null }): null
  "opener.open_url"(args: { url: string }): null
  "opener.reveal_item_in_dir"(args: { path: string }): null
  /** Returns the last part without `extension`, if it ends with that. */
  "path.basename"(args: { path: string; extension?: string | null }): string
  "path.dirname"(args: { path: string }): string
  /** Returns the extension without its dot. Hidden files such as ".profile" have none. */
  "path.extname"(args: { path: string }): string
  "path.is_absolute"(args: { path: string }): boolean
  /** Appends each path to the former ones, even if it begins with a slash. */
  "path.join"(args: { paths: string[] }): string
  /** Resolves "." and "..", and removes superfluous slashes. */
  "path.normalize"(args: { path: string }): string
  /** Returns the absolute path that a shell reaches by changing to each of these in turn. */
  "path.resolve"(args: { paths: string[] }): string
  "path.resolve_directory"(args: { directory: Directory; path?: string | null }): string
  pending_export_key_clear(args: { flowId: string }): null
  pending_export_key_clear_all(): null
  pending_export_key_clear_all_except(args: { flowId: string }): null
  pending_export_key_store(args: { flowId: string; exportKey: string }): null
  /** Quits the program normally. The process ends with `code`, or 0. */
  "process.exit"(args?: { code?: number | null }): null
  /** Quits the program normally and starts its file again, which may be another version by then. */
  "process.restart"(): null
  sek_clear_session(args: { userId: string }): null
  sek_disable_auto_unlock(args: { userId: string }): null
  sek_store_session(args: { userId: string }): SekSession
  selfhosted_fetch(args: { url: string; method: string; headers?: Record<string, string> | null; body?: string | null; userId?: string | null }): ProxyResponse
  /** Changes a tab, if it's still open. Missing members stay as they are, also those of the metadata. Null
   *  clears one of these. */
  "session.change_tab"(args: { tabId: string; updates: TabUpdates; metadata: TabMetadataInput }): null
  /** Closes a pane, or a tab that isn't split, and ends the sessions that nothing else shows. */
  "session.end_pane"(args: { tabId: string }): null
  /** Closes a tab with all its panes, and ends the sessions that nothing else shows. */
  "session.end_tab"(args: { tabId: string }): null
  /** Call it when the keyboard goes to a pane of a split tab. Pages that show the tab later begin with this
   *  pane. */
  "session.use_pane"(args: { tabId: string }): null
  /** Adds a piece to the unsaved content. */
  session_add_unsaved(args: { tabId: string; piece: string }): null
  session_close_pane(args: { tabId: string }): null
  /** Closes a split tab with all its panes. Their sessions stay open. */
  session_close_tab(args: { tabId: string }): null
  session_close_window(args: { windowId: string }): null
  /** The new tab becomes active only if the window has no active tab. */
  session_create_tab(args: { windowId?: string | null; config: CreateTabConfig }): SessionTab
  session_create_window(args?: { windowType?: WindowType | null }): string
  session_get_state(): SessionState
  session_get_tab(args: { tabId: string }): SessionTab | null
  session_get_unsaved(args: { tabId: string }): string[]
  session_get_window(args?: { windowId?: string | null }): SessionWindow
  session_get_window_tabs(args?: { windowId?: string | null }): SessionTab[]
  /** Keeps a tab's unsaved content for the next page that shows the tab, after a reload or a move to another
   *  window. The back end keeps it in memory until the tab is closed. Call it without pieces once everything is
   *  saved. */
  session_keep_unsaved(args: { tabId: string; pieces: string[] }): null
  session_log_choose_folder(): SessionLogFolder | null
  session_log_folder(): SessionLogFolder
  session_log_open_folder(): null
  session_log_reset_folder(): SessionLogFolder
  session_move_pane_to_tab(args: { tabId: string; toWindowId?: string | null; index?: number | null }): null
  session_move_tab(args: { tabId: string; toWindowId?: string | null; index?: number | null }): null
  session_place_pane(args: { tabId: string; placement: ({ kind: "beside" } & Beside) | ({ kind: "edge" } & Edge) | ({ kind: "swap" } & Swap) }): null
  /** Call it after each change of the window's size or tabs. The back end knows the window's position itself. */
  session_register_window_bounds(args: { windowId?: string | null; bounds: WindowBounds }): null
  session_reorder_tab(args: { windowId?: string | null; tabId: string; newIndex: number }): null
  session_set_active_tab(args?: { windowId?: string | null; tabId?: string | null }): null
  session_set_pane_broadcast(args: { tabId: string; enabled: boolean }): null
  session_set_pane_name(args: { tabId: string; name?: string | null }): null
  session_set_pane_ratio(args: { tabId: string; splitId: string; ratio: number }): null
  session_set_window_type(args: { windowId?: string | null; windowType: WindowType }): null
  session_split_pane(args: { tabId: string; orientation: SplitOrientation; newFirst?: boolean | null; config: CreateTabConfig }): SessionTab
  session_update_tab(args: { tabId: string; updates: TabUpdates }): SessionTab
  settings_decrypt(args: { record: EncryptedSettingsRecord; expectedUserId: string }): string
  /** Called when the user has confirmed the key of a session's host: see `PasswordRequired`. */
  "sftp.confirm_host_key"(args: { sessionId: string; fingerprint: string }): null
  /** Queues many files, which goes on if the page closes. Returns the positions of those that aren't queued;
   *  the command for a single file says why. */
  "sftp.enqueue_files"(args: { sessionId: string; direction: TransferDirection; files: FileToCopy[] }): number[]
  /** Returns the hosts' files of which a vault, even a locked one, has edited copies that weren't uploaded.
   *  accounts_remove deletes them. */
  "sftp.list_unsaved_copies"(args: { userId: string }): PagePath[]
  /** Returns the target as the link names it. */
  "sftp.read_link"(args: { sessionId: string; path: PagePath }): PagePath
  /** Stops the session's deletions, except those of root, which are scripts on the host. They fail as
   *  cancelled. */
  "sftp.stop_deleting"(args: { sessionId: string }): null
  /** Stops fetching a file for a program. `sftp_open_with_external` then fails as cancelled. */
  "sftp.stop_opening"(args: { sessionId: string; remotePath: PagePath }): null
  sftp_archive_probe_capabilities(args: { sessionId: string }): ArchiveCapabilities
  /** With a folder's id, applies to all of its files. */
  sftp_cancel_job(args: { jobId: string }): null
  /** Follows links. Returns null if there is nothing at the path that the user may see. */
  sftp_check_exists(args: { sessionId: string; path: PagePath }): RemoteEntry | null
  /** Changes those permissions that are in `mask`, or all of them without it. `listedUid` is the entry's `uid`.
   *  As root, fails if the file has had another owner since it was listed. */
  sftp_chmod(args: { sessionId: string; path: PagePath; mode: number; listedUid?: number | null; mask?: number | null }): null
  sftp_clear_finished_jobs(args: { sessionId: string }): null
  sftp_close_session(args: { sessionId: string }): null
  sftp_create_archive(args: { sessionId: string; baseDir: PagePath; sourceNames: PagePath[]; outputName: PagePath; format: ArchiveFormat }): null
  sftp_create_file(args: { sessionId: string; path: PagePath }): null
  sftp_delete(args: { sessionId: string; path: PagePath }): null
  sftp_disable_elevation(args: { sessionId: string }): SftpSessionState
  sftp_enable_elevation(args: { sessionId: string; password?: string | null; account?: string | null }): ({ status: "elevated" } & Elevated) | ({ status: "passwordRequired" } & PasswordRequired) | ({ status: "wrongPassword" })
  /** With `partsMayFail`, copies the rest if parts of the folder can't be copied. Each of those becomes a
   *  failed job. */
  sftp_enqueue_directory_download(args: { sessionId: string; remotePath: PagePath; localPath: PagePath; partsMayFail?: boolean | null }): TransferBatch
  /** With `partsMayFail`, copies the rest if parts of the folder can't be copied. Each of those becomes a
   *  failed job. */
  sftp_enqueue_directory_upload(args: { sessionId: string; localPath: PagePath; remotePath: PagePath; partsMayFail?: boolean | null }): TransferBatch
  sftp_enqueue_download(args: { sessionId: string; remotePath: PagePath; localPath: PagePath; parentBatchId?: string | null }): string
  sftp_enqueue_upload(args: { sessionId: string; localPath: PagePath; remotePath: PagePath; parentBatchId?: string | null; conflictPolicy?: ConflictPolicy | null }): string
  sftp_extract_archive(args: { sessionId: string; archivePath: PagePath; destinationDir: PagePath }): null
  sftp_get_job_conflict(args: { jobId: string }): TransferConflict | null
  /** Returns the folder that the session started in. */
  sftp_get_session_state(args: { sessionId: string }): PagePath
  sftp_list_archive_contents(args: { sessionId: string; archivePath: PagePath }): ArchiveEntry[]
  sftp_list_dir(args: { sessionId: string; path: PagePath }): RemoteListing
  sftp_list_file_watchers(args: { sessionId: string }): WatchInfo[]
  sftp_list_jobs(args: { sessionId: string }): TransferJob[]
  sftp_list_transfer_batches(args: { sessionId: string }): TransferBatch[]
  sftp_mkdir(args: { sessionId: string; path: PagePath }): null
  /** With the id of a session whose connection was lost, connects that session again. With the id of a terminal
   *  on the same host, starts in the folder that its shell is in. */
  sftp_open_session(args: { input: SftpOpenSessionInput }): SftpSessionState
  /** Opens a local copy in a program. The back end never uploads it: see "sftp://file-watcher-changed". */
  sftp_open_with_external(args: { sessionId: string; remotePath: PagePath; programPath: PagePath }): WatchInfo
  sftp_pause_job(args: { jobId: string }): null
  /** Reads text of at most 5 MiB. */
  sftp_read_file(args: { sessionId: string; path: PagePath }): string
  sftp_rename(args: { sessionId: string; from: PagePath; to: PagePath }): null
  /** With `wholeBatch`, the policy also applies to the rest of the job's folder. */
  sftp_resolve_conflict(args: { jobId: string; policy: ConflictPolicy; wholeBatch?: boolean | null }): null
  /** With a folder's id, applies to all of its files. */
  sftp_resume_job(args: { jobId: string }): null
  /** With a folder's id, applies to all of its files. */
  sftp_retry_job(args: { jobId: string }): null
  sftp_set_current_directory(args: { sessionId: string; path: PagePath }): null
  sftp_stop_file_watcher(args: { watchId: string }): null
  sftp_write_file(args: { sessionId: string; path: PagePath; content: string }): null
  /** Replaces the copy's content without an event. */
  sftp_write_watched_file(args: { watchId: string; content: string }): null
  /** Opens an entry that another account shares, so that it can be used like the account's own. */
  share_load_entry(args: { input: LoadSharedInput }): unknown
  /** Remembers a list as the latest one. Older ones are rejected from now on. */
  share_note_list(args: { input: NoteShareListInput }): null
  share_open_received(args: { input: OpenReceivedInput }): ReceivedCek
  /** Seals an entry's new key for everyone it is shared with. Recipients whose key can't be confirmed now stay
   *  in the list and get it later. */
  share_rewrap(args: { input: RewrapInput }): RewrapResult
  share_seal_for_recipient(args: { input: SealForRecipientInput }): SealForRecipientResult
  share_sign_list(args: { input: SignShareListInput }): SignedList
  show_detached_window(args: { windowId: string }): null
  show_main_window(): null
  spare_window_ready(): null
  ssh_ack_output(args: { sessionId: string; bytes: number }): null
  ssh_cancel_connection(args: { connectionId: string }): null
  /** Returns the certificate that OpenSSH would find beside a key file, if there is one. */
  ssh_check_companion_certificate(args: { keyFilePath: string }): CompanionCertificate | null
  /** Deletes the saved output from which a terminal is redrawn. */
  ssh_clear_session_history(args: { sessionId: string }): null
  ssh_config_export(args: { input: SshConfigExportInput }): ConfigExport
  /** Without a path, reads the user's own configuration. */
  ssh_config_scan(args?: { path?: string | null }): ConfigScan
  /** Creates a vault entry from a key file. The page stores it. */
  ssh_config_seal_key(args: { input: SealKeyInput }): SealedKeyEntry
  ssh_confirm_fingerprint(args: { connectionId: string; accept: boolean; hostId?: string | null; questionId?: string | null }): null
  ssh_connect_with_vault_entry(args: { input: SshConnectInput }): string
  ssh_detect_key_format(args: { content: string }): KeyFormatFound
  /** Asks the host. Returns null if its response doesn't name a system. With `carefully`, fails for hosts that
   *  might end the session because of that. */
  ssh_detect_os(args: { sessionId: string; carefully?: boolean | null }): OsInfo | null
  /** Ends a session, or forgets one that has ended. */
  ssh_disconnect(args: { sessionId: string }): null
  ssh_generate_keypair(args: { keyType: NewKeyType; comment?: string | null; passphrase?: string | null }): VaultGeneratedKeyPair
  /** Returns the host key as a line of a public key file. */
  ssh_get_server_key(args: { sessionId: string }): string
  /** Returns a session's history. With `asEvent`, sends it as the event "ssh-history-ID" instead, in order with
   *  the events for new output: so nothing that is printed meanwhile is sent twice or left out. */
  ssh_get_session_history(args: { sessionId: string; asEvent?: boolean | null }): SessionHistory
  ssh_import_key(args: { content: string; passphrase?: string | null }): ImportedKeyRecord
  ssh_parse_certificate(args: { certificate: string }): CertificateMetadata
  ssh_resize_terminal(args: { sessionId: string; cols: number; rows: number }): null
  ssh_send_data(args: { sessionId: string; data: number[] }): null
  ssh_session_logs(): SessionLogStatus[]
  ssh_session_logs_forbid(args: { teamIds: string[] }): null
  ssh_validate_certificate(args: { certificate: string; publicKey: string }): CertificateValidation
  /** Ignores the passphrase: the file's public half isn't encrypted. */
  ssh_validate_private_key(args: { privateKey: string; passphrase?: string | null }): KeyCheck
  ssh_validate_public_key(args: { publicKey: string }): KeyCheck
  "store.clear"(args: { file: string }): null
  /** Returns whether the key existed. */
  "store.delete"(args: { file: string; key: string }): boolean
  "store.entries"(args: { file: string }): Record<string, unknown>
  "store.get"(args: { file: string; key: string }): unknown
  /** Returns the file's name, by which the other operations find it, or null if there is no such store. */
  "store.get_store"(args: { file: string }): string | null
  "store.has"(args: { file: string; key: string }): boolean
  "store.keys"(args: { file: string }): string[]
  "store.length"(args: { file: string }): number
  "store.reload"(args: { file: string }): null
  "store.reset"(args: { file: string }): null
  /** Each change is saved already when its call returns. This also waits for those that are still being saved. */
  "store.save"(args: { file: string }): null
  "store.set"(args: { file: string; values: object }): null
  "store.values"(args: { file: string }): unknown[]
  /** Returns this computer's operating system with its version. */
  system_os_label(): string
  tm_approve_directory_fill(args: { teamId: string; expectedUserId: string }): null
  tm_bind_team_write(args: { teamId: string; encryptedCek: string; cekNonce: string; expectedUserId: string }): TeamWriteBinding
  tm_create_vault_entry(args: { teamId: string; payloadJson: string; entryId: string; expectedUserId: string }): SealedFields
  /** Returns the name of a team that the account is invited to. The team's key isn't stored. */
  tm_decrypt_pending_invite_team_name(args: { input: DecryptPendingInviteInput }): string
  tm_decrypt_team_payload(args: { teamId: string; encryptedPayload: string; payloadNonce: string }): string
  tm_encrypt_team_entry(args: { teamId: string; payload: string; entryId: string; expectedUserId: string }): SealedFields
  tm_encrypt_team_payload(args: { teamId: string; name: string; createdAt: number; expectedUserId: string }): SealedTeamPayload
  tm_forget_team_chain_pin(args: { teamId: string; expectedUserId: string }): null
  /** Creates the first key of a new team. The page sends it to the server, and then loads it like any other
   *  key. */
  tm_generate_team_tek_passwordless(args: { teamId: string; expectedUserId: string }): GeneratedTeamKey
  tm_get_loaded_teams(): string[]
  tm_get_team_status(args: { teamId: string }): TeamStatus
  tm_is_team_loaded(args: { teamId: string }): boolean
  tm_load_team_and_get_name(args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; role: Role; encryptedPayload: string; payloadNonce: string; keyChain: ChainEntry[] }): NamedTeam
  tm_load_team_key(args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; role: Role; keyChain: ChainEntry[] }): ChainVerification
  tm_pin_team_chain(args: { teamId: string; keyChain: ChainEntry[]; expectedUserId: string }): ChainVerification
  /** Adds an earlier key to a loaded team, for entries that are still sealed under it. */
  tm_retire_team_key(args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; keyChain: ChainEntry[] }): boolean
  tm_rotate_team_tek(args: { input: RotateTeamTekInput }): RotateTeamTekResult
  tm_set_team_role(args: { teamId: string; role: Role }): boolean
  /** Declines an invitation: removes the account from a team that it never joined. */
  tm_sign_own_chain_revoke(args: { input: SignOwnChainRevokeInput }): TeamKeyLink
  tm_sign_team_admin_link(args: { input: SignTeamAdminLinkInput }): TeamKeyLink
  tm_unload_all_team_keys(): null
  tm_unload_team_key(args: { teamId: string }): null
  tunnel_confirm_close(): boolean
  tunnel_list(): TunnelRecord[]
  /** Starts forwards beside those that already run, and connects to the host if necessary. If one port can't be
   *  opened, the others still are. */
  tunnel_start(args: { input: TunnelStartInput }): TunnelStartResult
  tunnel_stop(args: { hostEntryId: string; forwardId: string }): null
  tunnel_stop_host(args: { hostEntryId: string }): null
  /** Asks the user if something would be lost. Returns whether to continue. */
  "update.confirm_restart"(): boolean
  /** Whether this build installs updates. */
  "update.is_supported"(): boolean
  update_detached_window_position(args: { windowId: string; x: number; y: number; tabOffsetX: number; tabOffsetY: number }): null
  update_download_artifact(args: { payload: DownloadUpdatePayload }): DownloadedUpdateArtifact
  update_get_runtime_activity_snapshot(): RuntimeActivitySnapshot
  /** Replaces the program's file with the release. The running program isn't affected. */
  update_install_downloaded(args: { payload: DownloadedInstallUpdatePayload }): InstalledUpdateVersions
  update_prune_downloaded_artifacts(args?: { keep?: string | null }): string[]
  /** Reports that the pages work. After three starts without this report, vostel goes back to the previous
   *  release. */
  update_report_frontend_ready(): null
  /** Stores a manifest whose signature is valid. The result only says whether the signature is valid. */
  update_verify_manifest_signature(args: { message: string; signature: string; keyId: string }): boolean
  /** Fails unless this is the vault's password. Doesn't open the vault. */
  "vault.check_password"(args: { userId: string; password?: string | null }): null
  /** Drops it: the user doesn't want to save it now. */
  "vault.forget_recovery_key"(args: { userId: string }): null
  /** Returns the new recovery key that the user was asked to save and hasn't answered about yet. */
  "vault.unsaved_recovery_key"(args: { userId: string }): string | null
  /** Changes entries in the vault and in memory: all of them, or none if that fails. */
  "vault.write_entries"(args: { userId: string; changes: EntryChange[] }): null
  vault_backup_auto_disable(args: { expectedUserId: string }): AutoBackupStatus
  /** Without a folder, backups go to the default one. */
  vault_backup_auto_enable(args: { input: AutoBackupEnableInput }): AutoBackupStatus
  /** Writes nothing when nothing has changed since the last time. */
  vault_backup_auto_run(args: { input: AutoBackupRunInput }): AutoBackupRunResult
  /** `complete` marks a backup of the whole vault, which counts as the latest backup once its file is written.
   *  Without a path, returns the file's text and writes nothing. */
  vault_backup_export(args: { input: BackupExportInput }): BackupExportResult
  vault_backup_import(args: { input: BackupFileInput }): BackupImportResult
  vault_backup_status(args: { expectedUserId: string }): AutoBackupStatus
  vm_clear_all(): null
  /** Returns a ZIP archive in base64. */
  vm_export_key_bundle(args: { entryId: string }): KeyBundleExport
  vm_get_entry_data(args: { entryId: string; includeSensitive: boolean }): EntryData
  vm_load_identity_entries(args: { encryptedEntries: EncryptedEntryInput[] }): EntryLoadResult[]
  vm_load_identity_entry(args: { encryptedEntry: EncryptedEntryInput }): EntrySummary
  vm_load_key_entries(args: { encryptedEntries: EncryptedEntryInput[]; skipParsing?: boolean | null }): EntryLoadResult[]
  vm_load_key_entry(args: { encryptedEntry: EncryptedEntryInput }): EntrySummary
  /** Seals a copy of an entry under another id. The copy isn't stored yet. */
  vm_reencrypt_entry(args: { input: ReencryptEntryInput }): SealedFields
  vm_unload_entry(args: { entryId: string }): null
  vm_update_entry(args: { input: UpdateEntryInput }): SealedFields
  "webview.get_all_webviews"(): string[]
  "webview.webview_position"(): Point
  "webview.webview_size"(): Size
  "window-state.filename"(): string
  "window-state.save_window_state"(): null
  /** Lets the user's screen reader speak a text. The web view doesn't tell it what changes on a page. */
  "window.announce"(args: { text: string }): null
  "window.ask_for_attention"(): null
  "window.available_monitors"(): Monitor[]
  "window.close"(): null
  /** Returns the monitor with the middle of the window. */
  "window.current_monitor"(): Monitor | null
  "window.cursor_position"(): Point | null
  "window.get_all_windows"(): string[]
  "window.has_screen_reader"(): boolean
  "window.hide"(): null
  "window.inner_position"(): Point
  "window.inner_size"(): Size
  "window.internal_toggle_maximize"(): null
  /** Returns what is known about the page's own window. */
  "window.is_always_on_top"(): boolean
  "window.is_closable"(): boolean
  "window.is_decorated"(): boolean
  "window.is_enabled"(): boolean
  /** Returns what is known about the page's own window. */
  "window.is_focused"(): boolean
  /** Returns what is known about the page's own window. */
  "window.is_fullscreen"(): boolean
  "window.is_maximizable"(): boolean
  /** Returns what is known about the page's own window. */
  "window.is_maximized"(): boolean
  "window.is_minimizable"(): boolean
  /** Returns what is known about the page's own window. */
  "window.is_minimized"(): boolean
  "window.is_resizable"(): boolean
  /** Returns what is known about the page's own window. */
  "window.is_visible"(): boolean
  /** Returns what the user would lose with these tabs and panes, in sentences. Without any, it's what they
   *  would lose if the vault were locked. */
  "window.losses"(args?: { tabIds?: string[] | null }): string[]
  "window.minimize"(): null
  "window.monitor_from_point"(args: { point: Point }): Monitor | null
  /** Tells in sentences what would be lost on the pages, so that the user is asked before the vault is locked
   *  or vostel quits. Empty if nothing. */
  "window.note_input"(args: { loss: string }): null
  "window.outer_position"(): Point
  "window.outer_size"(): Size
  "window.primary_monitor"(): Monitor | null
  "window.scale_factor"(): number
  "window.set_always_on_top"(args: { alwaysOnTop: boolean }): null
  /** Chooses dark or light for what the desktop draws in all windows, such as file dialogs. Null follows the
   *  desktop. */
  "window.set_dark"(args?: { dark?: boolean | null }): null
  "window.set_focus"(): null
  "window.set_position"(args: { position: Point }): null
  "window.set_skip_taskbar"(args: { skip: boolean }): null
  "window.show"(): null
  "window.start_dragging"(): null
  /** Returns what is known about the page's own window. */
  "window.title"(): string
  "window.toggle_maximize"(): null
  ws_proxy_close(args: { id: string }): null
  ws_proxy_open(args: { url: string; userId?: string | null; id?: string | null }): string
  ws_proxy_send(args: { id: string; message: string }): null
}

export interface Events {
  "agents://approval-requested": Approval
  "agents://approval-resolved": Resolved
  /** Tells pages that any data about agents has changed, so that they fetch it again. */
  "agents://changed": Record<string, unknown>
  /** Asks whether the agent may keep using a terminal over the connection that it was opened with. */
  "agents://confirm-route": WindowRequest
  /** Asks for a terminal. The response is `{ sessionId }`. */
  "agents://open-terminal": TerminalRequest
  /** Asks how to sign in to a host. The response `{}` means with the host's own settings. */
  "agents://prepare-host": WindowRequest
  /** The user must sign in to a terminal before an agent can use it. */
  "agents://sign-in-requested": SignIn
  /** The agent no longer waits for that. */
  "agents://sign-in-resolved": SignedIn
  "deep-link://new-url": string[]
  "drag-end": DragEnd
  "drag-ghost-enter": GhostEnter
  "drag-ghost-exit": GhostExit
  "drag-ghost-update": GhostHover
  "drag-pane-enter": PaneEnter
  "drag-pane-exit": PaneExit
  "drag-pane-update": PaneHover
  "drag-source-empty": SourceEmpty
  "entries-changed": EntriesChanged
  "fido2-pin-required": PinRequired
  "fido2-touch-complete": TouchComplete
  [id: `fido2-touch-complete-${string}`]: TouchComplete
  "fido2-touch-required": TouchRequired
  [id: `fido2-touch-required-${string}`]: TouchRequired
  /** Files of this computer that were dropped on the window from another program. The browser's own events
   *  don't have their paths. */
  "files-dropped": PagePath[]
  "session-active-tab-changed": ActiveTabChanged
  "session-panes-changed": PanesChanged
  "session-tab-closed": TabClosed
  "session-tab-created": TabCreated
  "session-tab-moved": TabMoved
  "session-tab-reordered": TabReordered
  "session-tab-updated": TabUpdated
  "session-window-closed": WindowClosed
  "session-window-created": WindowChange
  "session-window-type-set": WindowChange
  [id: `sftp-job-conflict-${string}`]: TransferConflict
  [id: `sftp-job-progress-${string}`]: ProgressChange
  [id: `sftp-job-status-${string}`]: StatusChange
  /** All jobs that changed within one frame, in their current state. */
  "sftp-jobs-changed": TransferJob[]
  /** A program has saved a copy. The page decides whether to upload it. */
  "sftp://file-watcher-changed": WatchChange
  /** A copy stays on this computer because its last change hasn't reached the host, or because the user has
   *  saved other files beside it. Sent again after each unlock until the watch is stopped. */
  "sftp://file-watcher-kept": CopyKept
  /** A copy's program has ended. The payload is the watch's id. */
  "sftp://file-watcher-stopped": string
  /** Something has happened to a copy, which may have another state now. While that is `away`, pages reconnect
   *  to the host. */
  "sftp://file-watcher-updated": WatchInfo
  /** Sent while a file is fetched for a program, unless that is done in a moment. */
  "sftp://opening-progress": OpeningProgress
  /** The spare window is in use from now on, and loads its tabs. */
  "spare-adopted": null
  /** An empty one means that output was left out because the page was too slow. The page then loads the
   *  history. */
  [id: `ssh-data-${string}`]: Uint8Array
  [id: `ssh-disconnected-${string}`]: SessionEnd | null
  [id: `ssh-fingerprint-mismatch-${string}`]: HostKeyQuestion
  [id: `ssh-fingerprint-saved-${string}`]: FingerprintSaved
  [id: `ssh-fingerprint-updated-${string}`]: FingerprintUpdated
  /** The saved output of a terminal, with the modes that are still on. It contains all output sent before it,
   *  and the next "ssh-data-…" continues it. The host has already received the screen's responses to this
   *  output, so the page must not send them again. Once the output is drawn, the page calls `ssh_ack_output`
   *  with 0 bytes. */
  [id: `ssh-history-${string}`]: Uint8Array
  "ssh-host-message": HostMessage
  "ssh-jump-progress": JumpProgress
  "ssh-key-decrypt-complete": KeyEvent
  "ssh-key-decrypt-start": KeyEvent
  /** A host with several keys has accepted one that isn't the first. */
  [id: `ssh-key-found-${string}`]: KeyFound
  "ssh-secret-wanted": SecretWanted
  "ssh-session-log": SessionLogStatus
  /** All tunnels, not only those that changed. */
  "tunnels-changed": TunnelRecord[]
  [id: `ws-proxy-closed-${string}`]: WebSocketEnd
  [id: `ws-proxy-message-${string}`]: WebSocketMessage
}

export interface AcceptTeamInviteInput {
  teamId: string
  inviteBlob: string
  inviteBlobNonce: string
  inviteeEncryptedPrivateKey: string
  inviteePrivateKeyNonce: string
  inviterPublicKey: string
  keyChain: ChainEntry[]
  /** the team key that the account already has */
  anchor?: OwnKeyWrap | null
  trustOnFirstUse?: boolean
  inviterUserId?: string | null
  inviterSignedKeyList?: SignedKeyList | null
  inviterKeyTransparency?: KeyTransparencyLookup | null
}

export interface AcceptedTeamInvite {
  encryptedTek: string
  tekNonce: string
  tekVersion: number
  verification: ChainVerification
}

export interface AccountListEntry {
  userId: string
  profile: AccountProfile | null
  serverMode: AccountMode | null
  authOrigin: string | null
  selfHostedUrl: string | null
  remembered: boolean
  hasOfflineSession: boolean
  offlineExpiresAt: number | null
  isActive: boolean
  pendingChanges: number
  refusedChanges: number
  parkedCopies: number
  deviceOnlyEntries: number
  personalSyncMode: string | null
  updatedAt: number | null
}

export type AccountMode = "cloud" | "standalone" | "local"

export interface AccountProfile {
  email: string
  name: string | null
  image: string | null
  signInMethod?: SignInMethod
}

export interface AccountProfileInput {
  email: string
  name?: string | null
  image?: string | null
  signInMethod?: SignInMethod | null
}

export interface ActiveTabChanged {
  windowId: string | null
  tabId: string | null
  version: number
}

/** An action of an agent, or its attempt. */
export interface ActivityEntry {
  at: number
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: ActivityKind
  /** with invisible characters named, as in an approval */
  detail: string
  /** whether the detail was cut */
  truncated?: boolean
  terminalId?: string
  /** only when true */
  asRoot?: boolean
  outcome: ActivityOutcome
  exitCode?: number
  message?: string
  /** only when true: the agent no longer wanted it, and nothing was done */
  cancelled?: boolean
}

export type ActivityKind = "command" | "listDirectory" | "readFile" | "writeFile" | "terminalOpen" | "terminalInput" | "terminalClose"

export type ActivityOutcome =
  /** ran without asking */
  | "allowed"
  /** ran after the user allowed it */
  | "approved"
  /** the user denied it or didn't respond */
  | "denied"
  /** not permitted by what is shared */
  | "refused"
  | "failed"

/** An agent's terminal in the form for pages. */
export interface AgentTerminalInfo {
  terminalId: string
  sessionId: string
  hostId: string
  hostName: string
  agentId: string
  agentName: string
  takenOver: boolean
  /** Only when true: the agent has lost its access. Programs that it started may still be running, and could
   *  pass for the user's own. */
  accessEnded?: boolean
}

/** All data about agents that pages show. Nearly every command returns it. */
export interface AgentsSnapshot {
  enabled: boolean
  port: number
  running: boolean
  /** why the server couldn't be started */
  listenError?: string
  /** only when true: a damaged file lost them, so agents are off */
  settingsLost?: boolean
  keys: KeyView[]
  /** that are shared directly, not through a folder */
  hosts: Record<string, HostShare>
  folders: Record<string, FolderGrant>
  blockedHosts: Ids
  /** what is set for each host, before the limits of teams */
  resolved: Record<string, EffectiveShare>
  treeLoaded: boolean
  /** oldest first */
  approvals: Approval[]
  terminals: AgentTerminalInfo[]
  suggestedRules: string[]
}

/** A request to the user. Texts from agents name invisible characters, as in "ls⟨U+200B⟩". */
export interface Approval {
  id: string
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: ApprovalKind
  /** the command, the terminal's input, the path, or the host key */
  detail: string
  /** the terminal for the input */
  terminalId?: string
  /** where the symbols of keys begin in the input, as in "^U" */
  keys?: number[]
  /** only when true */
  asRoot?: boolean
  /** the action for which sudo needs a password */
  action?: ActivityKind
  /** the user whose password that is */
  username?: string
  /** only when true: the previous password was wrong */
  wrongPassword?: boolean
  /** the beginning of what would be written */
  preview?: string
  size?: number
  /** only when true: the content is added to the file */
  append?: boolean
  /** the rule that "always" adds */
  rule?: string
  reason?: ApprovalReason
  /** Only when true: the terminal doesn't show that a shell waits for the input. If no program reads it, the
   *  shell runs it later. */
  noPrompt?: boolean
  /** What the terminal's line shows around the place for the input. */
  before?: string
  /** What the terminal's line shows around the place for the input. */
  after?: string
  /** set when the request is made */
  createdAt: number
  /** set when the request is made */
  expiresAt: number
}

export type ApprovalAnswer = "once" | "always" | "deny"

/** `hostKey` precedes `sudoPassword` if the user hasn't confirmed the host's key on this device. */
export type ApprovalKind = "command" | "terminalInput" | "writeFile" | "sudoPassword" | "hostKey"

/** Why no rule can allow a command, or only one for exactly this command. */
export type ApprovalReason = "filesNotShared" | "mayReadTyping" | "tooLongToLog"

/** What a host can do with archives. Pages offer nothing else. */
export interface ArchiveCapabilities {
  tar: boolean
  gzip: boolean
  bzip2: boolean
  xz: boolean
  zip: boolean
  unzip: boolean
  python3: boolean
  python: boolean
  canCreateZip: boolean
  canExtractZip: boolean
  canCreateTarGz: boolean
  canExtractTar: boolean
  canExtractTarGz: boolean
  canExtractTarBz2: boolean
  canExtractTarXz: boolean
}

/** One member of an archive. */
export interface ArchiveEntry {
  path: PagePath
  isDir: boolean
  /** only known for archives on this computer */
  size?: number
}

/** The formats in which archives can be created. */
export type ArchiveFormat = "zip" | "tar.gz"

export interface Argon2Params {
  memoryKb: number
  iterations: number
  parallelism: number
}

/** The server's last response, whatever its status. */
export interface AttestationAnswer {
  status: number
  body: unknown
}

export interface AuditProgress {
  revision: number
  token: string
}

export interface AutoBackupEnableInput {
  expectedUserId: string
  account: ({ kind: "local" } & LocalVaultPassword) | ({ kind: "cloud" } & ServerExportKey)
  password: string
  folder?: string | null
}

export interface AutoBackupRunInput {
  entries: BackupEntryInput[]
  workspaces?: BackupWorkspaceInput[]
  teams?: BackupTeamInput[]
  hostOverrides?: BackupHostOverrideInput[]
  fingerprintsOfHostsOnly?: boolean
  expectedUserId: string
}

export interface AutoBackupRunResult {
  written: boolean
  fileName: string | null
  lastBackupAt: number | null
}

export interface AutoBackupStatus {
  lastBackupAt: number | null
  /** of automatic backups; null while they are turned off */
  autoFolder: string | null
  defaultFolder: string | null
}

/** An entry as the pages keep it: its place, and its payload sealed. */
export interface BackupEntryInput {
  id: string
  kind: EntryKind
  favorite?: boolean
  folder?: string | null
  folderId?: string | null
  sortOrder?: number | null
  parentId?: string | null
  personalWorkspaceId?: string | null
  teamId?: string | null
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface BackupExportInput {
  entries: BackupEntryInput[]
  workspaces?: BackupWorkspaceInput[]
  teams?: BackupTeamInput[]
  hostOverrides?: BackupHostOverrideInput[]
  fingerprintsOfHostsOnly?: boolean
  expectedUserId: string
  account: ({ kind: "local" } & LocalVaultPassword) | ({ kind: "cloud" } & ServerExportKey)
  password: string
  /** whether it's the whole vault, and not a part that the user chose */
  complete?: boolean
  /** where to write the file; if empty, the page writes it */
  path?: string | null
}

export interface BackupExportResult {
  /** empty when the file has been written */
  contents: string
  count: number
}

export interface BackupFileInput {
  expectedUserId: string
  path: string
  password: string
  personalWorkspaceId?: string | null
}

/** The identity that the user connects a team's host with. */
export interface BackupHostOverrideInput {
  hostId: string
  identityId: string
}

export interface BackupImportResult {
  exportedAt: number
  entries: ImportedEntry[]
  /** parents first */
  folders: ImportedFolder[]
  fingerprints: ImportedFingerprint[]
}

export interface BackupTeamInput {
  id: string
  name: string
  /** The least role that may export the team's entries. An unknown role allows no one. */
  personalMinRole: Role
}

export interface BackupWorkspaceInput {
  id: string
  name: string
}

/** Splits the target, and places the tab on one side of it. */
export interface Beside {
  target: string
  side: PaneSide
}

export interface BoundRecoveryProofKey {
  publicKey: string
  signature: string | null
}

/** A number of bytes that a page requests. Reading it fails if it is too large. */
export type ByteCount = number

/** An OpenSSH certificate as pages show it. */
export interface CertificateMetadata {
  certType: CertificateType
  /** in decimal; a page's numbers are too short for it */
  serial: string
  keyId: string
  principals: string[]
  /** seconds since the Unix epoch */
  validAfter: number
  /** seconds since the Unix epoch */
  validBefore: number
  criticalOptions: Record<string, string>
  extensions: string[]
  signingKeyFingerprint: string
  signingKeyAlgorithm: string
}

export type CertificateType = "user" | "host"

export interface CertificateValidation {
  valid: boolean
  matchesKey: boolean
  metadata: CertificateMetadata
  isExpired: boolean
  isNotYetValid: boolean
}

/** A link as a server sends it. Only its members in the JSON show which of the two it is. */
export type ChainEntry = TeamKeyLink | { seq: number; digest: string }

/** The last link of a chain. */
export interface ChainHead {
  seq: number
  hash: string
}

export interface ChainMember {
  userId: string
  signingPublicKey: string
  /** an owner or admin of the team, who may change its members and its key */
  admin: boolean
}

/** What a page gets to know about a verified chain. */
export interface ChainVerification {
  head: ChainHead
  tekVersion: number
  /** the member who introduced the current key */
  keySignerUserId: string
  firstUse: boolean
}

export interface Clean {
  epochId: number
  /** the newest revision; null until the log has added the first one */
  newest: number | null
}

export interface ClosedByHost {
  /** the host's own text, safe to show; may be empty */
  message: string
}

/** The path from a leaf of the log's tree to its root: one bit for each depth, and the siblings where the bit
 *  is set. */
export interface CoPath {
  bitmap: string
  siblings: string[]
}

export type Colour = string

/** Ordered from the least to the most that is allowed, so that levels can be compared. */
export type CommandLevel = "ask" | "allowlist" | "full"

export interface CompanionCertificate {
  content: string
  metadata: CertificateMetadata
}

/** Hosts of the vault as an OpenSSH client configuration. */
export interface ConfigExport {
  text: string
  suggestedFileName: string
  /** how many of the chosen ones are in it */
  hosts: number
  /** names of other hosts in it, which the chosen ones need as jump hosts */
  outsideJumpHosts: string[]
  leftOut: LeftOutHost[]
  /** how many of the chosen ones aren't open */
  unreadable: number
  keys: ExportedKey[]
}

export interface ConfigScan {
  path: string
  hosts: ScannedHost[]
  keys: ScannedKey[]
  /** the Host lines with patterns that match none of the hosts */
  patterns: string[]
  matches: LeftOutMatch[]
  skipped: LeftOutHost[]
  warnings: string[]
}

export interface ConflictFileInfo {
  name: PagePath
  path: PagePath
  size: number
  /** seconds since 1970 */
  modified?: number
  isDir: boolean
}

/** What to do if the target exists. */
export type ConflictPolicy =
  | "overwrite"
  /** only if the source was modified later */
  | "overwriteIfNewer"
  | "skip"
  /** the new file gets another name */
  | "rename"
  | "ask"

export interface CopyKept {
  watchId: string
  sessionId: string
  localPath: PagePath
  remotePath: PagePath
  /** that the host lacks; otherwise, only the files beside the copy are new */
  hasChanges: boolean
}

/** How an edited copy and its host's file differ. */
export type CopyState = "same" | "changed" | "away" | "uploading" | "conflict" | "left"

/** The title of an entry's copy: "Copy of web", "web (copy)", or unchanged. */
export type CopyTitleStyle = "copyOf" | "copySuffix" | "keep"

export interface CreateInviteBlobInput {
  teamId: string
  inviterEncryptedPrivateKey: string
  inviterPrivateKeyNonce: string
  inviteePublicKey: string
  inviteeUserId: string
  inviteeSignedKeyList?: SignedKeyList | null
  inviteeKeyTransparency?: KeyTransparencyLookup | null
}

export interface CreateTabConfig {
  id?: string | null
  title: string
  tabType: TabType
  status: TabStatus
  hostId?: string | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
  metadata: TabMetadataInput
}

/** A new key with its text, which is shown only once. */
export interface CreatedKey {
  key: KeyView
  token: string
}

/** A key pair in the form for the front end; all three texts are standard base64. */
export interface CryptoGeneratedKeyPair {
  public_key: string
  encrypted_private_key: string
  private_key_nonce: string
}

/** How pages prove that the user has just typed the password of the signed-in account. */
export interface CurrentSecretProof {
  exportKey: string
}

export interface DecryptPendingInviteInput {
  encryptedPayload: string
  payloadNonce: string
  inviteBlob: string
  inviteBlobNonce: string
  inviteeEncryptedPrivateKey: string
  inviteePrivateKeyNonce: string
  inviterPublicKey: string
  keyChain: ChainEntry[]
  teamId: string
  inviterUserId?: string | null
}

/** A fingerprint as the pages see it. */
export type DecryptedFingerprint = Omit<FingerprintEncryptInput, "userId">

export interface DetachTabInput {
  tabId: string
  fromWindowId?: string | null
  /** the pointer */
  screenX: number
  /** the pointer */
  screenY: number
  /** where the pointer shall be in the new window */
  tabOffsetX: number
  /** where the pointer shall be in the new window */
  tabOffsetY: number
  /** where it is in the tab, from the tab's left edge */
  grabOffsetX: number
  windowWidth: number
  windowHeight: number
  windowType?: WindowType | null
  allowMixedTabs: boolean
  backgroundColor?: Colour | null
}

export interface DetachedWindowInput {
  tabId: string
  x: number
  y: number
  width: number
  height: number
  tabOffsetX: number
  tabOffsetY: number
  windowType?: WindowType | null
}

/** The security key that holds a private key. */
export interface DeviceInfo {
  name: string
  aaguid: string | null
}

export interface DialogOptions {
  title?: string | null
  defaultPath?: string | null
  filters?: Filter[] | null
  multiple?: boolean | null
  directory?: boolean | null
}

export type Directory = "home" | "documents" | "downloads" | "temp"

/** The release that a page asks to download. */
export interface DownloadUpdatePayload {
  /** the release service's address for this version */
  endpoint: string
  expectedVersion: string
  releaseId: string
  expectedSha256: string
}

export interface DownloadedInstallUpdatePayload {
  endpoint: string
  expectedVersion: string
  artifactPath: string
  expectedSha256: string
}

export interface DownloadedUpdateArtifact {
  path: string
  sizeBytes: number
  sha256: string
}

export interface DragEnd {
  applied: boolean
  dropTarget: DropTarget | null
  cancelled: boolean
}

/** The root folder, or a mounted disk or network folder. */
export interface Drive {
  name: PagePath
  path: PagePath
}

/** What is under a dragged tab. */
export interface DropTarget {
  /** null for the main window */
  windowId: string | null
  isOverTabBar: boolean
  insertIndex: number | null
}

/** Places the tab along an edge of the target's whole tab. */
export interface Edge {
  target: string
  side: PaneSide
}

/** What agents may do on a server, and why. */
export interface EffectiveShare {
  commands: CommandLevel
  files: FileAccess
  /** normalized, for CommandLevel::allowlist */
  rules: string[]
  /** never true without file access */
  filesAsRoot: boolean
  label: HostLabel
  /** Only when true: the server's address, way or user has changed since the user shared it. */
  moved?: boolean
  /** What the user allowed before, until it is confirmed. The share itself allows only asking then, as
   *  earlier releases ignore these two members. */
  former?: Levels
  /** the folder whose grant applies; empty for the server's own share */
  folder?: string
  /** the user hasn't seen yet that the folder's grant includes this server */
  unacknowledged: boolean
}

/** The outcomes of switching to root. */
export interface Elevated {
  session: SftpSessionState
}

/** An entry of the vault as pages, rows and commands carry it, whatever it holds: host, folder, SSH key or
 *  identity. */
export interface EncryptedEntry {
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId: string | null
  personalWorkspaceId: string | null
}

/** An entry of the vault as pages, rows and commands carry it, whatever it holds: host, folder, SSH key or
 *  identity. */
export interface EncryptedEntryInput {
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId?: string | null
  personalWorkspaceId?: string | null
}

export interface EncryptedFingerprintRecord {
  id: string
  userId: string | null
  teamId: string | null
  /** the lookup value, see compute_lookup_hash */
  hostnameHash: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
}

export interface EncryptedFingerprintRecordInput {
  id: string
  userId?: string | null
  teamId?: string | null
  /** the lookup value, see compute_lookup_hash */
  hostnameHash: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
}

/** The settings that an account carries from device to device. */
export interface EncryptedSettingsRecord {
  userId: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface EntriesChanged {
  /** the window that changed them, and knows it */
  by: string
}

/** What happens to an entry. Whatever isn't named stays as it is. */
export interface EntryChange {
  kind: EntryTable
  id: string
  /** creates the entry there */
  personalWorkspaceId?: string | null
  /** what the new entry begins with */
  seal?: SealedFields | null
  /** members of its payload, as JSON */
  members?: string | null
  place?: { folderId?: string | null; folder?: string | null; parentId?: string | null; favorite?: number; sortOrder?: number; lastUsedAt?: number | null } | null
  /** changes the payload in memory only */
  untilLocked?: boolean
  /** the content of a deleted folder moves to the one around it */
  isDeleted?: boolean
}

/** An open entry as its page shows it. The secrets are included only on request. */
export interface EntryData {
  metadata: EntrySummary
  privateKey?: string
  passphrase?: string
  password?: string
  publicKey?: string
  keyType?: string
  comment?: string
  notes?: string
  tags?: string[]
  sshKeyId?: string
  originalPrivateKey?: string
  originalFormat?: string
  keyHandle?: string
  deviceInfo?: DeviceInfo
  /** only of keys on a security key */
  verifyRequired?: boolean
  /** only of keys on a security key */
  pinEnforcedByKey?: boolean
  certificate?: string
  certificateMetadata?: CertificateMetadata
}

/** What an entry holds. It decides which text the payload must be bound to. */
export type EntryKind = "ssh-key" | "identity" | "host" | "folder" | "fingerprint"

/** The result for one of several entries. */
export interface EntryLoadResult {
  entryId: string
  success: boolean
  error: string | null
  metadata?: EntrySummary
}

/** What lists and pickers show of an open entry. It holds no secret. */
export interface EntrySummary {
  entryId: string
  entryType: EntryType
  label: string
  /** of keys */
  fingerprint?: string
  /** of keys */
  keyType?: string
  /** of identities */
  username?: string
  /** of identities: true or left out */
  hasPassword?: boolean
  createdAt: number
  /** true or left out */
  hasCertificate?: boolean
  /** left out when the certificate never expires */
  certValidBefore?: number
  icon?: string
}

/** An EntryKind under the name that its table has. */
export type EntryTable = "keys" | "identity" | "host" | "folder" | "fingerprint"

export type EntryType = "ssh-key" | "identity"

/** The kinds of errors that pages treat differently. All others are `other`, and are only shown to the user. */
export type ErrorKind =
  | "other"
  /** the user has cancelled */
  | "cancelled"
  /** the vault has no password for the host, so no connection was attempted */
  | "secretMissing"
  /** the user must choose an identity to connect to this host */
  | "identityNeeded"
  /** the vault no longer has the SSH key */
  | "keyMissing"
  /** the desktop's keyring no longer has the key to the vaults */
  | "vaultKeyLost"
  /** an entry can't be backed up; the sentence contains its id */
  | "entryUnreadable"
  /** for the vault, or for sudo on a host */
  | "wrongPassword"
  /** the limit for this computer is reached */
  | "tooManyVaults"
  /** the user may not read or change a file */
  | "noPermission"
  /** the file can't be edited as text */
  | "notText"
  /** damaged, changed or withdrawn, so it must be downloaded again */
  | "updateUnusable"
  /** so the vault can't be changed */
  | "diskFull"
  /** the program that the user has chosen for a file */
  | "notStarted"
  /** a symbolic link in a folder that is copied */
  | "linkNotCopied"
  /** a file can't be moved, probably because the folder is on another disk */
  | "otherDisk"
  /** on the disk that a file is written to */
  | "noSpace"
  /** a pipe, socket or device in a folder that is copied */
  | "notAFile"

export interface ExportHostRef {
  id: string
  /** the names of the folders above it, outermost first */
  folder?: string[]
}

/** A key of the vault and the name of the file in ~/.ssh in which the configuration expects it. */
export interface ExportedKey {
  entryId: string
  fileName: string
}

/** A forward whose local port couldn't be opened. */
export interface FailedForward {
  id: string
  message: string
  localPort: number
}

export interface Fido2Device {
  path: string
  name: string
}

/** The data that a page needs to create a vault entry. */
export interface Fido2Key {
  keyType: SecurityKeyType
  publicKey: string
  fingerprint: string
  /** base64 */
  keyHandle: string
  /** a key file for OpenSSH, which only works with the device */
  privateKey: string
  applicationId: string
  deviceInfo: DeviceInfo
  verifyRequired: boolean
  pinEnforcedByKey: boolean
}

export interface Fido2KeyGenOptions {
  /** by default the first one */
  devicePath?: string | null
  keyType: SecurityKeyType
  applicationId?: string | null
  resident?: boolean
  verifyRequired?: boolean
  comment?: string | null
}

export type FileAccess = "none" | "read" | "readWrite"

/** A file that a page wants to copy. */
export interface FileToCopy {
  localPath: PagePath
  remotePath: PagePath
}

export interface Filter {
  name: string
  extensions: string[]
}

export interface FingerprintEncryptInput {
  id: string
  userId: string
  teamId?: string | null
  hostname: string
  port: number
  fingerprint: string
  algorithm: string
  hostName?: string | null
  username?: string | null
  hostKeyType?: string | null
  /** milliseconds since 1970 */
  firstSeen: number
  /** milliseconds since 1970 */
  lastSeen: number
  seenCount: number
  hostEntryId?: string | null
  /** not written when empty */
  history?: FingerprintHistoryEntry[]
}

/** A host key that another one has replaced. */
export interface FingerprintHistoryEntry {
  fingerprint: string
  hostKeyType?: string | null
  firstSeen: number
  lastSeen: number
  seenCount: number
  replacedAt: number
}

export interface FingerprintSaved {
  hostId: string
  hostname: string
  port: number
  fingerprint: string
  hostName: string
  username: string
  hostKeyType: string
  way: string
  /** the host's entry already had this key */
  wasStored: boolean
}

export interface FingerprintUpdated {
  hostId: string
  fingerprint: string
  hostKeyType: string
  way: string
}

/** Applies to the servers in its folder and in subfolders without a grant of their own. */
export interface FolderGrant {
  blocked: boolean
  commands: CommandLevel
  files: FileAccess
  /** normalized, for CommandLevel::allowlist */
  rules: string[]
  /** never true without file access */
  filesAsRoot: boolean
  label: FolderLabel
}

export interface FolderGrantInput {
  blocked?: boolean
  commands?: CommandLevel
  files?: FileAccess
  /** normalized, for CommandLevel::allowlist */
  rules?: string[]
  /** never true without file access */
  filesAsRoot?: boolean
  label: FolderLabelInput
}

export interface FolderLabel {
  name: string
  teamId?: string
  teamName?: string
}

export interface FolderLabelInput {
  name: string
  teamId?: string | null
  teamName?: string | null
}

/** A folder as pages show it. */
export interface FolderSummary {
  id: string
  name: string
  createdAt: number
  icon?: string
}

export interface Foreign {
  epochId: number
  /** the ones with keys that aren't this vault's */
  revisions: number[]
}

/** One forward of a tunnel, for pages. */
export interface ForwardRecord {
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
  /** whether it stops when a terminal closes */
  sticksToSession: boolean
  /** why the host refused the last connection through it */
  error: string | null
}

/** A port on this computer that leads to an address which a host can reach. Hosts store their forwards
 *  unchecked, as the pages wrote them. */
export interface ForwardSpec {
  /** unique within its host */
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
}

/** A port on this computer that leads to an address which a host can reach. Hosts store their forwards
 *  unchecked, as the pages wrote them. */
export interface ForwardSpecInput {
  /** unique within its host */
  id: string
  name?: string | null
  localPort: number
  targetHost: string
  targetPort: number
}

export interface FullSyncSnapshotEntry {
  id: string
  userId?: string | null
  teamId?: string | null
  personalWorkspaceId?: string | null
  folder?: string | null
  folderId?: string | null
  parentId?: string | null
  favorite?: boolean | null
  sortOrder?: number | null
  hostnameHash?: string | null
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  cekVersion: number
  dekVersion: number
  schemaVersion: number
  createdAt: number
  updatedAt: number
  syncedAt?: number | null
  lastUsedAt?: number | null
}

export interface FullSyncSnapshotPayload {
  userId: string
  /** the only team that the snapshot is about; blank for none */
  teamId?: string | null
  syncTimestamp: number
  snapshotCursor?: number | null
  syncHealth?: string | null
  vaultKeys: FullSyncSnapshotEntry[]
  identities: FullSyncSnapshotEntry[]
  hosts: FullSyncSnapshotEntry[]
  folders: FullSyncSnapshotEntry[]
  fingerprints: FullSyncSnapshotEntry[]
  teamKeys: FullSyncSnapshotTeamKey[]
  /** Entries with changes that haven't been sent to the server yet. */
  keepLocalIds?: string[]
}

export interface FullSyncSnapshotResult {
  scope: SnapshotScope
  scopeId: string | null
  syncTimestamp: number
  snapshotCursor: number | null
  vaultKeysWritten: number
  identitiesWritten: number
  hostsWritten: number
  foldersWritten: number
  fingerprintsWritten: number
  teamKeysWritten: number
  syncStateRowsWritten: number
}

export interface FullSyncSnapshotTeamKey {
  teamId: string
  role?: string | null
  encryptedTek: string
  tekNonce: string
  tekVersion: number
  /** absent: "accepted" */
  encryptedPayload?: string | null
  /** absent: "accepted" */
  payloadNonce?: string | null
  /** absent: "accepted" */
  inviteStatus?: string | null
}

export interface GeneratedTeamKey {
  encryptedTek: string
  tekNonce: string
  keyLink: TeamKeyLink
}

export interface GhostEnter {
  targetWindow: string
  /** the pointer in this window */
  windowX: number
  /** the pointer in this window */
  windowY: number
  insertIndex: number | null
  tabData: SessionTab
  grabOffsetX: number
}

export interface GhostExit {
  targetWindow: string
}

export interface GhostHover {
  targetWindow: string
  /** the pointer in this window */
  windowX: number
  /** the pointer in this window */
  windowY: number
  insertIndex: number | null
}

/** Adds a new member, or changes the key or the rights of an existing one. */
export interface Grant {
  userId: string
  signingPublicKey: string
  /** an owner or admin of the team, who may change its members and its key */
  admin: boolean
}

/** The position of a jump host on the route, counted from 1. */
export interface HopPosition {
  index: number
  count: number
}

/** The user's choice about logging one session. Without one, the settings decide. */
export type HostChoice = "on" | "off"

export type HostCredential = "password" | "key" | "identity"

/** Whether an approval is still valid, or why the user must be asked. */
export type HostKeyCheck = "approved" | "notYetApproved" | "addressChanged" | "hostKeyChanged"

/** A question to pages about a host key. Without a kind, it's about a changed key. */
export interface HostKeyQuestion {
  kind?: HostKeyQuestionKind
  connectionId: string
  hostId: string
  hostname: string
  hostName: string
  port: number
  identityId?: string
  reason?: HostKeyCheck
  storedFingerprint: string
  actualFingerprint: string
  actualHostKeyType: string
  hop: HopPosition | null
  sendsPassword?: boolean
  /** the answer contains it, so that it can't answer another question */
  questionId: string
}

export type HostKeyQuestionKind =
  /** the host is connected to for the first time */
  | "firstUse"
  /** the credentials of an identity would be sent to the host */
  | "credential"

/** How a server is named to agents and in requests to the user. */
export interface HostLabel {
  name: string
  hostname: string
  port: number
  username?: string
  teamId?: string
  teamName?: string
  /** the jump hosts' addresses; unknown in labels that were saved earlier */
  way?: string
}

/** How a server is named to agents and in requests to the user. */
export interface HostLabelInput {
  name: string
  hostname: string
  port: number
  username?: string | null
  teamId?: string | null
  teamName?: string | null
  /** the jump hosts' addresses; unknown in labels that were saved earlier */
  way?: string | null
}

/** A host's message to the user during sign-in. */
export interface HostMessage {
  connectionId: string
  hostId: string
  hostName: string
  message: string
  /** Set if the host waits until the user presses Enter, for `ssh_confirm_fingerprint`. */
  questionId?: string
}

export interface HostShare {
  commands: CommandLevel
  files: FileAccess
  /** normalized, for CommandLevel::allowlist */
  rules: string[]
  /** never true without file access */
  filesAsRoot: boolean
  label: HostLabel
  /** Only when true: the server's address, way or user has changed since the user shared it. */
  moved?: boolean
  /** What the user allowed before, until it is confirmed. The share itself allows only asking then, as
   *  earlier releases ignore these two members. */
  former?: Levels
}

export interface HostShareInput {
  commands: CommandLevel
  files: FileAccess
  rules?: string[]
  filesAsRoot?: boolean
  label: HostLabelInput
}

/** A set of ids that is written as a list. */
export type Ids = string[]

/** A host, an SSH key or an identity, sealed anew for the account that imports it. */
export interface ImportedEntry {
  id: string
  kind: PortableKind
  favorite: boolean
  folder: string | null
  folderId: string | null
  sortOrder: number | null
  label: string
  fromTeam: boolean
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface ImportedFingerprint {
  hostname: string
  port: number
  fingerprint: string
  algorithm: string
  hostName: string | null
  username: string | null
  hostKeyType: string | null
  hostEntryId: string | null
}

export interface ImportedFolder {
  id: string
  name: string
  parentId: string | null
  favorite: boolean
  sortOrder: number | null
}

export interface ImportedKeyRecord {
  private_key: string
  original_private_key: string | null
  original_format: string | null
  public_key: string
  fingerprint: string
  key_type: string
  comment: string | null
}

/** What may be shown of an entry: its readable part, and which secrets it also has. */
export interface InspectedData {
  /** In the shape that the kind names. */
  metadata: EntrySummary | SshHostInfo | FolderSummary | DecryptedFingerprint
  withheld: WithheldField[]
}

export type InspectedKind = "vaultEntry" | "host" | "folder" | "fingerprint"

export interface InspectedPayload {
  kind: InspectedKind
  data: InspectedData
}

export interface InstalledUpdateVersions {
  version: string
  currentVersion: string
}

export type JobStatus = "queued" | "running" | "paused" | "completed" | "failed" | "cancelled" | "conflict"

/** The event with a connection's progress on a route with jump hosts. */
export interface JumpProgress {
  connectionId: string
  hop: HopPosition | null
  hostId: string
  hostName: string
  stage: JumpStage
}

export type JumpStage = "connecting" | "verified" | "signedIn"

/** The wrapped key that a host already has, for callers that want to keep it. */
export interface KeptCekWrap {
  encryptedCek: string
  cekNonce: string
}

/** An SSH key as files to export. */
export interface KeyBundleExport {
  /** a ZIP archive in base64 */
  data: string
  /** a name for it */
  filename: string
}

export interface KeyCheck {
  valid: boolean
  keyType: string
  fingerprint: string
  comment: string
  publicKey: string
  keySize: number | null
}

export interface KeyEvent {
  sessionId: string
}

export interface KeyFormatFound {
  format: string
  encrypted: boolean
  algorithm: string | null
  needsPassphrase: boolean
}

/** The key that a host with several of them accepts. */
export interface KeyFound {
  hostId: string
  keyId: string
}

/** The newest revision of an account. */
export interface KeyTransparencyLookup {
  formatVersion: number
  epoch: LookupEpoch
  vrfProof: string
  newest?: Revision | null
  /** proves that no later revision exists */
  nextAbsence: CoPath
  /** the log has a change of this account that isn't in the tree yet */
  pending: boolean
}

/** An access key, without its secret parts. */
export interface KeyView {
  id: string
  name: string
  createdAt: number
  lastUsedAt?: number
}

/** A host that can't be imported or exported. */
export interface LeftOutHost {
  name: string
  reason: string
}

/** A Match line whose block can never apply in vostel. */
export interface LeftOutMatch {
  line: string
  reason: string
}

/** What agents may do on a server, or on the servers of a folder. */
export interface Levels {
  commands: CommandLevel
  files: FileAccess
  /** normalized, for CommandLevel::allowlist */
  rules: string[]
  /** never true without file access */
  filesAsRoot: boolean
}

/** The most that a team allows on its servers. */
export interface Limits {
  commands: CommandLevel
  files: FileAccess
  filesAsRoot: boolean
}

/** The most that a team allows on its servers. */
export interface LimitsInput {
  commands: CommandLevel
  files: FileAccess
  filesAsRoot?: boolean
}

export interface LoadSharedInput {
  expectedUserId: string
  ownerId: string
  entryId: string
  entryType: PortableKind
  generation: number
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  personalWorkspaceId?: string | null
}

export interface LocalAccountSummary {
  userId: string
  hasOfflineSession: boolean
  offlineExpiresAt: number | null
  remembered: boolean
  status: string
}

/** What the pages know before an account is signed in. */
export interface LocalStartupState {
  activeUserId: string | null
  tampered: boolean
  localAccounts: LocalAccountSummary[]
}

/** What a page last had selected for the account. Changes from outside do no harm, so it has no MAC. */
export interface LocalUserState {
  userId: string
  selectedTeamIdsJson: string | null
  lastTeamId: string | null
  updatedAt: number
}

export interface LocalVaultChangePasswordInput {
  userId: string
  currentPassword?: string | null
  newPassword?: string | null
}

export interface LocalVaultCreateInput {
  displayName?: string | null
  password?: string | null
}

/** The recovery words are shown once and not stored. */
export interface LocalVaultCreated {
  userId: string
  recoveryKeyMnemonic: string
}

/** How pages prove that the user has just typed the secret of the signed-in account. */
export interface LocalVaultPassword {
  /** empty for a vault without one */
  password: string
}

export interface LocalVaultRecoverInput {
  userId: string
  recoveryKeyMnemonic: string
  newPassword?: string | null
}

export interface LocalVaultRestoreResult {
  success: boolean
  /** why it failed: a word that the pages know */
  reason: string | null
}

export interface LocalVaultSummary {
  userId: string
  displayName: string | null
  hasPassword: boolean
  recoveryConfirmed: boolean
  createdAt: number
  updatedAt: number
}

export interface LocalVaultUnlockInput {
  userId: string
  password?: string | null
}

export interface LocalVaultUpgradeBundle {
  encryption: WrappedDekRecord
  dekVersion: number
  recoveryBlob: string
  recoveryNonce: string
  recoveryConfirmed: boolean
  signingPublicKey: string
  encryptedSigningKey: string
  signingKeyNonce: string
  recoveryProofPublicKey: string
  recoveryProofKeySignature: string
}

export type LogLevel = "error" | "warn" | "info" | "debug" | "trace"

export type LogState =
  /** it is being written */
  | "on"
  /** it ended early or never began */
  | "failed"
  /** a team forbade it */
  | "stopped"
  /** it ended with its session */
  | "closed"

/** A published state of the log. */
export interface LookupEpoch {
  id: number
  rootHash: string
  chainHash: string
  /** RFC 3339 */
  issuanceTime: string
  /** this and the next one: only if the log has a domain */
  previousChainHash?: string | null
  /** PEM: the leaf, its issuer, further ones up to a root */
  certificate?: string | null
}

export type MessageKind = "info" | "warning" | "error"

export interface MessageOptions {
  message: string
  title?: string | null
  kind?: MessageKind | null
  /** the last has the focus, and must change nothing */
  buttons?: string[] | null
}

export interface Monitor {
  name: string
  position: Point
  size: Size
  /** the device pixels per logical pixel */
  scaleFactor: number
  primary: boolean
}

export interface NamedTeam {
  name: string
  verification: ChainVerification
}

/** The types of keys that can be generated. */
export type NewKeyType = "ed25519" | "rsa"

export interface NoteShareListInput {
  expectedUserId: string
  list: SignedList
}

export interface OfflineRestoreResult {
  success: boolean
  userId: string | null
  snapshotJson: string | null
  /** why it failed: a word that the pages know */
  reason: string | null
}

export interface OpenReceivedInput {
  expectedUserId: string
  ownerId: string
  entryId: string
  entryType: PortableKind
  generation: number
  wrappedCek: string
  wrappedCekNonce: string
  recipientEncryptedPrivateKey: string
  recipientPrivateKeyNonce: string
  ownerPublicKey: string
  ownerSigningPublicKey: string
  ownerSignedKeyList?: SignedKeyList | null
  ownerKeyTransparency?: KeyTransparencyLookup | null
  shareList: SignedList
  entry: SignedEntryState
}

export interface OpeningProgress {
  sessionId: string
  remotePath: PagePath
  transferredBytes: number
}

/** The operating system that a server has reported. */
export interface OsInfo {
  /** "debian", "alpine", …: 1 to 32 of a-z, 0-9, ".", "_" and "-" */
  id: string
  idLike?: string
  name?: string
  version?: string
  prettyName?: string
}

/** An account's own team key, as the server stores it. */
export interface OwnKeyWrap {
  encryptedTek: string
  tekNonce: string
  tekVersion: number
}

/** A path in a page's commands and records. Names are bytes, and pages get them as text: each byte that isn't
 *  valid UTF-8 becomes the character U+10FF00 plus its value. The code below uses only the bytes. */
export type PagePath = string

export interface PaneEnter {
  targetWindow: string
  /** the pointer in this window */
  windowX: number
  /** the pointer in this window */
  windowY: number
  tabData: SessionTab
}

export interface PaneExit {
  targetWindow: string
  dropped: boolean
  tabId: string | null
}

/** A tab of another window is over this one's tabs or panes. Only this window gets the events. */
export interface PaneHover {
  targetWindow: string
  /** the pointer in this window */
  windowX: number
  /** the pointer in this window */
  windowY: number
}

export interface PaneLayout {
  /** always a split */
  root: PaneNode
  /** whether typed text goes to all panes */
  broadcast: boolean
  name: string | null
  /** the pane that had the keyboard last; it may have left the tab since */
  inUse: string | null
}

/** A tree of panes: a leaf shows a tab, a split has two halves. Trees are immutable: a change makes a new
 *  tree, which shares the unchanged parts with the old one. */
export type PaneNode = { kind: "leaf"; tabId: string } | { kind: "split"; id: string; orientation: SplitOrientation; ratio: number; first: PaneNode; second: PaneNode }

export type PaneSide = "left" | "right" | "top" | "bottom"

/** All records that have changed, in their new state. */
export interface PanesChanged {
  windows: SessionWindow[]
  tabs: SessionTab[]
  removedTabIds: string[]
  version: number
}

/** The types of rows that may have parked copies. */
export type ParkedType = "host" | "vault_key" | "identity" | "folder" | "fingerprint"

export interface PasswordRequired {
  /** The host's key, if the user hasn't confirmed it on this device. Until then, no password is sent: the
   *  page must ask about it and call `sftp.confirm_host_key`. */
  hostKey?: UnconfirmedKey
  /** The account whose password sudo requires, if it isn't the user's own, which then wasn't sent. The next
   *  call must name it. */
  account?: string
}

/** The result of pinning the log that a self-hosted server names. */
export type PinOutcome =
  | "notSelfHosted"
  /** the server hasn't named any yet */
  | "off"
  /** pinned now, permanently */
  | "pinned"
  | "same"
  /** the server now names another log or none; the pinned one stays */
  | "kept"

/** A security key requires its PIN. */
export interface PinRequired {
  promptId: string
  sessionId: string
  deviceName: string
  /** set after a wrong PIN */
  attemptsRemaining: number | null
}

/** All lengths are logical pixels; points on the screen are relative to its top left corner. */
export interface Point {
  x: number
  y: number
}

/** The entries that can be sealed anew for another account: when they are shared, or restored from a backup. */
export type PortableKind = "host" | "ssh-key" | "identity"

export type PrivilegeMode = "standard" | "elevated"

export interface ProgressChange {
  transferredBytes: number
  totalBytes?: number
}

export interface PromiseBroken {
  since: number
}

/** The possible states of a promise. */
export interface PromiseKept {
  epochId: number
  revision: number
}

/** A person with a promised list that the page must look up in the log. */
export interface PromisedPerson {
  person: string
  fromRevision: number
}

export interface ProxyResponse {
  status: number
  /** names in lower case */
  headers: Record<string, string>
  body: string
}

/** The entry's key as this account keeps it from now on. */
export interface ReceivedCek {
  encryptedCek: string
  cekNonce: string
}

export interface RecipientWrap {
  shareId: string
  wrappedCek: string
  wrappedCekNonce: string
  recipientKeyHash: string
}

/** The recovery words are shown once. The front end stores the blob and its nonce on the account's server,
 *  and fetches them when the words are used. */
export interface RecoveryKeyResult {
  recovery_key_mnemonic: string
  recovery_blob: number[]
  recovery_nonce: number[]
}

export interface ReencryptEntryInput {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  sourceTeamId?: string | null
  targetTeamId?: string | null
  sourceEntryId: string
  entryType?: TeamEntryType | null
  newEntryId: string
  idMappings?: Record<string, string> | null
  newTitle?: string | null
  prefixWithCopy?: boolean
  copyTitleStyle?: CopyTitleStyle | null
  dropHostCredentials?: HostCredential[]
  expectedUserId: string
  sourcePersonalWorkspaceId?: string | null
  targetPersonalWorkspaceId?: string | null
}

export interface RefusedByHost {
  request: ShellRequest
}

/** Opens an account without its password, together with the session key in the credential store. */
export interface RememberedSession {
  userId: string
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
  createdAt: number
}

/** One line in a list of files. */
export interface RemoteEntry {
  name: PagePath
  path: PagePath
  /** false for a link, whatever it leads to */
  isDir: boolean
  size?: number
  /** seconds since 1970 */
  modified?: number
  /** as "rwxr-xr-x" */
  permissions?: string
  isHidden: boolean
  uid?: number
  owner?: string
  /** only for links */
  isLink?: boolean
  /** only for files that have a set-user-ID or set-group-ID bit */
  hasSetId?: boolean
}

export interface RemoteListing {
  path: PagePath
  /** folders first, each group by name */
  entries: RemoteEntry[]
}

/** The entries that made room for newer ones. */
export interface RemovedActivity {
  count: number
  /** the time of the latest */
  until: number
}

export interface Resolved {
  id: string
}

/** One step in the history of an account's keys. */
export interface Revision {
  revision: number
  kind: number
  /** the text of a signed key list, or a mark that the keys are gone */
  value: string
  minEpochId: number
  coPath: CoPath
}

export interface Revoke {
  userId: string
}

export interface RewrapInput {
  expectedUserId: string
  entryId: string
  entryType: PortableKind
  encryptedCek: string
  cekNonce: string
  ownerEncryptedPrivateKey: string
  ownerPrivateKeyNonce: string
  currentList: SignedList
  recipients: RewrapRecipient[]
  liveInvitationIds: string[]
}

export interface RewrapRecipient {
  shareId: string
  userId: string
  publicKey: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

export interface RewrapResult {
  expectedGeneration: number
  wraps: RecipientWrap[]
  shareList: SignedList
}

/** What a member may do in a team. Each role includes the rights of those before it. */
export type Role = "viewer" | "maintainer" | "admin" | "owner"

/** An entry of the team whose key is to be sealed again. For known hosts the payload is needed, too, as their
 *  lookup value depends on the team's key. */
export interface RotateTeamTekEntryInput {
  kind: string
  id: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload?: string | null
  payloadNonce?: string | null
  payloadAad?: string | null
}

export interface RotateTeamTekInput {
  teamId: string
  entries: RotateTeamTekEntryInput[]
  members: RotateTeamTekMemberInput[]
  inviterEncryptedPrivateKey: string
  inviterPrivateKeyNonce: string
  expectedUserId: string
  encryptedPayload: string
  payloadNonce: string
  keyChain: ChainEntry[]
}

export interface RotateTeamTekMemberInput {
  userId: string
  x25519PublicKey: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

/** Everything that a page uploads when a team gets a new key. */
export interface RotateTeamTekResult {
  entries: RotatedTeamEntry[]
  members: RotatedTeamMember[]
  /** the account's own copy */
  selfEncryptedTek: string
  /** the account's own copy */
  selfTekNonce: string
  newTekVersion: number
  /** of the team itself */
  encryptedPayload: string
  /** of the team itself */
  payloadNonce: string
  keyLink: TeamKeyLink
  verification: ChainVerification
  /** Known hosts whose payload doesn't open: they can't be found under the new key. Left out when there are
   *  none. */
  unreadableFingerprints?: string[]
}

export interface RotatedTeamEntry {
  kind: string
  id: string
  encryptedCek: string
  cekNonce: string
  /** only of known hosts */
  hostnameHash?: string
}

export interface RotatedTeamMember {
  userId: string
  inviteBlob: string
  inviteBlobNonce: string
}

/** The activities that a restart would interrupt. */
export interface RuntimeActivitySnapshot {
  activeSshSessions: number
  activeSftpSessions: number
  activeSftpJobs: number
  activeSftpWatchers: number
  activeTunnels: number
}

/** The user's decision about a person's safety number. If it was verified, only the key that was compared is
 *  accepted for that person. */
export interface SafetyMark {
  person: string
  /** standard base64 */
  signingKey: string | null
  verified: boolean
  /** in milliseconds since 1970 */
  updatedAt: number
}

/** The user's decision about a person's safety number. If it was verified, only the key that was compared is
 *  accepted for that person. */
export interface SafetyMarkInput {
  person: string
  /** standard base64 */
  signingKey?: string | null
  verified: boolean
  /** in milliseconds since 1970 */
  updatedAt: number
}

/** the person has published no keys yet */
export interface SafetyNumberNoList {
  userId: string
}

/** A person's safety number in the form for pages, or the reason why there is none. */
export interface SafetyNumberReady {
  userId: string
  safetyNumber: string
  signingKey: string
  status: SafetyNumberStatus
}

export interface SafetyNumberRefused {
  userId: string
  reason: string
}

export type SafetyNumberStatus =
  | "verified"
  /** verified, but the person has another key now */
  | "changed"
  | "unverified"

/** A host with all its settings, from all blocks that apply to it. */
export interface ScannedHost {
  name: string
  hostname: string
  port: number
  username: string
  /** in the order in which `ssh` tries them */
  keyPaths: string[]
  /** names of other hosts of the scan, in the order of connecting */
  jumpHosts: string[]
  portForwards: ForwardSpec[]
  /** keywords that a host of the vault has no field for */
  leftOut: string[]
}

export interface ScannedKey {
  path: string
  /** as the file of a private key */
  exists: boolean
  encrypted: boolean
  /** if it can be read without the passphrase */
  fingerprint?: string
  /** why it can't be imported, though it exists */
  refusal?: string
  hosts: string[]
}

export interface SealForRecipientInput {
  expectedUserId: string
  entryId: string
  entryType: PortableKind
  encryptedCek: string
  cekNonce: string
  ownerEncryptedPrivateKey: string
  ownerPrivateKeyNonce: string
  recipientUserId: string
  invitationId: string
  recipientEmail: string
  recipientPublicKey: string
  recipientSignedKeyList?: SignedKeyList | null
  recipientKeyTransparency?: KeyTransparencyLookup | null
  currentList: SignedList
  liveInvitationIds: string[]
}

export interface SealForRecipientResult {
  generation: number
  wrappedCek: string
  wrappedCekNonce: string
  recipientKeyHash: string
  shareList: SignedList
}

export interface SealKeyInput {
  expectedUserId: string
  path: string
  passphrase?: string | null
  label: string
  teamId?: string | null
  personalWorkspaceId?: string | null
  schemaVersion: number
}

/** An encrypted entry in the form that records store: standard base64, and the text that its payload is bound
 *  to, which must not change by a byte. Records inherit from it. */
export interface SealedFields {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
}

export interface SealedKeyEntry {
  entry: EncryptedEntry
  label: string
  keyType: string
  fingerprint: string
}

export interface SealedTeamPayload {
  encryptedPayload: string
  payloadNonce: string
}

export type SecretKind =
  | "password"
  | "passphrase"
  /** one that can be used only once */
  | "code"
  /** there is nothing to type: the user must choose one for the host */
  | "key"

/** Signing in to a host failed because a secret is missing or wrong. The failed call returns after this
 *  event. */
export interface SecretWanted {
  hostId: string
  secret: SecretKind
  /** the encrypted key's, for a passphrase */
  keyId: string | null
  /** what the host responded to the password, if it said anything */
  message?: string
  /** else what it said before, which may not be the reason */
  notice?: string
  connectionId: string
}

export type SecurityKeyType = "sk-ed25519" | "sk-ecdsa"

/** The members of the account's remembered session that the front end stores. */
export interface SekSession {
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
}

/** What the server has sent about a person: their published keys, if any, and the log's response about them. */
export interface ServedPerson {
  userId: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

export interface ServerExportKey {
  exportKey: string
}

export type ServerMode = "cloud" | "standalone"

/** How a terminal session ended, for its page. */
export interface SessionEnd {
  exitStatus: number | null
  lost: ({ kind: "timedOut" }) | ({ kind: "unreachable" }) | ({ kind: "reset" }) | ({ kind: "ended" }) | ({ kind: "closedByHost" } & ClosedByHost) | ({ kind: "other" }) | ({ kind: "refusedByHost" } & RefusedByHost) | null
  /** why it was lost, for the user */
  why?: string
}

/** A terminal's last output, and how it ended if it has. */
export type SessionHistory = { chunks: number[][]; ended: SessionEnd | null }

/** The folder for session logs, for pages. */
export interface SessionLogFolder {
  path: string
  /** whether the user has chosen it */
  custom: boolean
  /** whether its file system keeps logs private */
  private: boolean
}

/** The state of one session's log, for pages. */
export interface SessionLogStatus {
  sessionId: string
  state: LogState
  /** of the current file, or of the last one */
  path: string | null
  /** why it failed */
  error: string | null
}

/** Each tab is either in the list of one window, or a pane of a tab that is. Panes have no panes of their
 *  own. A tab that is split is one of its own panes. */
export interface SessionState {
  /** by key; "main" is always there */
  windows: Record<string, SessionWindow>
  tabs: Record<string, SessionTab>
  /** increases with each change */
  version: number
}

export interface SessionTab {
  id: string
  title: string
  type: TabType
  status: TabStatus
  sshSessionId: string | null
  sftpSessionId: string | null
  hostId: string | null
  metadata: TabMetadata
  /** in seconds */
  createdAt: number
  panes: PaneLayout | null
  /** see Workspace::keep_unsaved() */
  unsaved: boolean
  /** whether the host of a connected session doesn't respond */
  silent: boolean
}

export interface SessionWindow {
  /** null for the main window */
  id: string | null
  /** "main", or "detached-" and the id; events name the window so */
  label: string
  /** in the order of the strip, without panes of split tabs */
  tabIds: string[]
  /** null for home, in the main window */
  activeTabId: string | null
  createdAt: number
  windowType: WindowType
}

export interface SftpOpenSessionInput {
  hostEntryId: string
  connectionId?: string | null
  /** An identity of the vault that is used instead of the host's own credential ("Connect as"). */
  overrideIdentityId?: string | null
  /** The same for jump hosts, by host id. */
  jumpOverrideIdentityIds?: Record<string, string>
  /** The teams whose hosts accept only hardware keys. */
  hardwareKeyTeamIds?: string[]
  /** of a lost session to connect again; else a new one */
  sessionId?: string | null
  /** the terminal whose working folder to show first */
  terminalSessionId?: string | null
  /** the file session whose connection to share */
  besideSessionId?: string | null
}

/** What a page needs to know of a file session. */
export interface SftpSessionState {
  sessionId: string
  remoteHome: PagePath
  hostname: string
  username: string
  port: number
  /** elevated for a root login */
  privilegeMode: PrivilegeMode
  elevatedVia?: string
}

export type ShellRequest = "terminal" | "shell"

export interface SignIn {
  id: string
  tabId: string
}

export type SignInMethod = "email" | "google" | "github" | "sso"

export interface SignOwnChainRevokeInput {
  teamId: string
  keyChain: ChainEntry[]
  expectedUserId: string
}

export interface SignShareListInput {
  expectedUserId: string
  list: string
  previous?: SignedList | null
}

export interface SignTeamAdminLinkInput {
  teamId: string
  keyChain: ChainEntry[]
  change: ({ kind: "grant" } & Grant) | ({ kind: "revoke" } & Revoke)
  expectedUserId: string
  granteeSignedKeyList?: SignedKeyList | null
  granteeKeyTransparency?: KeyTransparencyLookup | null
}

/** An entry as its owner signed it. */
export interface SignedEntryState {
  entryId: string
  cekVersion: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  signature: string
}

export interface SignedIn {
  id: string
}

/** The public keys that an account publishes. `data` is JSON text: pass it on unchanged, or the signature
 *  becomes invalid. */
export interface SignedKeyList {
  data: string
  signature: string
}

/** A share list as it is sent. Its text is signed byte for byte: pass it on unchanged. */
export interface SignedList {
  list: string
  signature: string
}

export interface Size {
  width: number
  height: number
}

export type SnapshotScope = "global" | "team"

export interface SourceEmpty {
  windowId: string
}

/** side by side, one above the other */
export type SplitOrientation = "row" | "column"

export type SqlBatchStatement = { sql: string; params: unknown[]; method: SqlMethod }

export type SqlMethod =
  /** reads all rows */
  | "all"
  /** reads the first row */
  | "get"
  /** changes rows */
  | "run"

export interface SqlResult {
  /** by column name, sorted */
  rows: (Record<string, unknown>)[]
  columns: string[]
  rowsAffected: number
  lastInsertRowid: number | null
}

export interface SshConfigExportInput {
  expectedUserId: string
  workspaceName: string
  hosts: ExportHostRef[]
}

/** A terminal to open. */
export interface SshConnectInput {
  hostEntryId: string
  connectionId?: string | null
  sessionId?: string | null
  /** An identity of the vault that is used instead of the host's own credential ("Connect as"). */
  overrideIdentityId?: string | null
  /** The same for jump hosts, by host id. */
  jumpOverrideIdentityIds?: Record<string, string>
  /** The teams whose hosts accept only hardware keys. */
  hardwareKeyTeamIds?: string[]
  /** an ended one, whose output the new history begins with */
  formerSessionId?: string | null
  sessionLog?: HostChoice | null
  sessionLogAllowedTeamIds?: string[]
  /** The terminal's size, if it's known already. Some network devices ignore later changes, or even
   *  disconnect. */
  cols?: number | null
  rows?: number | null
}

export type SshHostAuthType = "password" | "publicKey" | "identity" | "fido2Key" | "none"

/** A host as its page shows it. */
export interface SshHostData {
  metadata: SshHostInfo
  /** only when it was asked for */
  password?: string
  notes?: string
}

/** What lists and pickers show of a host. It holds no secret. */
export interface SshHostInfo {
  id: string
  name: string
  host: string
  port: number
  username: string
  authType: SshHostAuthType
  sshKeyId?: string
  identityId?: string
  fido2KeyId?: string
  tags?: string[]
  /** see sign_in_key_ids(); only if there are several */
  sshKeyIds?: string[]
  /** this and the next one: never empty */
  jumpHostIds?: string[]
  portForwards?: ForwardSpec[]
  icon?: string
  os?: OsInfo
  createdAt: number
  /** in characters; see sign_in_password() */
  passwordLength?: number
  /** the identity that the saved password is for */
  passwordIdentityId?: string
}

export interface StatusChange {
  status: JobStatus
  errorMessage?: string
}

/** Swaps places with the target. */
export interface Swap {
  target: string
}

export interface TabClosed {
  tabId: string
  /** left out for panes that are closed with their tab */
  windowId?: string | null
  version: number
}

export interface TabCreated {
  tab: SessionTab
  windowId: string | null
  version: number
}

export interface TabMetadata {
  hostname: string | null
  username: string | null
  port: number | null
  errorMessage: string | null
  remoteHome: string | null
  currentDirectory: string | null
  localCurrentDirectory: string | null
  privilegeMode: string | null
  elevatedVia: string | null
  remotePath: string | null
  fileSessionId: string | null
  settingsSection: string | null
  page: string | null
  hostIcon: string | null
  /** the secret that was missing or rejected, as pages write it */
  wanted: string | null
  /** why the session isn't logged, as pages write it */
  logFailure: string | null
  /** what the user chose for this connection alone, as pages write it */
  connectAs: string | null
  /** the port forwards that end with its session, as pages write them */
  forwards: string | null
  /** where its session leads or last led, as in "10.0.0.5:22 via gw:22 (SHA256:…)" */
  server: string | null
  errorKind: ErrorKind | null
}

export interface TabMetadataInput {
  hostname?: string | null
  username?: string | null
  port?: number | null
  errorMessage?: string | null
  remoteHome?: string | null
  currentDirectory?: string | null
  localCurrentDirectory?: string | null
  privilegeMode?: string | null
  elevatedVia?: string | null
  remotePath?: string | null
  fileSessionId?: string | null
  settingsSection?: string | null
  page?: string | null
  hostIcon?: string | null
  /** the secret that was missing or rejected, as pages write it */
  wanted?: string | null
  /** why the session isn't logged, as pages write it */
  logFailure?: string | null
  /** what the user chose for this connection alone, as pages write it */
  connectAs?: string | null
  /** the port forwards that end with its session, as pages write them */
  forwards?: string | null
  /** where its session leads or last led, as in "10.0.0.5:22 via gw:22 (SHA256:…)" */
  server?: string | null
  errorKind?: ErrorKind | null
}

export interface TabMoved {
  tabId: string
  fromWindowId: string | null
  toWindowId: string | null
  index: number | null
  version: number
}

export interface TabPosition {
  tabId: string
  x: number
  width: number
}

export interface TabReordered {
  windowId: string | null
  tabId: string
  newIndex: number
  version: number
}

/** Follows the tab's session automatically once the tab has a session's id. */
export type TabStatus = "connecting" | "connected" | "disconnected" | "error"

export type TabType = "ssh" | "sftp" | "welcome" | "file-editor" | "settings" | "page"

export interface TabUpdated {
  tab: SessionTab
  version: number
}

/** Missing members stay as they are. The metadata is replaced as a whole. */
export interface TabUpdates {
  title?: string | null
  tabType?: TabType | null
  status?: TabStatus | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
  hostId?: string | null
  metadata?: TabMetadataInput | null
}

/** A team that allows agents. Teams without a policy don't. */
export interface TeamAgentPolicy {
  id: string
  limits?: LimitsInput | null
}

/** The types of a team's entries, which their sealed texts contain. */
export type TeamEntryType = "ssh-key" | "identity" | "ssh-host"

export interface TeamInviteBlob {
  inviteBlob: string
  inviteBlobNonce: string
}

export interface TeamKeyLink {
  /** the link's position in the chain, from 1 */
  seq: number
  /** empty in the first link, the root */
  prevHash: string
  tekVersion: number
  /** see tek_commitment() */
  tekCommitment: string
  /** all members, sorted by the bytes of their ids */
  members: ChainMember[]
  signerUserId: string
  signature: string
}

export interface TeamStatus {
  teamId: string
  isLoaded: boolean
  tekVersion: number | null
  role: Role | null
}

/** What a write must contain: the version of the team's key, and the entry's key, sealed again if it was
 *  sealed under an earlier one. */
export interface TeamWriteBinding {
  tekVersion: number
  encryptedCek: string | null
  cekNonce: string | null
}

export interface TerminalRequest {
  hostId: string
  agentName: string
  /** what agents may do on the host */
  levels: Limits
  requestId: string
  terminalId: string
}

export interface TouchComplete {
  sessionId: string
  success: boolean
  error?: string
}

export interface TouchRequired {
  sessionId: string
  message: string
  deviceName: string
}

/** A folder that is copied: its files are jobs that name it. */
export interface TransferBatch {
  batchId: string
  sessionId: string
  direction: TransferDirection
  displayName: PagePath
  localRootPath: PagePath
  remoteRootPath: PagePath
  totalFiles: number
  totalDirectories: number
  totalBytes: number
  createdAt: number
}

/** A file that would be copied, and the one that is in its way. */
export interface TransferConflict {
  jobId: string
  source: ConflictFileInfo
  target: ConflictFileInfo
  parentBatchId?: string
}

export type TransferDirection = "upload" | "download"

/** One file that is copied. */
export interface TransferJob {
  jobId: string
  sessionId: string
  direction: TransferDirection
  localPath: PagePath
  remotePath: PagePath
  status: JobStatus
  totalBytes?: number
  transferredBytes: number
  errorMessage?: string
  errorKind?: ErrorKind
  conflictPolicy?: ConflictPolicy
  parentBatchId?: string
}

/** The user's hosts and folders, as sent by the pages. */
export interface Tree {
  hosts?: Record<string, TreeHost>
  folders?: Record<string, TreeFolder>
}

export interface TreeFolder {
  parentId?: string | null
  teamId?: string | null
  name: string
}

export interface TreeHost {
  folderId?: string | null
  label: HostLabelInput
}

/** The running forwards of a host. They share a connection. */
export interface TunnelRecord {
  hostId: string
  hostName: string
  state: TunnelState
  error: string | null
  forwards: ForwardRecord[]
}

export interface TunnelStartInput {
  hostEntryId: string
  connectionId?: string | null
  forwards?: ForwardSpecInput[]
  /** An identity of the vault that is used instead of the host's own credential ("Connect as"). */
  overrideIdentityId?: string | null
  /** The same for jump hosts, by host id. */
  jumpOverrideIdentityIds?: Record<string, string>
  /** The teams whose hosts accept only hardware keys. */
  hardwareKeyTeamIds?: string[]
  /** of the terminal with which the forwards end */
  sessionId?: string | null
}

export interface TunnelStartResult {
  /** all running tunnels */
  tunnels: TunnelRecord[]
  failed: FailedForward[]
  /** whether this opened the connection to the host */
  opened: boolean
}

export type TunnelState = "connecting" | "open" | "reconnecting" | "lost"

export interface UnconfirmedKey {
  hostname: string
  port: number
  fingerprint: string
  hostKeyType: string
}

export interface Unproven {
  reason: string
}

export interface UpdateEntryInput {
  entryId: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  teamId?: string | null
  entryType?: TeamEntryType | null
  updatesJson: string
  expectedUserId: string
  personalWorkspaceId?: string | null
  /** a personal entry gets a new key; a team's always does */
  rotateCek?: boolean
}

/** As the server sends it; the texts are standard base64. */
export interface UserEncryptionData {
  encryptedDek: string
  dekNonce: string
  argon2Salt: string
  argon2Params: Argon2Params
  dekVersion: number
  encryptedSigningKey?: string | null
  signingKeyNonce?: string | null
}

export interface VaultGeneratedKeyPair {
  publicKey: string
  privateKey: string
  fingerprint: string
  keyType: string
  comment: string
}

export interface WatchChange {
  watchId: string
  sessionId: string
  localPath: PagePath
  remotePath: PagePath
}

/** A local copy of a host's file that is open in a program on this computer. */
export interface WatchInfo {
  watchId: string
  sessionId: string
  remotePath: PagePath
  localPath: PagePath
  programPath: PagePath
  state: CopyState
}

export interface WebSocketEnd {
  code: number
  reason: string
}

export interface WebSocketMessage {
  message: string
}

export interface WindowAtPosition {
  found: boolean
  windowId: string | null
}

/** The position of a window and its tab bar on the screen, in CSS pixels: `screenX` plus the distance in the
 *  page. */
export interface WindowBounds {
  x: number
  y: number
  width: number
  height: number
  tabBarHeight: number
  tabPositions: TabPosition[]
}

export interface WindowChange {
  window: SessionWindow
  version: number
}

export interface WindowClosed {
  windowId: string
  tabIds: string[]
  version: number
}

/** A request for an agent that only the main window can fulfil. The page responds with agents_bridge_answer. */
export interface WindowRequest {
  hostId: string
  agentName: string
  /** what agents may do on the host */
  levels: Limits
  requestId: string
}

export type WindowType = "connection" | "file-editor" | "mixed"

/** A secret in a parked copy, which isn't shown. */
export interface WithheldField {
  label: string
  reason: string
  /** in characters */
  length?: number
}

/** As the server receives it, with all bytes as numbers. Salt and costs stay zero, as no password is
 *  stretched. */
export interface WrappedDekRecord {
  encryptedDek: number[]
  dekNonce: number[]
  argon2Salt: number[]
  argon2Params: Argon2Params
}
