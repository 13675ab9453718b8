#pragma once

#include <string_view>

/// Labels for the purpose of each key, MAC, signature and encrypted value, so that none is accepted for
/// another purpose. The texts are part of file formats and of what servers and other devices check: changing
/// one makes existing data unreadable. Placeholders are for fmt::format.
namespace vostel::crypto::label {

using Label = std::string_view;

// clang-format off
/// Keys derived from other keys
inline constexpr Label
    vault_kek = "vostel-vault-kek",                         // export key: wraps the data key
    host_lookup = "vostel-fingerprint-lookup-v1",           // data or team key: known-host lookup
    recovery_proof = "vostel-recovery-proof-v1",            // data key: proof key; also begins each proof
    team_invite = "vostel-team-invite-v1",                  // agreed secret: seals a team key
    entry_share = "vostel-entry-share-v1",                  // agreed secret: seals an entry key
    tek_commitment = "vostel-tek-commitment-v1",            // team key: its commitment in the key chain
    kt_progress = "vostel-kt-progress-v1",                  // data key: encrypts the audit's progress
    backup_recipient = "vostel-vault-backup-recipient-v1",  // agreed secret: opens a backup
    backup_auth = "vostel-auto-backup-auth-v1";             // data key: wraps the backup's own

/// Keys of this device, derived from its seed
inline constexpr Label
    pepper_salt = "vostel-pepper-salt-v1",                 // these three make the key that every copy
    pepper_input = "vostel-application",                   // of the program shares and mixes with
    pepper = "vostel-pepper-info",                         // the seed
    device_root_salt = "vostel-root-salt-v1",              // salt of all keys below
    cache_key = "vostel-cache",                            // the database file
    device_state_key = "device-mac-key",                   // MAC of the device state
    column_key = "vostel-sealed-column-v1",                // sealed columns
    offline_session_key = "vostel-offline-session",        // MAC of offline sessions
    remembered_session_key = "vostel-remembered-session",  // MAC of remembered sessions
    local_accounts_key = "vostel-local-account",           // MAC of accounts and local vaults
    local_vault_key = "vostel-local-vault-v1",             // wraps data keys without a password
    known_hosts_key = "vostel-host-keys-v1",               // input of the known-hosts file's key
    agent_access_key = "vostel-agent-seal-v1",             // input of the agent files' key
    session_log_folder_key = "vostel-session-logs",        // input of the folder setting's key
    device_id = "device-id-v1",                            // the device's stable id
    device_identity = "vostel-device-identity-v1";         // salt of the keys that servers know it by

/// MACs of rows that only this device writes
inline constexpr Label
    device_state_row = "device-state-v1",              // `device_state`
    local_account_row = "local-account-v1",            // `local_accounts`
    offline_session_row = "offline-session-v1",        // `offline_sessions`
    remembered_session_row = "remembered-session-v1",  // `remembered_sessions`
    account_registry_row = "account-registry-v1",      // `account_registry`
    local_vault_row = "local-vault-v1",                // `local_vault`
    email_lookup = "email-lookup-v1";                  // hash that replaces an e-mail address

/// What encrypted columns are bound to, followed by the user id
inline constexpr Label
    offline_snapshot = "offline-session:",          // snapshot of an offline session
    local_account_name = "local-account-display:",  // name of a local account
    local_vault_name = "local-vault-display:",      // name of a local vault
    account_profile = "account-profile-v1:";        // profile in the account registry

/// What encrypted keys are bound to
inline constexpr Label
    data_key_wrap = "dek_wrap_v2|user_id:{}|dek_version:{}",  // data key under an export key
    vault_password_wrap = "local-vault-dek:{}",               // data key under a vault's password
    vault_device_wrap = "local-vault-device-dek:{}",          // data key under this device's key
    recovery_wrap = "recovery_wrap",                          // data key under the recovery words
    key_wrap = "cek_wrap",                                    // a team's entry keys; data key of a session
    entry_key_wrap = "cek_wrap|entry:{}",                     // key of a personal entry
    signing_key = "ed25519_signing_key",                      // the account's signing key
    exchange_key = "x25519_private_key",                      // the account's key-exchange key
    team_key_wrap = "tek_wrap",                               // the account's own copy of a team key
    team_key_first_use_wrap = "tek_wrap_first_use",           // the same, if trusted on first use
    team_payload = "team_payload|team_id:{}",                 // name of a team
    team_invite_wrap = "team_invite_v4",                      // team key for an invited member
    entry_share_wrap = "entry_share_v1",                      // entry key for another account
    received_key_wrap = "shared_cek_wrap";                    // the same, once received

/// The first bytes of what is signed or hashed
inline constexpr Label
    key_list = "vostel-skl-v1\n",                         // the account's published keys
    recovery_proof_key = "vostel-recovery-proof-key-v1",  // the account signs its proof key
    device_attestation = "vostel-device-attest/v1\n",     // answer to a server's challenge
    team_link = "vostel-team-link-v3",                    // a link of a team's key chain
    team_link_hash = "vostel-team-link-hash-v2",          // its digest, which the next link names
    share_list = "vostel-entry-share-list-v1",            // whom an account shares with
    share_address = "vostel-share-address-v1|",           // hash of a recipient's address
    safety_number = "vostel-safety-number-v1",            // the number that two users compare
    vault_backup = "vostel-vault-backup";                 // header of a backup file

/// Encrypted documents: the label of the key, and what the file is bound to
inline constexpr Label
    known_hosts_seal = "vostel-known-hosts-seal-v1",
    known_hosts_file = "vostel-known-hosts|v1|user:{}",
    agent_access_seal = "vostel-agent-access-seal-v1",
    agent_access_file = "vostel-agent-access|v1|{}|user:{}",  // "access", "activity" or "grants"
    session_log_folder_seal = "vostel-session-log-folder-seal-v1",
    session_log_folder_file = "vostel-session-log-folder|v2|user:{}";

// clang-format on

}  // namespace vostel::crypto::label
