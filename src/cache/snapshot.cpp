/*
 * Replaces the cloud rows of one account, or of one of its teams, with the content of a full sync
 * snapshot. apply_full_sync_snapshot() opens a transaction and lets Application clear the scope,
 * insert the entries and team keys, and record the sync state; an error in any step undoes them
 * all. A temporary table holds the ids that the snapshot must leave alone, and both the deletes
 * and the inserts consult it. The column lists below produce the SQL text as well as the bound
 * values, so the two have the same order.
 */
#include "cache/snapshot.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>
#include <span>

#include "base/log.h"
#include "base/text.h"

namespace vostel::cache {
namespace {

constexpr Log log{"vostel_lib::cache::commands"};
constexpr Log schema_log{"vostel_lib::cache::schema"};

using Entry = FullSyncSnapshotEntry;
using Payload = FullSyncSnapshotPayload;
using Written = FullSyncSnapshotResult;

constexpr std::string_view cloud = "cloud";

bool is_blank(const std::optional<std::string>& text) { return !text || trimmed(*text).empty(); }
// The view points into the given string, which must outlive it. Text that isn't blank is returned
// untrimmed.
std::optional<std::string_view> unless_blank(const std::optional<std::string>& text) {
  if (is_blank(text)) return std::nullopt;
  return *text;
}

// A column of an entry table, with the function that binds its value. Plain function pointers
// allow the lists to be constants, with the member chosen at compile time.
struct EntryColumn {
  std::string_view name;
  void (*put)(Statement& statement, int index, const Entry& entry);
};
template <auto Member>
void as_is(Statement& statement, int index, const Entry& entry) {
  statement.put(index, entry.*Member);
}
template <auto Member>
void unless_blank(Statement& statement, int index, const Entry& entry) {
  // This calls the plain function above: the template can't be meant, as its member can't be
  // deduced from an argument.
  statement.put(index, unless_blank(entry.*Member));
}
template <auto Member>
void or_zero(Statement& statement, int index, const Entry& entry) {
  statement.put(index, (entry.*Member).value_or(0));
}

/// Every table begins with id, owner, source and these two columns. The conditions in insert_sql() rely on
/// their positions.
constexpr EntryColumn who[] = {{"userId", as_is<&Entry::userId>}, {"teamId", unless_blank<&Entry::teamId>}};
// These columns come last in each insert, after the table's own, so their numbers differ between
// tables. SQL that refers to a parameter by number can't count on them.
constexpr EntryColumn sealed[] = {
    {"encryptedCek", as_is<&Entry::encryptedCek>},
    {"cekNonce", as_is<&Entry::cekNonce>},
    {"encryptedPayload", as_is<&Entry::encryptedPayload>},
    {"payloadNonce", as_is<&Entry::payloadNonce>},
    {"payloadAad", as_is<&Entry::payloadAad>},
    {"cekVersion", as_is<&Entry::cekVersion>},
    {"dekVersion", as_is<&Entry::dekVersion>},
    {"schemaVersion", as_is<&Entry::schemaVersion>},
    {"createdAt", as_is<&Entry::createdAt>},
    {"updatedAt", as_is<&Entry::updatedAt>},
    {"syncedAt", as_is<&Entry::syncedAt>},
};

constexpr EntryColumn folder{"folder", unless_blank<&Entry::folder>};
constexpr EntryColumn folder_id{"folderId", unless_blank<&Entry::folderId>};
constexpr EntryColumn parent_id{"parentId", unless_blank<&Entry::parentId>};
constexpr EntryColumn hostname_hash{"hostnameHash", as_is<&Entry::hostnameHash>};
constexpr EntryColumn favorite{"favorite", or_zero<&Entry::favorite>};
constexpr EntryColumn sort_order{"sortOrder", or_zero<&Entry::sortOrder>};
constexpr EntryColumn last_used_at{"lastUsedAt", as_is<&Entry::lastUsedAt>};
constexpr EntryColumn workspace{"personalWorkspaceId", unless_blank<&Entry::personalWorkspaceId>};

constexpr EntryColumn of_keys[] = {folder, favorite, last_used_at, workspace};
constexpr EntryColumn of_hosts[] = {folder_id, favorite, sort_order, last_used_at, workspace};
constexpr EntryColumn of_folders[] = {parent_id, favorite, sort_order, workspace};
// hostnameHash must stay the first of these columns, because insert_sql() refers to it as ?6.
constexpr EntryColumn of_fingerprints[] = {hostname_hash};

using Columns = std::span<const EntryColumn>;

// Connects a table with its list in the snapshot and its counter in the result, both as pointers
// to members. This lets the same code clear, fill and count each kind of entry.
struct EntryTable {
  std::string_view name;
  Payload::Entries Payload::* entries;
  uint64_t Written::* written;
  Columns own;
  std::string_view kind, one;  ///< the names of the table's entries and of a single one in errors
};
constexpr EntryTable entry_tables[] = {
    {"cache_encrypted_keys", &Payload::vaultKeys, &Written::vaultKeysWritten, of_keys, "key", "vault key"},
    {"cache_encrypted_identity", &Payload::identities, &Written::identitiesWritten, of_keys, "identity",
     "identity"},
    {"cache_encrypted_host", &Payload::hosts, &Written::hostsWritten, of_hosts, "host", "host"},
    {"cache_encrypted_folder", &Payload::folders, &Written::foldersWritten, of_folders, "folder", "folder"},
    {"cache_encrypted_fingerprint", &Payload::fingerprints, &Written::fingerprintsWritten, of_fingerprints,
     "fingerprint", "fingerprint"},
};
// Compares the address of the column list, not its content. A table that is to count as one of
// fingerprints must use of_fingerprints itself.
bool holds_fingerprints(const EntryTable& table) { return table.own.data() == of_fingerprints; }

// Accepts exactly 64 lowercase hexadecimal digits. Uppercase ones are refused too, since
// insert_sql() compares the hash as text.
bool has_sound_hostname_hash(const Entry& entry) {
  if (entry.hostnameHash && entry.hostnameHash->size() == 64 &&
      entry.hostnameHash->find_first_not_of("0123456789abcdef") == std::string::npos)
    return true;
  schema_log.warn("[Cache] Skipping fingerprint snapshot entry {} with a missing or malformed hostnameHash",
                  entry.id);
  return false;
}

/// Inserts an entry, unless the device has its own row for it, or the entry is to be kept as it is and still
/// exists or is about to be deleted.
std::string insert_sql(const EntryTable& table) {
  std::string names = "id, cacheOwnerUserId, source", places = "?1, ?2, ?3";
  int number = 3;
  // Numbers the parameters in the order in which insert_entries() binds them. For a key, ?4 and ?5
  // are userId and teamId, ?6 to ?9 its own four columns and ?10 to ?20 the eleven sealed ones.
  for (Columns columns : {Columns(who), table.own, Columns(sealed)}) {
    for (auto& column : columns) {
      names += fmt::format(", {}", column.name);
      places += fmt::format(", ?{}", ++number);
    }
  }
  // A kept cloud fingerprint of the same host blocks the new one even if their ids differ,
  // provided that the user or the team is the same. For a personal entry ?5 is NULL, and a
  // comparison with NULL is never true, so only userId can match.
  std::string same_host = holds_fingerprints(table) ? R"(
      AND NOT EXISTS (SELECT 1 FROM cache_encrypted_fingerprint WHERE cacheOwnerUserId = ?2 AND source = ?3
                      AND hostnameHash = ?6 AND (userId = ?4 OR teamId = ?5)
                      AND id IN (SELECT id FROM temp.snapshot_keep_ids)))"
                                                    : "";
  // The second condition concerns ids on the keep list. clear_scope() left their cloud rows in
  // place, and such a row blocks the insert. If the row is gone, a queued delete blocks it, so
  // that an entry deleted here doesn't come back. A kept id with neither is inserted like any
  // other.
  return fmt::format(R"(INSERT INTO {0} ({1}) SELECT {2}
    WHERE NOT EXISTS (SELECT 1 FROM {0} WHERE cacheOwnerUserId = ?2 AND id = ?1 AND source = 'device')
      AND NOT (EXISTS (SELECT 1 FROM temp.snapshot_keep_ids WHERE id = ?1)
               AND (EXISTS (SELECT 1 FROM {0} WHERE cacheOwnerUserId = ?2 AND id = ?1 AND source = ?3)
                    OR EXISTS (SELECT 1 FROM sync_queue WHERE cacheOwnerUserId = ?2 AND entityId = ?1
                               AND operation = 'delete'))){3})",
                     table.name, names, places, same_host);
}

/// One application of a snapshot, inside its transaction.
class Application {
 public:
  // Keeps references to both arguments, and team_ is a view into the snapshot, so both must
  // outlive this object.
  Application(Database& db, const Payload& snapshot)
      : db_(db), snapshot_(snapshot), team_(unless_blank(snapshot.teamId)) {}

  CacheResult<Written> run() {
    Written written{.scope = team_ ? SnapshotScope::team : SnapshotScope::global,
                    .scopeId = record::Nullable(team_ ? snapshot_.teamId : std::nullopt),
                    .syncTimestamp = snapshot_.syncTimestamp,
                    .snapshotCursor = record::Nullable(snapshot_.snapshotCursor)};
    // The order matters: clear_scope() and the inserts read the keep list, and the old rows must
    // be gone before the new ones come. Each TRY leaves at the first error and relies on the
    // caller to roll back.
    TRY(fill_keep_list());
    TRY(clear_scope());
    for (auto& table : entry_tables) written.*table.written = TRY(insert_entries(table));
    written.teamKeysWritten = TRY(insert_team_keys());
    written.syncStateRowsWritten = TRY(write_sync_state());
    TRY(db_.run("Failed to upsert last_full_sync metadata",
                "INSERT INTO cache_metadata (key, value) VALUES (?1, ?2) "
                "ON CONFLICT(key) DO UPDATE SET value = excluded.value",
                "last_full_sync:" + snapshot_.userId, std::to_string(snapshot_.syncTimestamp)));
    // The temporary table lives as long as the connection, so its ids would otherwise stay there
    // after the snapshot is applied.
    TRY(empty_keep_list());
    return written;
  }

 private:
  static constexpr std::string_view keep_failure = "Failed to record the entries the snapshot leaves alone";

  CacheResult<void> empty_keep_list() {
    TRY(db_.run(keep_failure, "DELETE FROM temp.snapshot_keep_ids"));
    return {};
  }
  CacheResult<void> fill_keep_list() {
    // Ids from an earlier snapshot must not protect entries from this one. Duplicates in
    // keepLocalIds are harmless, as the insert ignores an id that is already listed.
    TRY(empty_keep_list());
    for (auto& id : snapshot_.keepLocalIds)
      TRY(db_.run(keep_failure, "INSERT OR IGNORE INTO temp.snapshot_keep_ids (id) VALUES (?1)", id));
    return {};
  }

  CacheResult<void> clear_scope() {
    // Deletes only rows whose source is the cloud, so rows that belong to the device survive.
    // Without a team, all cloud rows of the account go, including those of its teams. With a team,
    // only the rows of that team go.
    auto clear = [&](std::string_view table, std::string_view more) -> CacheResult<void> {
      constexpr std::string_view all = "DELETE FROM {} WHERE cacheOwnerUserId = ?1 AND source = ?2{}";
      if (!team_) {
        TRY(db_.run("Failed to clear global snapshot scope", fmt::format(all, table, more), snapshot_.userId,
                    cloud));
        return {};
      }
      // sync_state has a row per user or team and names it by id and type, where the other tables
      // cleared here have a teamId.
      std::string_view of_team =
          table == "sync_state" ? " AND id = ?3 AND type = 'team'" : " AND teamId = ?3";
      TRY(db_.run(fmt::format("Failed to clear team snapshot scope {}", *team_),
                  fmt::format(all, table, more) + std::string(of_team), snapshot_.userId, cloud, *team_));
      return {};
    };
    for (auto& table : entry_tables)
      TRY(clear(table.name, " AND id NOT IN (SELECT id FROM temp.snapshot_keep_ids)"));
    TRY(clear("cache_team_keys", ""));
    return clear("sync_state", "");
  }

  CacheResult<uint64_t> insert_entries(const EntryTable& table) {
    auto& entries = snapshot_.*table.entries;
    if (entries.empty()) return 0;
    // One prepared statement serves all entries of the table; only the bound values change.
    auto insert = db_.prepare(insert_sql(table));
    if (!insert)
      return std::unexpected(insert.error().as(fmt::format("Failed to prepare {} insert", table.kind)));
    uint64_t written = 0;
    for (auto& entry : entries) {
      // A malformed fingerprint is left out and not counted, but doesn't make the snapshot fail.
      if (holds_fingerprints(table) && !has_sound_hostname_hash(entry)) continue;
      insert->bind(entry.id, snapshot_.userId, cloud);
      int index = 3;
      for (Columns columns : {Columns(who), table.own, Columns(sealed)})
        for (auto& column : columns) column.put(*insert, ++index, entry);
      auto rows = insert->run();
      if (!rows)
        return std::unexpected(rows.error().as(fmt::format("Failed to insert {} {}", table.one, entry.id)));
      // Entries that the conditions in insert_sql() hold back insert no row, so the result can be
      // smaller than the snapshot's list.
      written += static_cast<uint64_t>(*rows);
    }
    return written;
  }

  // Team keys don't consult the keep list: clear_scope() has removed the old ones, and each key of
  // the snapshot is inserted. A missing inviteStatus becomes "accepted", and updatedAt is the time
  // of the snapshot. The first failure ends the method, so at its end the count equals the size of
  // the list.
  CacheResult<uint64_t> insert_team_keys() {
    for (auto& key : snapshot_.teamKeys) {
      TRY(db_.run(
          fmt::format("Failed to insert team key {}", key.teamId),
          "INSERT INTO cache_team_keys (cacheOwnerUserId, teamId, source, role, encryptedTek, tekNonce, "
          "tekVersion, encryptedPayload, payloadNonce, inviteStatus, updatedAt) "
          "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9, ?10, ?11)",
          snapshot_.userId, key.teamId, cloud, unless_blank(key.role), key.encryptedTek, key.tekNonce,
          key.tekVersion, unless_blank(key.encryptedPayload), unless_blank(key.payloadNonce),
          key.inviteStatus.value_or("accepted"), snapshot_.syncTimestamp));
    }
    return snapshot_.teamKeys.size();
  }

  CacheResult<uint64_t> write_sync_state() {
    if (team_) {
      TRY(upsert_sync_state(*team_, "team"));
      return 1;
    }
    // Collects each team once, from entries and team keys alike, even if an entry itself was held
    // back. With entries of teams A, A and B and a key of B, the set has two teams, and with the
    // user's row three rows are written. The views point into the snapshot.
    std::set<std::string_view> teams;
    for (auto& table : entry_tables)
      for (auto& entry : snapshot_.*table.entries)
        if (auto team = unless_blank(entry.teamId)) teams.insert(*team);
    for (auto& key : snapshot_.teamKeys)
      if (!trimmed(key.teamId).empty()) teams.insert(key.teamId);

    TRY(upsert_sync_state(snapshot_.userId, "user"));
    for (auto team : teams) TRY(upsert_sync_state(team, "team"));
    return 1 + teams.size();
  }

  CacheResult<void> upsert_sync_state(std::string_view id, std::string_view type) {
    // A full sync is also the latest incremental one, so ?4 fills both times and ?5 all three
    // cursors. An existing row is overwritten completely, which also resets its version, its
    // connection mark and its recovery reason.
    TRY(db_.run(
        fmt::format("Failed to upsert sync state {}", id),
        "INSERT INTO sync_state (cacheOwnerUserId, id, type, source, lastFullSync, lastIncrementalSync, "
        "lastAppliedCursor, lastVerifiedCursor, lastFullSyncCursor, syncVersion, websocketConnected, "
        "syncHealth, recoveryReason) VALUES (?1, ?2, ?3, ?7, ?4, ?4, ?5, ?5, ?5, 0, 0, ?6, NULL) "
        "ON CONFLICT(cacheOwnerUserId, id, type, source) DO UPDATE SET "
        "lastFullSync = excluded.lastFullSync, lastIncrementalSync = excluded.lastIncrementalSync, "
        "lastAppliedCursor = excluded.lastAppliedCursor, "
        "lastVerifiedCursor = excluded.lastVerifiedCursor, "
        "lastFullSyncCursor = excluded.lastFullSyncCursor, syncVersion = excluded.syncVersion, "
        "websocketConnected = excluded.websocketConnected, syncHealth = excluded.syncHealth, "
        "recoveryReason = NULL",
        snapshot_.userId, id, type, snapshot_.syncTimestamp, snapshot_.snapshotCursor,
        unless_blank(snapshot_.syncHealth).value_or("healthy"), cloud));
    return {};
  }

  Database& db_;
  const Payload& snapshot_;
  // Has a value only for the snapshot of a team; its absence selects the global scope throughout
  // this class.
  std::optional<std::string_view> team_;
};

}  // namespace

std::string describe_scope(const FullSyncSnapshotPayload& snapshot) {
  // A teamId of spaces alone counts as global, as it does when the snapshot is applied, but
  // scope_id still shows the text as it was received.
  return fmt::format("scope={} scope_id={} snapshot_cursor={}", is_blank(snapshot.teamId) ? "global" : "team",
                     snapshot.teamId ? fmt::format("Some(\"{}\")", *snapshot.teamId) : "None",
                     snapshot.snapshotCursor ? fmt::format("Some({})", *snapshot.snapshotCursor) : "None");
}

// Entries with a team stay even if another user owns them, since members share them. The snapshot
// is changed in place, so this has to run before apply_full_sync_snapshot() to have an effect on
// it.
void drop_foreign_personal_entries(FullSyncSnapshotPayload& snapshot) {
  size_t dropped = 0;
  for (auto& table : entry_tables) {
    dropped += std::erase_if(snapshot.*table.entries, [&](const Entry& entry) {
      return is_blank(entry.teamId) && entry.userId != snapshot.userId;
    });
  }
  if (dropped) {
    log.warn("[CacheCommands] cache_apply_full_sync_snapshot: dropped {} personal row(s) not owned by {}",
             dropped, snapshot.userId);
  }
}

CacheResult<FullSyncSnapshotResult> apply_full_sync_snapshot(Database& db,
                                                             const FullSyncSnapshotPayload& snapshot) {
  if (trimmed(snapshot.userId).empty())
    return refuse(Kind::InvalidState, "Full sync snapshot is missing userId");
  std::string scope = describe_scope(snapshot);
  log.info("[CacheCommands] cache_apply_full_sync_snapshot: BEGIN IMMEDIATE {}", scope);
  // Created before the transaction begins, so a rollback leaves the table in place for the next
  // snapshot on this connection.
  TRY(db.run("Failed to prepare the list of protected entries",
             "CREATE TEMP TABLE IF NOT EXISTS snapshot_keep_ids (id TEXT PRIMARY KEY) WITHOUT ROWID"));

  auto transaction = TRY(Transaction::begin(db, "Failed to begin full sync transaction"));
  auto written = Application(db, snapshot).run();
  if (!written) {
    std::string reason = written.error().description();
    log.error("[CacheCommands] cache_apply_full_sync_snapshot: ROLLBACK {} reason={}", scope, reason);
    // Rolls back explicitly, so that a failure to do so can be reported together with the reason
    // for it. After a successful rollback the caller gets the original error.
    if (auto undone = transaction.roll_back(); !undone)
      return refuse(Kind::OperationFailed, reason + "; rollback failed: " + undone.error().reason);
    return written;
  }
  TRY(transaction.commit("Failed to commit full sync transaction"));
  log.info(
      "[CacheCommands] cache_apply_full_sync_snapshot: COMMIT {} counts={{vault_keys:{}, identities:{}, "
      "hosts:{}, folders:{}, fingerprints:{}, team_keys:{}, sync_state_rows:{}}}",
      scope, written->vaultKeysWritten, written->identitiesWritten, written->hostsWritten,
      written->foldersWritten, written->fingerprintsWritten, written->teamKeysWritten,
      written->syncStateRowsWritten);
  return written;
}

}  // namespace vostel::cache
