#pragma once

#include "cache/sql.h"
#include "crypto/entry_seal.h"
#include "record/record.h"

/// Replaces what the database has from the server, for an account or one of its teams, by the server's
/// current data.
namespace vostel::cache {

struct FullSyncSnapshotEntry : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {
      "id",           "userId",     "teamId",           "personalWorkspaceId", "folder",
      "folderId",     "parentId",   "favorite",         "sortOrder",           "hostnameHash",
      "encryptedCek", "cekNonce",   "encryptedPayload", "payloadNonce",        "payloadAad",
      "cekVersion",   "dekVersion", "schemaVersion",    "createdAt",           "updatedAt"};
  std::string id;
  std::optional<std::string> userId, teamId, personalWorkspaceId, folder, folderId, parentId, hostnameHash;
  std::optional<bool> favorite;
  std::optional<int64_t> sortOrder, syncedAt, lastUsedAt;
  int64_t cekVersion, dekVersion, schemaVersion, createdAt, updatedAt;
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotEntry, (crypto::SealedFields),
                      (id, userId, teamId, personalWorkspaceId, folder, folderId, parentId, hostnameHash,
                       favorite, sortOrder, syncedAt, lastUsedAt, cekVersion, dekVersion, schemaVersion,
                       createdAt, updatedAt))

struct FullSyncSnapshotTeamKey {
  std::string teamId;
  std::optional<std::string> role;
  std::string encryptedTek, tekNonce;
  int64_t tekVersion;
  std::optional<std::string> encryptedPayload, payloadNonce, inviteStatus;  ///< absent: "accepted"
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotTeamKey, (),
                      (teamId, role, encryptedTek, tekNonce, tekVersion, encryptedPayload, payloadNonce,
                       inviteStatus))

struct FullSyncSnapshotPayload {
  using Entries = std::vector<FullSyncSnapshotEntry>;

  std::string userId;
  std::optional<std::string> teamId;  ///< the only team that the snapshot is about; blank for none
  int64_t syncTimestamp;
  std::optional<int64_t> snapshotCursor;
  std::optional<std::string> syncHealth;
  Entries vaultKeys, identities, hosts, folders, fingerprints;
  std::vector<FullSyncSnapshotTeamKey> teamKeys;
  /// Entries with changes that haven't been sent to the server yet.
  record::OrDefault<std::vector<std::string>> keepLocalIds;
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotPayload, (),
                      (userId, teamId, syncTimestamp, snapshotCursor, syncHealth, vaultKeys, identities,
                       hosts, folders, fingerprints, teamKeys, keepLocalIds))

enum class SnapshotScope { global, team };
BOOST_DESCRIBE_ENUM(SnapshotScope, global, team)

struct FullSyncSnapshotResult {
  SnapshotScope scope;
  record::Nullable<std::string> scopeId;
  int64_t syncTimestamp;
  record::Nullable<int64_t> snapshotCursor;
  uint64_t vaultKeysWritten = 0, identitiesWritten = 0, hostsWritten = 0, foldersWritten = 0,
           fingerprintsWritten = 0, teamKeysWritten = 0, syncStateRowsWritten = 0;
};
BOOST_DESCRIBE_STRUCT(FullSyncSnapshotResult, (),
                      (scope, scopeId, syncTimestamp, snapshotCursor, vaultKeysWritten, identitiesWritten,
                       hostsWritten, foldersWritten, fingerprintsWritten, teamKeysWritten,
                       syncStateRowsWritten))

/// Returns "scope=global scope_id=None snapshot_cursor=Some(7)", for the log.
std::string describe_scope(const FullSyncSnapshotPayload& snapshot);

/// Removes personal entries of other accounts.
void drop_foreign_personal_entries(FullSyncSnapshotPayload& snapshot);

/// Applies the snapshot completely or not at all. Entries that exist only on this device and those in
/// `keepLocalIds` stay.
CacheResult<FullSyncSnapshotResult> apply_full_sync_snapshot(Database& db,
                                                             const FullSyncSnapshotPayload& snapshot);

}  // namespace vostel::cache
