// What pages and the back end exchange. The back end writes this file: see tests/app/contract_test.cpp.

export interface Commands {
  accounts_list(): AccountListEntry[]
  accounts_record(args: { userId: string; authUrl: string; serverMode: string; selfHostedUrl?: string | null; profile: AccountProfileInput }): null
  accounts_remove(args: { userId: string }): null
  agents_acknowledge_hosts(args: { hostIds: string[] }): string[]
  agents_answer_approval(args: { id: string; answer: ApprovalAnswer }): null
  agents_answer_password(args: { id: string; password: string }): null
  agents_bridge_answer(args: { requestId: string; value?: unknown | null; error?: string | null }): boolean
  agents_clear_activity(args: { expectedUserId: string }): null
  agents_create_key(args: { name: string }): CreatedKey
  agents_get_state(): AgentsSnapshot
  agents_list_activity(): ActivityEntry[]
  agents_normalize_rule(args: { rule: string }): string
  agents_revoke_key(args: { id: string }): AgentsSnapshot
  agents_set_enabled(args: { enabled: boolean }): AgentsSnapshot
  agents_set_folder_grant(args: { folderId: string; grant?: FolderGrantInput | null }): AgentsSnapshot
  agents_set_host_blocked(args: { hostId: string; blocked: boolean }): AgentsSnapshot
  agents_set_host_share(args: { hostId: string; share?: HostShareInput | null }): AgentsSnapshot
  agents_set_port(args: { port: number }): AgentsSnapshot
  agents_set_team_policy(args: { teams: TeamAgentPolicy[] }): null
  agents_set_tree(args: { tree: Tree }): null
  agents_terminal_info(args: { sessionId: string }): AgentTerminalInfo | null
  agents_terminal_take_over(args: { sessionId: string }): boolean
  agents_update_labels(args: { labels: Record<string, HostLabelInput> }): null
  "app.version"(): string
  ask_for_attention(): null
  "cache.start_over"(): null
  cache_apply_full_sync_snapshot(args: { snapshot: FullSyncSnapshotPayload }): FullSyncSnapshotResult
  cache_clear_active_user(): null
  cache_delete_offline_session(args: { userId: string }): null
  cache_delete_remembered_session(args: { userId: string }): null
  cache_execute_sql(args: { sql: string; params: unknown[]; method: string }): SqlResult
  cache_execute_sql_batch(args: { statements: SqlBatchStatement[] }): SqlResult[]
  cache_get_active_user_id(): string | null
  cache_get_device_id(): string
  cache_get_local_startup_state(): LocalStartupState
  cache_init(args: { userId: string }): string
  cache_init_device(): string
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
  cache_wipe_local_data(args: { userId?: string | null }): boolean
  "clipboard-manager.read_text"(): string
  "clipboard-manager.write_secret"(args: { text: string }): null
  "clipboard-manager.write_text"(args: { text: string }): null
  close_detached_window(): null
  cloud_fetch(args: { url: string; method: string; headers?: Record<string, string> | null; body?: string | null; userId?: string | null }): ProxyResponse
  create_detached_window(args: { tabId: string; backgroundColor?: Colour | null; title?: string | null }): string
  create_detached_window_at_position(args: { input: DetachedWindowInput }): null
  "deep-link.get_current"(): string[] | null
  device_attest(args: { server: string; expectedUserId: string }): AttestationAnswer
  "dialog.open"(args: { options: DialogOptions }): unknown
  "dialog.save"(args: { options: DialogOptions }): string | null
  drag_cancel(): null
  drag_detach_tab(args: { input: DetachTabInput }): string
  drag_set_pane_placement(args: { placement?: ({ kind: "beside" } & Beside) | ({ kind: "edge" } & Edge) | ({ kind: "swap" } & Swap) | null }): null
  drag_start(args: { tabId: string; fromWindowId?: string | null; cursorX: number; cursorY: number; grabOffsetX: number; singleTabWindow: boolean; tabOffsetX?: number | null; tabOffsetY?: number | null }): null
  "event.emit"(args: { event: string; payload?: unknown | null }): null
  "event.emit_to"(args: { target: string; event: string; payload?: unknown | null }): null
  "event.listen"(args: { event: string }): null
  "event.unlisten"(args: { event: string }): null
  fido2_answer_pin_prompt(args: { promptId: string; pin?: string | null }): null
  fido2_check_pin_required(args: { devicePath: string }): boolean
  fido2_generate_key(args: { options: Fido2KeyGenOptions }): Fido2Key
  fido2_list_devices(): Fido2Device[]
  fido2_verify_pin(args: { devicePath: string; pin: string }): null
  finalize_detached_window(args: { windowId: string }): null
  fingerprint_clear_all(): null
  fingerprint_encrypt(args: { input: FingerprintEncryptInput }): EncryptedFingerprintRecord
  fingerprint_get(args: { hostname: string; port: number; teamId?: string | null }): unknown
  fingerprint_hostname_hash(args: { hostname: string; port: number; teamId?: string | null; expectedUserId: string }): string
  fingerprint_list_all(): unknown[]
  fingerprint_load(args: { record: EncryptedFingerprintRecordInput }): null
  fingerprint_remove(args: { id: string }): null
  fingerprint_team_write_hostname_hash(args: { teamId: string; encryptedCek: string; cekNonce: string; encryptedPayload: string; payloadNonce: string; payloadAad: string; expectedUserId: string }): string
  focus_detached_window(args: { windowId: string }): null
  folder_decrypt(args: { encryptedEntry: EncryptedEntryInput }): FolderSummary
  folder_decrypt_batch(args: { encryptedEntries: EncryptedEntryInput[] }): FolderSummary[]
  generate_random_bytes(args: { length: ByteCount }): number[]
  get_window_at_position(args: { x: number; y: number; excludeWindowId?: string | null }): WindowAtPosition
  hide_detached_window(args: { windowId: string }): null
  host_clear_all(): null
  host_forget_host_key(args: { hostname: string; port: number }): string[]
  host_get_data(args: { hostId: string; includePassword: boolean }): SshHostData
  host_get_encrypted(args: { hostId: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }): EncryptedEntry
  host_list_cached(): SshHostInfo[]
  host_load(args: { encryptedHost: EncryptedEntryInput }): SshHostInfo
  host_unload(args: { hostId: string }): boolean
  host_update_and_encrypt(args: { hostId: string; updatesJson: string; teamId?: string | null; personalWorkspaceId?: string | null; keepWrap?: KeptCekWrap | null }): EncryptedEntry
  inspect_parked_payload(args: { entityType: string; entityId: string; payload: string; teamId?: string | null }): InspectedPayload
  "keychain.is_awaited"(): boolean
  keychain_delete_token(args: { userId: string }): null
  keychain_has_token(args: { userId: string }): boolean
  "km.find_unknown_recovery_word"(args: { words: string }): string | null
  km_accept_team_invite(args: { input: AcceptTeamInviteInput }): AcceptedTeamInvite
  km_bound_recovery_proof_public_key(args: { userId: string }): BoundRecoveryProofKey
  km_create_team_invite_blob(args: { input: CreateInviteBlobInput }): TeamInviteBlob
  km_create_vault_entry(args: { payloadJson: string; entryId: string; expectedUserId: string; personalWorkspaceId?: string | null }): SealedFields
  km_generate_recovery_key(args: { current?: CurrentSecretProof | null; setupFlowId?: string | null }): RecoveryKeyResult
  km_generate_signing_keypair(args: { expectedUserId?: string | null }): CryptoGeneratedKeyPair
  km_generate_x25519_keypair(args: { expectedUserId?: string | null }): CryptoGeneratedKeyPair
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
  km_local_vault_finish_upgrade(args: { userId: string }): null
  km_local_vault_new_recovery_key(args: { userId: string; password?: string | null }): string
  km_local_vault_prepare_upgrade(args: { userId: string; flowId: string; dekVersion: number }): LocalVaultUpgradeBundle
  km_local_vault_recover(args: { input: LocalVaultRecoverInput }): null
  km_local_vault_rename(args: { userId: string; displayName?: string | null }): null
  km_local_vault_restore_session(args: { userId: string }): LocalVaultRestoreResult
  km_local_vault_server_matches(args: { userId: string; flowId: string; encryptedDek: string; dekNonce: string; dekVersion: number }): boolean
  km_local_vault_unlock(args: { input: LocalVaultUnlockInput }): null
  km_login_with_export_key(args: { exportKey: string; encryptionData: UserEncryptionData; userId: string }): null
  km_login_with_pending_export_key(args: { flowId: string; encryptionData: UserEncryptionData; userId: string }): null
  km_logout(args: { keepExportKeyFlowId?: string | null }): null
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
  "local.read_link"(args: { path: PagePath }): PagePath
  local_canonicalize(args: { path: PagePath }): PagePath
  local_create_archive(args: { baseDir: PagePath; sourceNames: PagePath[]; outputName: PagePath; format: string }): null
  local_create_dir(args: { path: PagePath }): null
  local_create_file(args: { path: PagePath }): null
  local_delete(args: { path: PagePath }): null
  local_extract_archive(args: { archivePath: PagePath; destinationDir: PagePath }): null
  local_get_downloads_dir(): PagePath
  local_get_drives(): Drive[]
  local_get_home_dir(): PagePath
  local_get_path_info(args: { path: PagePath }): RemoteEntry | null
  local_list_archive_contents(args: { archivePath: PagePath }): ArchiveEntry[]
  local_list_dir(args: { path: PagePath }): RemoteListing
  local_read_text_file(args: { path: PagePath }): string
  local_rename(args: { from: PagePath; to: PagePath }): null
  local_vault_list(): LocalVaultSummary[]
  local_write_text_file(args: { path: PagePath; content: string; permissions?: number | null }): null
  open_file_editor_window(args: { windowId: string; sourceX?: number | null; sourceY?: number | null; sourceWidth?: number | null; sourceHeight?: number | null; backgroundColor?: Colour | null }): null
  "opener.open_url"(args: { url: string }): null
  pending_export_key_clear(args: { flowId: string }): null
  pending_export_key_clear_all(): null
  pending_export_key_clear_all_except(args: { flowId: string }): null
  pending_export_key_store(args: { flowId: string; exportKey: string }): null
  "process.restart"(): null
  sek_clear_session(args: { userId: string }): null
  sek_disable_auto_unlock(args: { userId: string }): null
  sek_store_session(args: { userId: string }): SekSession
  selfhosted_fetch(args: { url: string; method: string; headers?: Record<string, string> | null; body?: string | null; userId?: string | null }): ProxyResponse
  session_add_unsaved(args: { tabId: string; piece: string }): null
  session_close_pane(args: { tabId: string }): null
  session_close_tab(args: { tabId: string }): null
  session_close_window(args: { windowId: string }): null
  session_create_tab(args: { windowId?: string | null; config: CreateTabConfig }): SessionTab
  session_create_window(args: { windowType?: WindowType | null }): string
  session_get_state(): SessionState
  session_get_tab(args: { tabId: string }): SessionTab | null
  session_get_unsaved(args: { tabId: string }): string[]
  session_get_window(args: { windowId?: string | null }): SessionWindow
  session_get_window_tabs(args: { windowId?: string | null }): SessionTab[]
  session_keep_unsaved(args: { tabId: string; pieces: string[] }): null
  session_log_choose_folder(): SessionLogFolder | null
  session_log_folder(): SessionLogFolder
  session_log_open_folder(): null
  session_log_reset_folder(): SessionLogFolder
  session_move_pane_to_tab(args: { tabId: string; toWindowId?: string | null; index?: number | null }): null
  session_move_tab(args: { tabId: string; toWindowId?: string | null; index?: number | null }): null
  session_place_pane(args: { tabId: string; placement: ({ kind: "beside" } & Beside) | ({ kind: "edge" } & Edge) | ({ kind: "swap" } & Swap) }): null
  session_register_window_bounds(args: { windowId?: string | null; bounds: WindowBounds }): null
  session_reorder_tab(args: { windowId?: string | null; tabId: string; newIndex: number }): null
  session_set_active_tab(args: { windowId?: string | null; tabId?: string | null }): null
  session_set_pane_broadcast(args: { tabId: string; enabled: boolean }): null
  session_set_pane_name(args: { tabId: string; name?: string | null }): null
  session_set_pane_ratio(args: { tabId: string; splitId: string; ratio: number }): null
  session_set_window_type(args: { windowId?: string | null; windowType: WindowType }): null
  session_split_pane(args: { tabId: string; orientation: SplitOrientation; newFirst?: boolean | null; config: CreateTabConfig }): SessionTab
  session_update_tab(args: { tabId: string; updates: TabUpdates }): SessionTab
  settings_decrypt(args: { record: EncryptedSettingsRecord; expectedUserId: string }): string
  "sftp.read_link"(args: { sessionId: string; path: PagePath }): PagePath
  sftp_archive_probe_capabilities(args: { sessionId: string }): ArchiveCapabilities
  sftp_cancel_job(args: { jobId: string }): null
  sftp_check_exists(args: { sessionId: string; path: PagePath }): RemoteEntry | null
  sftp_chmod(args: { sessionId: string; path: PagePath; mode: number; listedUid?: number | null }): null
  sftp_clear_finished_jobs(args: { sessionId: string }): null
  sftp_close_session(args: { sessionId: string }): null
  sftp_create_archive(args: { sessionId: string; baseDir: PagePath; sourceNames: PagePath[]; outputName: PagePath; format: string }): null
  sftp_create_file(args: { sessionId: string; path: PagePath }): null
  sftp_delete(args: { sessionId: string; path: PagePath }): null
  sftp_disable_elevation(args: { sessionId: string }): SftpSessionState
  sftp_enable_elevation(args: { sessionId: string; password?: string | null }): ({ status: "elevated" } & Elevated) | ({ status: "passwordRequired" }) | ({ status: "wrongPassword" })
  sftp_enqueue_directory_download(args: { sessionId: string; remotePath: PagePath; localPath: PagePath; partsMayFail?: boolean | null }): TransferBatch
  sftp_enqueue_directory_upload(args: { sessionId: string; localPath: PagePath; remotePath: PagePath; partsMayFail?: boolean | null }): TransferBatch
  sftp_enqueue_download(args: { sessionId: string; remotePath: PagePath; localPath: PagePath; parentBatchId?: string | null }): string
  sftp_enqueue_upload(args: { sessionId: string; localPath: PagePath; remotePath: PagePath; parentBatchId?: string | null; conflictPolicy?: ConflictPolicy | null }): string
  sftp_extract_archive(args: { sessionId: string; archivePath: PagePath; destinationDir: PagePath }): null
  sftp_get_job_conflict(args: { jobId: string }): TransferConflict | null
  sftp_get_session_state(args: { sessionId: string }): PagePath
  sftp_list_archive_contents(args: { sessionId: string; archivePath: PagePath }): ArchiveEntry[]
  sftp_list_dir(args: { sessionId: string; path: PagePath }): RemoteListing
  sftp_list_file_watchers(args: { sessionId: string }): WatchInfo[]
  sftp_list_jobs(args: { sessionId: string }): TransferJob[]
  sftp_list_transfer_batches(args: { sessionId: string }): TransferBatch[]
  sftp_mkdir(args: { sessionId: string; path: PagePath }): null
  sftp_open_session(args: { input: Wish }): SftpSessionState
  sftp_open_with_external(args: { sessionId: string; remotePath: PagePath; programPath: PagePath }): WatchInfo
  sftp_pause_job(args: { jobId: string }): null
  sftp_read_file(args: { sessionId: string; path: PagePath }): string
  sftp_rename(args: { sessionId: string; from: PagePath; to: PagePath }): null
  sftp_resolve_conflict(args: { jobId: string; policy: ConflictPolicy; wholeBatch?: boolean | null }): null
  sftp_resume_job(args: { jobId: string }): null
  sftp_retry_job(args: { jobId: string }): null
  sftp_set_current_directory(args: { sessionId: string; path: PagePath }): null
  sftp_stop_file_watcher(args: { watchId: string }): null
  sftp_write_file(args: { sessionId: string; path: PagePath; content: string }): null
  sftp_write_watched_file(args: { watchId: string; content: string }): null
  share_load_entry(args: { input: LoadSharedInput }): unknown
  share_note_list(args: { input: NoteShareListInput }): null
  share_open_received(args: { input: OpenReceivedInput }): ReceivedCek
  share_rewrap(args: { input: RewrapInput }): RewrapResult
  share_seal_for_recipient(args: { input: SealForRecipientInput }): SealForRecipientResult
  share_sign_list(args: { input: SignShareListInput }): SignedList
  show_detached_window(args: { windowId: string }): null
  show_main_window(): null
  spare_window_ready(): null
  ssh_ack_output(args: { sessionId: string; bytes: number }): null
  ssh_cancel_connection(args: { connectionId: string }): null
  ssh_check_companion_certificate(args: { keyFilePath: string }): CompanionCertificate | null
  ssh_clear_session_history(args: { sessionId: string }): null
  ssh_config_export(args: { input: SshConfigExportInput }): ConfigExport
  ssh_config_scan(args: { path?: string | null }): ConfigScan
  ssh_config_seal_key(args: { input: SealKeyInput }): SealedKeyEntry
  ssh_confirm_fingerprint(args: { connectionId: string; accept: boolean; hostId?: string | null; questionId?: string | null }): null
  ssh_connect_with_vault_entry(args: { input: SshConnectInput }): string
  ssh_detect_key_format(args: { content: string }): KeyFormatFound
  ssh_detect_os(args: { sessionId: string }): OsInfo | null
  ssh_disconnect(args: { sessionId: string }): null
  ssh_generate_keypair(args: { keyType: string; comment?: string | null; passphrase?: string | null }): VaultGeneratedKeyPair
  ssh_get_server_key(args: { sessionId: string }): string
  ssh_get_session_history(args: { sessionId: string; asEvent?: boolean | null }): SessionHistory
  ssh_import_key(args: { content: string; passphrase?: string | null }): ImportedKeyRecord
  ssh_parse_certificate(args: { certificate: string }): CertificateMetadata
  ssh_resize_terminal(args: { sessionId: string; cols: number; rows: number }): null
  ssh_send_data(args: { sessionId: string; data: number[] }): null
  ssh_session_logs(): SessionLogStatus[]
  ssh_session_logs_forbid(args: { teamIds: string[] }): null
  ssh_validate_certificate(args: { certificate: string; publicKey: string }): CertificateValidation
  ssh_validate_private_key(args: { privateKey: string; passphrase?: string | null }): KeyCheck
  ssh_validate_public_key(args: { publicKey: string }): KeyCheck
  "store.get"(args: { file: string; key: string }): unknown
  "store.set"(args: { file: string; values: Record<string, unknown> }): null
  system_os_label(): string
  tm_approve_directory_fill(args: { teamId: string; expectedUserId: string }): null
  tm_bind_team_write(args: { teamId: string; encryptedCek: string; cekNonce: string; expectedUserId: string }): TeamWriteBinding
  tm_create_vault_entry(args: { teamId: string; payloadJson: string; entryId: string; expectedUserId: string }): SealedFields
  tm_decrypt_pending_invite_team_name(args: { input: DecryptPendingInviteInput }): string
  tm_decrypt_team_payload(args: { teamId: string; encryptedPayload: string; payloadNonce: string }): string
  tm_encrypt_team_entry(args: { teamId: string; payload: string; entryId: string; expectedUserId: string }): SealedFields
  tm_encrypt_team_payload(args: { teamId: string; name: string; createdAt: number; expectedUserId: string }): SealedTeamPayload
  tm_forget_team_chain_pin(args: { teamId: string; expectedUserId: string }): null
  tm_generate_team_tek_passwordless(args: { teamId: string; expectedUserId: string }): GeneratedTeamKey
  tm_get_loaded_teams(): string[]
  tm_get_team_status(args: { teamId: string }): TeamStatus
  tm_is_team_loaded(args: { teamId: string }): boolean
  tm_load_team_and_get_name(args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; role: string; encryptedPayload: string; payloadNonce: string; keyChain: ChainEntry[] }): NamedTeam
  tm_load_team_key(args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; role: string; keyChain: ChainEntry[] }): ChainVerification
  tm_pin_team_chain(args: { teamId: string; keyChain: ChainEntry[]; expectedUserId: string }): ChainVerification
  tm_retire_team_key(args: { teamId: string; encryptedTek: string; tekNonce: string; tekVersion: number; keyChain: ChainEntry[] }): boolean
  tm_rotate_team_tek(args: { input: RotateTeamTekInput }): RotateTeamTekResult
  tm_set_team_role(args: { teamId: string; role: string }): boolean
  tm_sign_own_chain_revoke(args: { input: SignOwnChainRevokeInput }): TeamKeyLink
  tm_sign_team_admin_link(args: { input: SignTeamAdminLinkInput }): TeamKeyLink
  tm_unload_all_team_keys(): null
  tm_unload_team_key(args: { teamId: string }): null
  tunnel_confirm_close(): boolean
  tunnel_list(): TunnelRecord[]
  tunnel_start(args: { input: TunnelStartInput }): TunnelStartResult
  tunnel_stop(args: { hostEntryId: string; forwardId: string }): null
  tunnel_stop_host(args: { hostEntryId: string }): null
  "update.confirm_restart"(): boolean
  "update.is_supported"(): boolean
  update_detached_window_position(args: { windowId: string; x: number; y: number; tabOffsetX: number; tabOffsetY: number }): null
  update_download_artifact(args: { payload: DownloadUpdatePayload }): DownloadedUpdateArtifact
  update_get_runtime_activity_snapshot(): RuntimeActivitySnapshot
  update_install_downloaded(args: { payload: DownloadedInstallUpdatePayload }): InstalledUpdateVersions
  update_prune_downloaded_artifacts(args: { keep?: string | null }): string[]
  update_report_frontend_ready(): null
  update_verify_manifest_signature(args: { message: string; signature: string; keyId: string }): boolean
  "vault.check_password"(args: { userId: string; password?: string | null }): null
  vault_backup_auto_disable(args: { expectedUserId: string }): AutoBackupStatus
  vault_backup_auto_enable(args: { input: AutoBackupEnableInput }): AutoBackupStatus
  vault_backup_auto_run(args: { input: AutoBackupRunInput }): AutoBackupRunResult
  vault_backup_export(args: { input: BackupExportInput }): BackupExportResult
  vault_backup_import(args: { input: BackupFileInput }): BackupImportResult
  vault_backup_status(args: { expectedUserId: string }): AutoBackupStatus
  vm_clear_all(): null
  vm_export_key_bundle(args: { entryId: string }): KeyBundleExport
  vm_get_entry_data(args: { entryId: string; includeSensitive: boolean }): EntryData
  vm_load_identity_entries(args: { encryptedEntries: EncryptedEntryInput[] }): EntryLoadResult[]
  vm_load_identity_entry(args: { encryptedEntry: EncryptedEntryInput }): EntrySummary
  vm_load_key_entries(args: { encryptedEntries: EncryptedEntryInput[]; skipParsing?: boolean | null }): EntryLoadResult[]
  vm_load_key_entry(args: { encryptedEntry: EncryptedEntryInput }): EntrySummary
  vm_reencrypt_entry(args: { input: ReencryptEntryInput }): SealedFields
  vm_unload_entry(args: { entryId: string }): null
  vm_update_entry(args: { input: UpdateEntryInput }): SealedFields
  "window.close"(): null
  "window.hide"(): null
  "window.is_maximized"(): boolean
  "window.minimize"(): null
  "window.set_dark"(args: { dark?: boolean | null }): null
  "window.set_focus"(): null
  "window.show"(): null
  "window.start_dragging"(): null
  "window.toggle_maximize"(): null
  ws_proxy_close(args: { id: string }): null
  ws_proxy_open(args: { url: string; userId?: string | null; id?: string | null }): string
  ws_proxy_send(args: { id: string; message: string }): null
}

export interface Events {
  "agents://approval-requested": Approval
  "agents://approval-resolved": Resolved
  "agents://changed": Record<string, unknown>
  "deep-link://new-url": string[]
  "drag-end": DragEnd
  "drag-ghost-exit": GhostExit
  "drag-pane-exit": PaneExit
  "drag-source-empty": SourceEmpty
  "fido2-pin-required": PinRequired
  "fido2-touch-complete": TouchComplete
  [id: `fido2-touch-complete-${string}`]: TouchComplete
  "fido2-touch-required": TouchRequired
  [id: `fido2-touch-required-${string}`]: TouchRequired
  "files-dropped": PagePath[]
  [id: `sftp-job-conflict-${string}`]: TransferConflict
  [id: `sftp-job-progress-${string}`]: ProgressChange
  [id: `sftp-job-status-${string}`]: StatusChange
  "sftp-jobs-changed": TransferJob[]
  "sftp://file-watcher-changed": CopySaved
  "sftp://file-watcher-kept": WatchChange
  "sftp://file-watcher-stopped": string
  "spare-adopted": null
  [id: `ssh-data-${string}`]: Uint8Array
  [id: `ssh-disconnected-${string}`]: SessionEnd | null
  [id: `ssh-fingerprint-mismatch-${string}`]: HostKeyQuestion
  [id: `ssh-fingerprint-saved-${string}`]: FingerprintSaved
  [id: `ssh-fingerprint-updated-${string}`]: FingerprintUpdated
  [id: `ssh-history-${string}`]: Uint8Array
  "ssh-jump-progress": JumpProgress
  "ssh-key-decrypt-complete": KeyEvent
  "ssh-key-decrypt-start": KeyEvent
  [id: `ssh-key-found-${string}`]: KeyFound
  "ssh-secret-wanted": SecretWanted
  "ssh-session-log": SessionLogStatus
  "ssh-sessions-running": string[]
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
  serverMode: string | null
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

export interface AccountProfile {
  email: string
  name: string | null
  image: string | null
  signInMethod?: string
}

export interface AccountProfileInput {
  email: string
  name?: string | null
  image?: string | null
  signInMethod?: string | null
}

export interface ActivityEntry {
  at: number
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: ActivityKind
  detail: string
  truncated?: boolean
  terminalId?: string
  asRoot?: boolean
  outcome: ActivityOutcome
  exitCode?: number
  message?: string
}

export type ActivityKind = "command" | "listDirectory" | "readFile" | "writeFile" | "terminalOpen" | "terminalInput" | "terminalClose"

export type ActivityOutcome = "allowed" | "approved" | "denied" | "refused" | "failed"

export interface AgentTerminalInfo {
  terminalId: string
  sessionId: string
  hostId: string
  hostName: string
  agentId: string
  agentName: string
  takenOver: boolean
}

export interface AgentsSnapshot {
  enabled: boolean
  port: number
  running: boolean
  listenError?: string
  settingsLost?: boolean
  keys: KeyView[]
  hosts: Record<string, HostShare>
  folders: Record<string, FolderGrant>
  blockedHosts: Ids
  resolved: Record<string, EffectiveShare>
  treeLoaded: boolean
  approvals: Approval[]
  terminals: AgentTerminalInfo[]
  suggestedRules: string[]
}

export interface Approval {
  id: string
  agentId: string
  agentName: string
  hostId: string
  hostName: string
  kind: ApprovalKind
  detail: string
  terminalId?: string
  asRoot?: boolean
  action?: ActivityKind
  username?: string
  wrongPassword?: boolean
  anyCommand?: boolean
  preview?: string
  size?: number
  append?: boolean
  rule?: string
  reason?: ApprovalReason
  createdAt: number
  expiresAt: number
}

export type ApprovalAnswer = "once" | "always" | "deny"

export type ApprovalKind = "command" | "terminalInput" | "writeFile" | "sudoPassword"

export type ApprovalReason = "filesNotShared"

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

export interface ArchiveEntry {
  path: PagePath
  isDir: boolean
  size?: number
}

export interface Argon2Params {
  memoryKb: number
  iterations: number
  parallelism: number
}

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
  autoFolder: string | null
  defaultFolder: string | null
}

export interface BackupEntryInput {
  id: string
  kind: string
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
  complete?: boolean
  path?: string | null
}

export interface BackupExportResult {
  contents: string
  count: number
}

export interface BackupFileInput {
  expectedUserId: string
  path: string
  password: string
  personalWorkspaceId?: string | null
}

export interface BackupHostOverrideInput {
  hostId: string
  identityId: string
}

export interface BackupImportResult {
  exportedAt: number
  entries: ImportedEntry[]
  folders: ImportedFolder[]
  fingerprints: ImportedFingerprint[]
}

export interface BackupTeamInput {
  id: string
  name: string
  personalMinRole: string
}

export interface BackupWorkspaceInput {
  id: string
  name: string
}

export interface Beside {
  target: string
  side: PaneSide
}

export interface BoundRecoveryProofKey {
  publicKey: string
  signature: string | null
}

export type ByteCount = number

export interface CertificateMetadata {
  certType: string
  serial: string
  keyId: string
  principals: string[]
  validAfter: number
  validBefore: number
  criticalOptions: Record<string, string>
  extensions: string[]
  signingKeyFingerprint: string
  signingKeyAlgorithm: string
}

export interface CertificateValidation {
  valid: boolean
  matchesKey: boolean
  metadata: CertificateMetadata
  isExpired: boolean
  isNotYetValid: boolean
}

export type ChainEntry = TeamKeyLink | { seq: number; digest: string }

export interface ChainHead {
  seq: number
  hash: string
}

export interface ChainMember {
  userId: string
  signingPublicKey: string
  admin: boolean
}

export interface ChainVerification {
  head: ChainHead
  tekVersion: number
  keySignerUserId: string
  firstUse: boolean
}

export interface Clean {
  epochId: number
  newest: number | null
}

export interface ClosedByHost {
  message: string
}

export interface CoPath {
  bitmap: string
  siblings: string[]
}

export type Colour = string

export type CommandLevel = "ask" | "allowlist" | "full"

export interface CompanionCertificate {
  content: string
  metadata: CertificateMetadata
}

export interface ConfigExport {
  text: string
  suggestedFileName: string
  hosts: number
  outsideJumpHosts: string[]
  leftOut: LeftOutHost[]
  unreadable: number
  keys: ExportedKey[]
}

export interface ConfigScan {
  path: string
  hosts: ScannedHost[]
  keys: ScannedKey[]
  patterns: string[]
  matches: LeftOutMatch[]
  skipped: LeftOutHost[]
  warnings: string[]
}

export interface ConflictFileInfo {
  name: PagePath
  path: PagePath
  size: number
  modified?: number
}

export type ConflictPolicy = "overwrite" | "overwriteIfNewer" | "skip" | "rename" | "ask"

export interface CopySaved {
  watchId: string
  sessionId: string
  localPath: PagePath
  remotePath: PagePath
  realPath: PagePath
  hostChanged: boolean
}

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

export interface CreatedKey {
  key: KeyView
  token: string
}

export interface CryptoGeneratedKeyPair {
  public_key: string
  encrypted_private_key: string
  private_key_nonce: string
}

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

export interface DetachTabInput {
  tabId: string
  fromWindowId?: string | null
  screenX: number
  screenY: number
  tabOffsetX: number
  tabOffsetY: number
  grabOffsetX: number
  windowWidth: number
  windowHeight: number
  windowType?: string | null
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
  windowType?: string | null
}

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

export interface DownloadUpdatePayload {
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

export interface Drive {
  name: PagePath
  path: PagePath
}

export interface DropTarget {
  windowId: string | null
  isOverTabBar: boolean
  insertIndex: number | null
}

export interface Edge {
  target: string
  side: PaneSide
}

export interface EffectiveShare {
  commands: CommandLevel
  files: FileAccess
  rules: string[]
  filesAsRoot: boolean
  label: HostLabel
  folder?: string
  unacknowledged: boolean
}

export interface Elevated {
  session: SftpSessionState
}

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

export interface EncryptedSettingsRecord {
  userId: string
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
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
  tags?: string[]
  sshKeyId?: string
  originalPrivateKey?: string
  originalFormat?: string
  keyHandle?: string
  deviceInfo?: DeviceInfo
  verifyRequired?: boolean
  pinEnforcedByKey?: boolean
  certificate?: string
  certificateMetadata?: CertificateMetadata
}

export interface EntryLoadResult {
  entryId: string
  success: boolean
  error: string | null
  metadata?: EntrySummary
}

export interface EntrySummary {
  entryId: string
  entryType: string
  label: string
  fingerprint?: string
  keyType?: string
  username?: string
  createdAt: number
  hasCertificate?: boolean
  certValidBefore?: number
  icon?: string
}

export type ErrorKind = "other" | "cancelled" | "secretMissing" | "identityNeeded" | "keyMissing" | "wrongPassword" | "tooManyVaults" | "notText" | "updateUnusable"

export interface ExportHostRef {
  id: string
  folder?: string[]
}

export interface ExportedKey {
  entryId: string
  fileName: string
}

export interface FailedForward {
  id: string
  message: string
  localPort: number
}

export interface Fido2Device {
  path: string
  name: string
}

export interface Fido2Key {
  keyType: string
  publicKey: string
  fingerprint: string
  keyHandle: string
  privateKey: string
  applicationId: string
  deviceInfo: DeviceInfo
  verifyRequired: boolean
  pinEnforcedByKey: boolean
}

export interface Fido2KeyGenOptions {
  devicePath?: string | null
  keyType: string
  applicationId?: string | null
  resident?: boolean
  verifyRequired?: boolean
  comment?: string | null
}

export type FileAccess = "none" | "read" | "readWrite"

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
  firstSeen: number
  lastSeen: number
  seenCount: number
  hostEntryId?: string | null
  history?: FingerprintHistoryEntry[]
}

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
}

export interface FingerprintUpdated {
  hostId: string
  fingerprint: string
  hostKeyType: string
}

export interface FolderGrant {
  blocked: boolean
  commands: CommandLevel
  files: FileAccess
  rules: string[]
  filesAsRoot: boolean
  label: FolderLabel
}

export interface FolderGrantInput {
  blocked?: boolean
  commands?: CommandLevel
  files?: FileAccess
  rules?: string[]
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

export interface FolderSummary {
  id: string
  name: string
  createdAt: number
  icon?: string
}

export interface Foreign {
  epochId: number
  revisions: number[]
}

export interface ForwardRecord {
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
  sticksToSession: boolean
  error: string | null
}

export interface ForwardSpec {
  id: string
  name?: string
  localPort: number
  targetHost: string
  targetPort: number
}

export interface ForwardSpecInput {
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
  keepLocalIds?: string[]
}

export interface FullSyncSnapshotResult {
  scope: string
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
  encryptedPayload?: string | null
  payloadNonce?: string | null
  inviteStatus?: string | null
}

export interface GeneratedTeamKey {
  encryptedTek: string
  tekNonce: string
  keyLink: TeamKeyLink
}

export interface GhostExit {
  targetWindow: string
}

export interface Grant {
  userId: string
  signingPublicKey: string
  admin: boolean
}

export interface HopPosition {
  index: number
  count: number
}

export type HostChoice = "on" | "off"

export type HostCredential = "password" | "key" | "identity"

export type HostKeyCheck = "approved" | "notYetApproved" | "addressChanged" | "hostKeyChanged"

export interface HostKeyQuestion {
  kind?: string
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
  questionId: string
}

export interface HostLabel {
  name: string
  hostname: string
  port: number
  username?: string
  teamId?: string
  teamName?: string
}

export interface HostLabelInput {
  name: string
  hostname: string
  port: number
  username?: string | null
  teamId?: string | null
  teamName?: string | null
}

export interface HostShare {
  commands: CommandLevel
  files: FileAccess
  rules: string[]
  filesAsRoot: boolean
  label: HostLabel
}

export interface HostShareInput {
  commands: CommandLevel
  files: FileAccess
  rules?: string[]
  filesAsRoot?: boolean
  label: HostLabelInput
}

export type Ids = string[]

export interface ImportedEntry {
  encryptedCek: string
  cekNonce: string
  encryptedPayload: string
  payloadNonce: string
  payloadAad: string
  id: string
  kind: string
  favorite: boolean
  folder: string | null
  folderId: string | null
  sortOrder: number | null
  label: string
  fromTeam: boolean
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

export interface InspectedData {
  metadata: unknown
  withheld: WithheldField[]
}

export interface InspectedPayload {
  kind: string
  data: InspectedData
}

export interface InstalledUpdateVersions {
  version: string
  currentVersion: string
}

export type JobStatus = "queued" | "running" | "paused" | "completed" | "failed" | "cancelled" | "conflict"

export interface JumpProgress {
  connectionId: string
  hop: HopPosition | null
  hostId: string
  hostName: string
  stage: JumpStage
}

export type JumpStage = "connecting" | "verified" | "signedIn"

export interface KeptCekWrap {
  encryptedCek: string
  cekNonce: string
}

export interface KeyBundleExport {
  data: string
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

export interface KeyFound {
  hostId: string
  keyId: string
}

export interface KeyTransparencyLookup {
  formatVersion: number
  epoch: LookupEpoch
  vrfProof: string
  newest?: Revision | null
  nextAbsence: CoPath
  pending: boolean
}

export interface KeyView {
  id: string
  name: string
  createdAt: number
  lastUsedAt?: number
}

export interface LeftOutHost {
  name: string
  reason: string
}

export interface LeftOutMatch {
  line: string
  reason: string
}

export interface Limits {
  commands: CommandLevel
  files: FileAccess
  filesAsRoot?: boolean
}

export interface LoadSharedInput {
  expectedUserId: string
  ownerId: string
  entryId: string
  entryType: string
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

export interface LocalStartupState {
  activeUserId: string | null
  tampered: boolean
  localAccounts: LocalAccountSummary[]
}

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

export interface LocalVaultCreated {
  userId: string
  recoveryKeyMnemonic: string
}

export interface LocalVaultPassword {
  password: string
}

export interface LocalVaultRecoverInput {
  userId: string
  recoveryKeyMnemonic: string
  newPassword?: string | null
}

export interface LocalVaultRestoreResult {
  success: boolean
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

export type LogState = "on" | "failed" | "stopped" | "closed"

export interface LookupEpoch {
  id: number
  rootHash: string
  chainHash: string
  issuanceTime: string
  previousChainHash?: string | null
  certificate?: string | null
}

export interface NamedTeam {
  name: string
  verification: ChainVerification
}

export interface NoteShareListInput {
  expectedUserId: string
  list: SignedList
}

export interface OfflineRestoreResult {
  success: boolean
  userId: string | null
  snapshotJson: string | null
  reason: string | null
}

export interface OpenReceivedInput {
  expectedUserId: string
  ownerId: string
  entryId: string
  entryType: string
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

export interface OsInfo {
  id: string
  idLike?: string
  name?: string
  version?: string
  prettyName?: string
}

export interface OwnKeyWrap {
  encryptedTek: string
  tekNonce: string
  tekVersion: number
}

export type PagePath = string

export interface PaneExit {
  targetWindow: string
  dropped: boolean
  tabId: string | null
}

export interface PaneLayout {
  root: PaneNode
  broadcast: boolean
  name: string | null
}

export type PaneNode = { kind: "leaf"; tabId: string } | { kind: "split"; id: string; orientation: SplitOrientation; ratio: number; first: PaneNode; second: PaneNode }

export type PaneSide = "left" | "right" | "top" | "bottom"

export type PinOutcome = "notSelfHosted" | "off" | "pinned" | "same" | "kept"

export interface PinRequired {
  promptId: string
  sessionId: string
  deviceName: string
  attemptsRemaining: number | null
}

export type PrivilegeMode = "standard" | "elevated"

export interface ProgressChange {
  transferredBytes: number
  totalBytes?: number
}

export interface PromiseBroken {
  since: number
}

export interface PromiseKept {
  epochId: number
  revision: number
}

export interface PromisedPerson {
  person: string
  fromRevision: number
}

export interface ProxyResponse {
  status: number
  headers: Record<string, string>
  body: string
}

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
  entryType?: string | null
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

export interface RememberedSession {
  userId: string
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
  createdAt: number
}

export interface RemoteEntry {
  name: PagePath
  path: PagePath
  isDir: boolean
  size?: number
  modified?: number
  permissions?: string
  isHidden: boolean
  uid?: number
  owner?: string
  isLink?: boolean
}

export interface RemoteListing {
  path: PagePath
  entries: RemoteEntry[]
}

export interface Resolved {
  id: string
}

export interface Revision {
  revision: number
  kind: number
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
  entryType: string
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

export type Role = "viewer" | "maintainer" | "admin" | "owner"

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

export interface RotateTeamTekResult {
  entries: RotatedTeamEntry[]
  members: RotatedTeamMember[]
  selfEncryptedTek: string
  selfTekNonce: string
  newTekVersion: number
  encryptedPayload: string
  payloadNonce: string
  keyLink: TeamKeyLink
  verification: ChainVerification
  unreadableFingerprints?: string[]
}

export interface RotatedTeamEntry {
  kind: string
  id: string
  encryptedCek: string
  cekNonce: string
  hostnameHash?: string
}

export interface RotatedTeamMember {
  userId: string
  inviteBlob: string
  inviteBlobNonce: string
}

export interface RuntimeActivitySnapshot {
  activeSshSessions: number
  activeSftpSessions: number
  activeSftpJobs: number
  activeSftpWatchers: number
  activeTunnels: number
}

export interface SafetyMark {
  person: string
  signingKey: string | null
  verified: boolean
  updatedAt: number
}

export interface SafetyMarkInput {
  person: string
  signingKey?: string | null
  verified: boolean
  updatedAt: number
}

export interface SafetyNumberNoList {
  userId: string
}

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

export type SafetyNumberStatus = "verified" | "changed" | "unverified"

export interface ScannedHost {
  name: string
  hostname: string
  port: number
  username: string
  keyPaths: string[]
  jumpHosts: string[]
  portForwards: ForwardSpec[]
  leftOut: string[]
}

export interface ScannedKey {
  path: string
  exists: boolean
  encrypted: boolean
  fingerprint?: string
  refusal?: string
  hosts: string[]
}

export interface SealForRecipientInput {
  expectedUserId: string
  entryId: string
  entryType: string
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

export type SecretKind = "password" | "passphrase"

export interface SecretWanted {
  hostId: string
  secret: SecretKind
  keyId: string | null
  connectionId: string
}

export interface SekSession {
  encryptedDekLocal: string
  sekNonce: string
  dekVersion: number
}

export interface ServedPerson {
  userId: string
  signedKeyList?: SignedKeyList | null
  keyTransparency?: KeyTransparencyLookup | null
}

export interface ServerExportKey {
  exportKey: string
}

export interface SessionEnd {
  exitStatus: number | null
  lost: ({ kind: "timedOut" }) | ({ kind: "unreachable" }) | ({ kind: "reset" }) | ({ kind: "ended" }) | ({ kind: "closedByHost" } & ClosedByHost) | ({ kind: "other" }) | ({ kind: "refusedByHost" } & RefusedByHost) | null
  why?: string
}

export type SessionHistory = { chunks: number[][]; ended: SessionEnd | null }

export interface SessionLogFolder {
  path: string
  custom: boolean
  private: boolean
}

export interface SessionLogStatus {
  sessionId: string
  state: LogState
  path: string | null
  error: string | null
}

export interface SessionState {
  windows: Record<string, SessionWindow>
  tabs: Record<string, SessionTab>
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
  createdAt: number
  panes: PaneLayout | null
  unsaved: boolean
}

export interface SessionWindow {
  id: string | null
  label: string
  tabIds: string[]
  activeTabId: string | null
  createdAt: number
  windowType: WindowType
}

export interface SftpSessionState {
  sessionId: string
  remoteHome: PagePath
  hostname: string
  username: string
  port: number
  privilegeMode: PrivilegeMode
  elevatedVia?: string
}

export type ShellRequest = "terminal" | "shell"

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

export interface SignedKeyList {
  data: string
  signature: string
}

export interface SignedList {
  list: string
  signature: string
}

export interface SourceEmpty {
  windowId: string
}

export type SplitOrientation = "row" | "column"

export type SqlBatchStatement = { sql: string; params: unknown[]; method: "all" | "get" | "run" }

export interface SqlResult {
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

export interface SshConnectInput {
  hostEntryId: string
  connectionId?: string | null
  sessionId?: string | null
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  sessionLog?: HostChoice | null
  sessionLogAllowedTeamIds?: string[]
}

export type SshHostAuthType = "password" | "publicKey" | "identity" | "fido2Key" | "none"

export interface SshHostData {
  metadata: SshHostInfo
  password?: string
  notes?: string
}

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
  jumpHostIds?: string[]
  portForwards?: (Record<string, unknown>)[]
  icon?: string
  os?: OsInfo
  createdAt: number
  passwordLength?: number
}

export interface StatusChange {
  status: JobStatus
  errorMessage?: string
}

export interface Swap {
  target: string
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
  wanted: string | null
  logFailure: string | null
  connectAs: string | null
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
  wanted?: string | null
  logFailure?: string | null
  connectAs?: string | null
  errorKind?: ErrorKind | null
}

export interface TabPosition {
  tabId: string
  x: number
  width: number
}

export type TabStatus = "connecting" | "connected" | "disconnected" | "error"

export type TabType = "ssh" | "sftp" | "welcome" | "file-editor" | "settings" | "page"

export interface TabUpdates {
  title?: string | null
  tabType?: TabType | null
  status?: TabStatus | null
  sshSessionId?: string | null
  sftpSessionId?: string | null
  hostId?: string | null
  metadata?: TabMetadataInput | null
}

export interface TeamAgentPolicy {
  id: string
  limits?: Limits | null
}

export interface TeamInviteBlob {
  inviteBlob: string
  inviteBlobNonce: string
}

export interface TeamKeyLink {
  seq: number
  prevHash: string
  tekVersion: number
  tekCommitment: string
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

export interface TeamWriteBinding {
  tekVersion: number
  encryptedCek: string | null
  cekNonce: string | null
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

export interface TransferConflict {
  jobId: string
  source: ConflictFileInfo
  target: ConflictFileInfo
  parentBatchId?: string
}

export type TransferDirection = "upload" | "download"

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
  conflictPolicy?: ConflictPolicy
  parentBatchId?: string
}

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
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  sessionId?: string | null
}

export interface TunnelStartResult {
  tunnels: TunnelRecord[]
  failed: FailedForward[]
  opened: boolean
}

export type TunnelState = "connecting" | "open" | "reconnecting" | "lost"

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
  entryType?: string | null
  updatesJson: string
  expectedUserId: string
  personalWorkspaceId?: string | null
  rotateCek?: boolean
}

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

export interface WatchInfo {
  watchId: string
  sessionId: string
  remotePath: PagePath
  localPath: PagePath
  programPath: PagePath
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

export interface WindowBounds {
  x: number
  y: number
  width: number
  height: number
  tabBarHeight: number
  tabPositions: TabPosition[]
}

export type WindowType = "connection" | "file-editor" | "mixed"

export interface Wish {
  hostEntryId: string
  connectionId?: string | null
  overrideIdentityId?: string | null
  jumpOverrideIdentityIds?: Record<string, string>
  hardwareKeyTeamIds?: string[]
  sessionId?: string | null
  terminalSessionId?: string | null
}

export interface WithheldField {
  label: string
  reason: string
  length?: number
}

export interface WrappedDekRecord {
  encryptedDek: number[]
  dekNonce: number[]
  argon2Salt: number[]
  argon2Params: Argon2Params
}
