#pragma once

#include "account/store/keychain.h"
#include "account/store/secure_rows.h"
#include "crypto/offline_permit.h"
#include "record/record.h"

/// The session with which an account can be opened on this device without its server for a limited time: a
/// document that the front end prepares, with a permit that the server has signed.
namespace vostel::account {

/// Members that only the front end uses stay a json::value.
struct OfflineSnapshotEncryptionData {
  json::value encryptedDek, dekNonce, argon2Salt, argon2Params;
  int32_t dekVersion;
  record::Nullable<std::string> encryptedSigningKey, signingKeyNonce;
  json::value signingPublicKey;
};
BOOST_DESCRIBE_STRUCT(OfflineSnapshotEncryptionData, (),
                      (encryptedDek, dekNonce, argon2Salt, argon2Params, dekVersion, encryptedSigningKey,
                       signingKeyNonce, signingPublicKey))

struct OfflineSnapshotStatus {
  bool needsRecovery, needsSetup;
  int32_t setupDekVersion;
};
BOOST_DESCRIBE_STRUCT(OfflineSnapshotStatus, (), (needsRecovery, needsSetup, setupDekVersion))

struct OfflineSessionSnapshot {
  json::value version;
  std::string userId, email;
  int64_t createdAt, lastRefreshedAt, expiresAt;
  json::value betterAuthSession;
  OfflineSnapshotEncryptionData encryptionData;
  OfflineSnapshotStatus status;
  crypto::OfflinePermitRecord offlinePermit;
};
BOOST_DESCRIBE_STRUCT(OfflineSessionSnapshot, (),
                      (version, userId, email, createdAt, lastRefreshedAt, expiresAt, betterAuthSession,
                       encryptionData, status, offlinePermit))

/// The document as it is stored and returned: sorted, compact, and without the token of the server's session.
cache::CacheResult<std::string> parse_offline_snapshot(std::string_view json_text);
cache::CacheResult<OfflineSessionSnapshot> parse_offline_session_snapshot(std::string_view redacted);

/// The key with which the account's server signs permits, as this device recorded it.
cache::CacheResult<std::optional<std::string>> read_offline_permit_key(Keychain& keychain,
                                                                       const std::string& user_id,
                                                                       const AccountSlotOwner& slot);

/// Checks that the server allows this account on this device until `expires_at`, with this version of its
/// data key. `server_key` is the permit key recorded for the account's server.
cache::CacheResult<void> check_offline_permit(const OfflineSessionSnapshot& snapshot,
                                              std::string_view user_id, std::string_view device_id,
                                              int64_t expires_at,
                                              const std::optional<std::string>& server_key);

struct OfflineSession {
  std::string snapshot_json;  ///< redacted
  OfflineSessionSnapshot snapshot;
};

/// Returns a session only if all checks succeed.
cache::CacheResult<std::optional<OfflineSession>> load_offline_session(
    cache::Database& db, const crypto::DeviceKeys& keys, std::string_view user_id,
    const std::optional<std::string>& server_key);

/// Stores a session that the caller has checked, and the account with it.
cache::CacheResult<void> store_offline_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                               const OfflineSession& session, std::string_view email,
                                               const std::optional<std::string>& display_name);

cache::CacheResult<void> delete_offline_session(cache::Database& db, const crypto::DeviceKeys& keys,
                                                std::string_view user_id);

}  // namespace vostel::account
