/*
 * Applies full sync snapshots to a cache database and checks which rows they write, replace, skip
 * or leave alone. A snapshot covers one team or, without a team, everything the user has from the
 * cloud, and rows outside that scope must survive. Each test keeps one connection, so later
 * snapshots meet the rows of earlier ones. The tests read the outcome from the returned counts and
 * directly from the tables.
 */
#include "cache/snapshot.h"

#include <gmock/gmock.h>

#include "device.h"

namespace vostel::cache {
namespace {

// The same entry type serves as host, vault key and fingerprint, so this fills in just the common
// fields. Without a team the entry is personal.
FullSyncSnapshotEntry entry(std::string id, std::optional<std::string> team = std::nullopt) {
  return {.id = std::move(id),
          .userId = "u",
          .teamId = std::move(team),
          .cekVersion = 1,
          .dekVersion = 1,
          .schemaVersion = 1,
          .createdAt = 1,
          .updatedAt = 1};
}
// 64 equal digits have the length of a SHA-256 hash in hex. The digit decides whether the hash is
// accepted.
FullSyncSnapshotEntry fingerprint(std::string id, char digit) {
  auto made = entry(std::move(id));
  made.hostnameHash = std::string(64, digit);
  return made;
}

class Snapshot : public testing::Test {
 protected:
  CacheResult<FullSyncSnapshotResult> apply(const FullSyncSnapshotPayload& payload) {
    return connection_.with_cache_db([&](Database& db) { return apply_full_sync_snapshot(db, payload); });
  }
  /// Returns "id/source" of all hosts.
  std::string hosts() {
    // The sorted subquery gives the text a stable order, and coalesce turns the NULL that
    // group_concat returns for no rows into an empty string.
    return ask<std::string>(connection_,
                            "SELECT coalesce(group_concat(id || '/' || source, ' '), '') "
                            "FROM (SELECT * FROM cache_encrypted_host ORDER BY id, source)");
  }
  SomeDevice device_;
  // Must stay below device_, which has to exist before it can open the connection and is destroyed
  // after it.
  CacheConnection connection_ = device_.open();
};

TEST_F(Snapshot, ReplacesOnlyRowsOfItsScope) {
  auto first = test::must(apply({.userId = "u",
                                 .syncTimestamp = 5,
                                 .hosts = {entry("a"), entry("b", "t")},
                                 .teamKeys = {{.teamId = "t", .tekVersion = 1}}}));
  EXPECT_EQ(first.scope, SnapshotScope::global);
  EXPECT_EQ(first.hostsWritten, 2u);
  EXPECT_EQ(first.syncStateRowsWritten, 2u);
  // Makes a device row "c" from the cloud row "a", so that the next snapshot offers an id that the
  // device already holds.
  run(connection_,
      "INSERT INTO cache_encrypted_host SELECT 'c', 'u', 'device', userId, teamId, "
      "personalWorkspaceId, folderId, favorite, sortOrder, encryptedCek, cekNonce, encryptedPayload, "
      "payloadNonce, payloadAad, cekVersion, dekVersion, schemaVersion, createdAt, updatedAt, lastUsedAt, "
      "syncedAt FROM cache_encrypted_host WHERE id = 'a'");

  // A team's snapshot doesn't change personal entries. An entry for which the device has its own row is
  // skipped.
  auto team = test::must(apply({.userId = "u",
                                .teamId = "t",
                                .syncTimestamp = 6,
                                .snapshotCursor = 9,
                                .hosts = {entry("c", "t"), entry("d", "t")}}));
  // Of the two hosts offered, only "d" is written, because "c" has a device row.
  EXPECT_EQ(record::to_text(team),
            R"({"scope":"team","scopeId":"t","syncTimestamp":6,"snapshotCursor":9,"vaultKeysWritten":0,)"
            R"("identitiesWritten":0,"hostsWritten":1,"foldersWritten":0,"fingerprintsWritten":0,)"
            R"("teamKeysWritten":0,"syncStateRowsWritten":1})");
  // "b" belonged to the team and is not in its new snapshot, so it is gone, while the personal "a"
  // stays.
  EXPECT_EQ(hosts(), "a/cloud c/device d/cloud");
  EXPECT_EQ(ask(connection_, "SELECT count(*) FROM cache_team_keys"), 0);
  EXPECT_EQ(ask<std::string>(connection_, "SELECT value FROM cache_metadata WHERE key = 'last_full_sync:u'"),
            "6");
  EXPECT_EQ(ask<std::string>(connection_, "SELECT syncHealth FROM sync_state WHERE id = 't'"), "healthy");

  // A team id of blanks counts as none. The snapshot is therefore global, and as it has no hosts,
  // it removes the personal "a" and the team's "d" but not the device row.
  test::must(apply({.userId = "u", .teamId = "  ", .syncTimestamp = 7}));
  EXPECT_EQ(hosts(), "c/device");
}

TEST_F(Snapshot, KeepsLocalChangesThatTheServerHasNotSeen) {
  test::must(apply({.userId = "u", .syncTimestamp = 1, .hosts = {entry("changed"), entry("other")}}));
  run(connection_, "UPDATE cache_encrypted_host SET encryptedPayload = 'mine' WHERE id = 'changed'");
  run(connection_,
      "INSERT INTO sync_queue (cacheOwnerUserId, operation, entityType, entityId, createdAt) "
      "VALUES ('u', 'delete', 'host', 'deleted', 1)");
  // "changed" has a local row to keep and "deleted" a queued deletion. "lost" has neither, so the
  // server's row is written. The repeated id must do no harm.
  std::vector<std::string> keep{"changed", "deleted", "lost", "changed"};
  test::must(apply({.userId = "u",
                    .syncTimestamp = 2,
                    .hosts = {entry("changed"), entry("deleted"), entry("lost")},
                    .keepLocalIds = keep}));
  EXPECT_EQ(hosts(), "changed/cloud lost/cloud");
  EXPECT_EQ(
      ask<std::string>(connection_, "SELECT encryptedPayload FROM cache_encrypted_host WHERE id = 'changed'"),
      "mine");
  // The table belongs to the connection, so ids left in it would still be there for the next
  // snapshot.
  EXPECT_EQ(ask(connection_, "SELECT count(*) FROM temp.snapshot_keep_ids"), 0);
}

TEST_F(Snapshot, SkipsBadFingerprintsAndRollsBackOnOtherErrors) {
  // The hash must be 64 lowercase hex digits: this one is uppercase, the next has 63 digits, and
  // "none" has no hash. Such entries are skipped without failing the snapshot.
  auto odd = fingerprint("odd", 'A');
  auto short_one = fingerprint("short", 'a');
  short_one.hostnameHash->pop_back();
  EXPECT_EQ(test::must(apply({.userId = "u",
                              .syncTimestamp = 1,
                              .fingerprints = {odd, fingerprint("good", 'a'), short_one, entry("none")}}))
                .fingerprintsWritten,
            1u);

  // If one entry can't be written, the whole snapshot is rolled back.
  auto refused = apply({.userId = "u",
                        .syncTimestamp = 2,
                        .vaultKeys = {entry("k")},
                        .hosts = {entry("twice"), entry("twice")}});
  EXPECT_THAT(refused.error().detail, testing::StartsWith("Failed to insert host twice: "));
  EXPECT_EQ(ask(connection_, "SELECT count(*) FROM cache_encrypted_keys"), 0);
  // The refused snapshot had no fingerprints, so "good" is still there only because its removal
  // was rolled back too.
  EXPECT_EQ(ask(connection_, "SELECT count(*) FROM cache_encrypted_fingerprint"), 1);
  EXPECT_EQ(apply({.userId = " ", .syncTimestamp = 2}).error().detail,
            "Full sync snapshot is missing userId");

  auto foreign = entry("foreign");
  foreign.userId = "v";
  auto of_team = entry("team", "t");
  of_team.userId = "v";
  FullSyncSnapshotPayload payload{.userId = "u", .hosts = {foreign, of_team, entry("own")}};
  // Only the personal entry of another user is dropped. A team entry may come from any member, and
  // the remaining entries keep their order.
  drop_foreign_personal_entries(payload);
  ASSERT_EQ(payload.hosts.size(), 2u);
  EXPECT_EQ(payload.hosts[0].id, "team");
}

}  // namespace
}  // namespace vostel::cache
