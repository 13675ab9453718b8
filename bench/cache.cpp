// needs: cache
//
// Writes a snapshot of 10,000 entries and reads 10,000 single entries, compared with the same statements on
// plain SQLite.

#include <dlfcn.h>
#include <sqlite3.h>

#include "cache/connection.h"
#include "cache/page_sql.h"
#include "cache/schema.h"
#include "cache/snapshot.h"
#include "peer.h"
#include "support/must.h"

namespace vostel::bench {
namespace {

using namespace cache;
using test::must;

constexpr int entries = 10'000;

/// The system's SQLite, whose names would clash with those of the encrypted one.
struct PlainSqlite {
  // RTLD_LOCAL keeps these names out of the rest of the program, and RTLD_DEEPBIND makes the
  // library's own calls find its own functions first. This must stay the first member, because the
  // pointers below are initialized from it in the order of declaration.
  void* library = ::dlopen("libsqlite3.so.0", RTLD_NOW | RTLD_LOCAL | RTLD_DEEPBIND);
  template <class Function>
  Function* find(const char* name) const {
    return reinterpret_cast<Function*>(::dlsym(library, name));
  }
// The header only supplies the type, while the address comes from the loaded library: NAME(step)
// declares a member called step with the type of sqlite3_step and looks up "sqlite3_step".
#define NAME(function) \
  decltype(sqlite3_##function)* function = find<decltype(sqlite3_##function)>("sqlite3_" #function)
  NAME(open);
  NAME(exec);
  NAME(close);
  NAME(prepare_v2);
  NAME(bind_text);
  NAME(bind_int64);
  NAME(step);
  NAME(reset);
  NAME(finalize);
  NAME(column_count);
  NAME(column_type);
  NAME(column_text);
  NAME(column_int64);
#undef NAME
};
const PlainSqlite plain;

// A successful step answers SQLITE_ROW or SQLITE_DONE rather than SQLITE_OK, so these pass too.
void must_be_ok(int result) {
  if (result != SQLITE_OK && result != SQLITE_DONE && result != SQLITE_ROW)
    throw std::runtime_error(fmt::format("SQLite answered {}", result));
}

// Builds hosts of equal size with distinct ids of a fixed width: entry 7 gets
// 0b57a3c2-000000000007. The user id must be the one that both read methods ask for.
FullSyncSnapshotPayload snapshot() {
  FullSyncSnapshotPayload payload{.userId = "user", .syncTimestamp = 1};
  std::string text(64, 'A'), body(600, 'B');
  for (int i = 0; i < entries; ++i) {
    auto& host = payload.hosts.emplace_back();
    // The cast limits the assignment to the fields of the base class, so they can be set as one
    // group.
    static_cast<crypto::SealedFields&>(host) = {.encryptedCek = text,
                                                .cekNonce = "0123456789abcdef",
                                                .encryptedPayload = body,
                                                .payloadNonce = "0123456789abcdef",
                                                .payloadAad = text};
    host.id = fmt::format("0b57a3c2-{:012}", i);
    host.userId = host.personalWorkspaceId = "user";
    host.cekVersion = host.dekVersion = host.schemaVersion = 1;
    host.createdAt = host.updatedAt = i;
  }
  return payload;
}

// Both sides bind the owner first and the id second.
constexpr const char* read_host =
    "SELECT * FROM cache_encrypted_host WHERE cacheOwnerUserId = ?1 AND id = ?2 AND source = 'cloud'";

class Vostel {
 public:
  void apply(const FullSyncSnapshotPayload& payload) {
    run([&](Database& db) { return apply_full_sync_snapshot(db, payload); });
  }
  /// Reads like a page's call: checks the text and converts the row to JSON.
  void read(const FullSyncSnapshotPayload& payload) {
    // All reads share one call of with_cache_db. The return type is spelled out because "return
    // {}" gives the compiler nothing to deduce it from.
    run([&](Database& db) -> CacheResult<void> {
      for (auto& host : payload.hosts) {
        auto result = TRY(execute_sql(db, {read_host, {json::value("user"), json::value(host.id)}, "get"}));
        if (result.rows.size() != 1) throw std::runtime_error("A row is missing");
      }
      return {};
    });
  }

 private:
  void run(auto group) { must(connection_.with_cache_db(group)); }

  test::TempFolder folder_;
  // Opens the database in folder_, which therefore has to be declared before it. That order also
  // destroys the connection before the folder.
  CacheConnection connection_ = [this] {
    auto keys = std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(crypto::Key32::random()));
    auto connection = must(CacheConnection::open(folder_ / "cache.db", keys));
    must(connection.prepare());
    return connection;
  }();
};

/// The same tables, settings and statements.
class Plain {
 public:
  Plain() {
    must_be_ok(plain.open((folder_ / "plain.db").c_str(), &db_));
    run("PRAGMA temp_store = MEMORY; PRAGMA secure_delete = ON; PRAGMA journal_mode = WAL;"
        "PRAGMA synchronous = FULL; PRAGMA foreign_keys = ON;");
    run(std::string(bootstrap_sql()).c_str());
    // Nothing is ever put into this table, but the statements in apply refer to it. While it is
    // empty, the DELETE there removes all cloud rows of the user, so each round writes the full
    // snapshot again.
    run("CREATE TEMP TABLE snapshot_keep_ids (id TEXT PRIMARY KEY) WITHOUT ROWID");
  }
  // The body runs before the members are destroyed, so the database is closed before its folder
  // goes. SQLite refuses to close while statements are left, which is why apply and read finalize
  // theirs.
  ~Plain() { plain.close(db_); }

  void apply(const FullSyncSnapshotPayload& payload) {
    // The deletion and all insertions form one transaction. With synchronous = FULL, SQLite then
    // syncs its log for the one COMMIT instead of once per row.
    run("BEGIN IMMEDIATE; DELETE FROM cache_encrypted_host WHERE cacheOwnerUserId = 'user' AND source = "
        "'cloud' "
        "AND id NOT IN (SELECT id FROM temp.snapshot_keep_ids)");
    // The conditions skip ids that have a device row, or that are to be kept and already exist or
    // wait for deletion. This benchmark adds no such rows, so every host passes, but the lookups
    // still take their time.
    sqlite3_stmt* insert =
        prepare(R"(INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, userId, teamId,
        folderId, favorite, sortOrder, lastUsedAt, personalWorkspaceId, encryptedCek, cekNonce, encryptedPayload,
        payloadNonce, payloadAad, cekVersion, dekVersion, schemaVersion, createdAt, updatedAt, syncedAt)
      SELECT ?1, ?2, ?3, ?4, NULL, NULL, 0, 0, NULL, ?5, ?6, ?7, ?8, ?9, ?10, ?11, ?12, ?13, ?14, ?15, NULL
      WHERE NOT EXISTS (SELECT 1 FROM cache_encrypted_host WHERE cacheOwnerUserId = ?2 AND id = ?1
                        AND source = 'device')
        AND NOT (EXISTS (SELECT 1 FROM temp.snapshot_keep_ids WHERE id = ?1)
                 AND (EXISTS (SELECT 1 FROM cache_encrypted_host WHERE cacheOwnerUserId = ?2 AND id = ?1
                              AND source = ?3)
                      OR EXISTS (SELECT 1 FROM sync_queue WHERE cacheOwnerUserId = ?2 AND entityId = ?1
                                 AND operation = 'delete'))))");
    for (auto& host : payload.hosts) {
      bind(insert, {host.id, "user", "cloud", "user", "user", host.encryptedCek, host.cekNonce,
                    host.encryptedPayload, host.payloadNonce, host.payloadAad});
      // The ten texts above fill ?1 to ?10, so the numbers continue at ?11 with cekVersion and end
      // at ?15 with updatedAt.
      int index = 10;
      for (int64_t number :
           {host.cekVersion, host.dekVersion, host.schemaVersion, host.createdAt, host.updatedAt})
        plain.bind_int64(insert, ++index, number);
      must_be_ok(plain.step(insert));
      // SQLite rejects new values for a statement that has been stepped but not reset.
      plain.reset(insert);
    }
    plain.finalize(insert);
    run("COMMIT");
  }

  /// Reads like a program that keeps its prepared statements and only needs the values.
  void read(const FullSyncSnapshotPayload& payload) {
    sqlite3_stmt* statement = prepare(read_host);
    // Declared outside the loop, so that clear() keeps its capacity for the next row.
    std::vector<std::variant<std::string, int64_t>> row;
    for (auto& host : payload.hosts) {
      bind(statement, {"user", host.id});
      if (plain.step(statement) != SQLITE_ROW) throw std::runtime_error("A row is missing");
      row.clear();
      for (int i = 0; i < plain.column_count(statement); ++i) {
        // The text is copied because SQLite may release it at the next step or reset. NULL columns
        // take the other branch and are read as 0.
        if (plain.column_type(statement, i) == SQLITE_TEXT)
          row.emplace_back(reinterpret_cast<const char*>(plain.column_text(statement, i)));
        else
          row.emplace_back(int64_t{plain.column_int64(statement, i)});
      }
      plain.reset(statement);
    }
    plain.finalize(statement);
  }

 private:
  void run(const char* sql) { must_be_ok(plain.exec(db_, sql, nullptr, nullptr, nullptr)); }
  sqlite3_stmt* prepare(const char* sql) {
    sqlite3_stmt* statement = nullptr;
    must_be_ok(plain.prepare_v2(db_, sql, -1, &statement, nullptr));
    return statement;
  }
  // Numbers the parameters from 1, in the order of the list. SQLITE_STATIC tells SQLite not to
  // copy, so the texts must stay in place until the statement has been stepped; those of the
  // payload and the literals do.
  void bind(sqlite3_stmt* statement, std::initializer_list<std::string_view> texts) {
    int index = 0;
    for (auto text : texts)
      plain.bind_text(statement, ++index, text.data(), static_cast<int>(text.size()), SQLITE_STATIC);
  }

  test::TempFolder folder_;
  sqlite3* db_ = nullptr;
};

/// Runs both alternately, and prints the best time of each.
void compare(std::string_view name, const std::function<void()>& ours, const std::function<void()>& theirs) {
  double our_time = 1e9, their_time = 1e9;
  for (int round = 0; round < 7; ++round) {
    our_time = std::min(our_time, seconds(ours));
    their_time = std::min(their_time, seconds(theirs));
  }
  // A ratio above 1 means that vostel was faster: 20 ms against 30 ms gives 1.50.
  fmt::print("{} vostel {:.1f} ms sqlite {:.1f} ms ratio {:.2f}\n", name, our_time * 1e3, their_time * 1e3,
             their_time / our_time);
}

}  // namespace

void measure() {
  Vostel vostel;
  Plain sqlite;
  auto payload = snapshot();
  // This has to come first, because it fills the tables. On empty ones, both read methods would
  // throw.
  compare("cache-snapshot", [&] { vostel.apply(payload); }, [&] { sqlite.apply(payload); });
  compare("cache-reads", [&] { vostel.read(payload); }, [&] { sqlite.read(payload); });
}

}  // namespace vostel::bench

int main() { vostel::bench::measure(); }
