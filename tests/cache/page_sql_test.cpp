/*
 * Checks how SQL sent by a page is judged, run and answered. The fixture opens a new database for
 * each test and fills in rows as vostel itself. page() and refusal() then send statements through
 * execute_sql(), while run() and ask() prepare or inspect the same connection without a page's
 * limits. Cases within one test share the database, so their order matters.
 */
#include "cache/page_sql.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include "device.h"

namespace vostel::cache {
namespace {

using testing::HasSubstr;

class PageSql : public testing::Test {
 protected:
  PageSql() {
    // Pages may change 'theme', but 'kt_epoch:a' belongs to vostel. A new database already holds
    // one row in this table, so tests that add nothing count three.
    run(connection_, "INSERT INTO cache_metadata (key, value) VALUES ('theme', 'dark'), ('kt_epoch:a', '7')");
    run(connection_,
        "INSERT INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, createdAt) "
        "VALUES (1, 'a', 'update', 'host', 'h', 1)");
  }

  CacheResult<SqlResult> page(std::string sql, std::string method = "all", json::array params = {}) {
    SqlBatchStatement statement{std::move(sql), {params.begin(), params.end()}, std::move(method)};
    return connection_.with_cache_db([&](Database& db) { return execute_sql(db, statement); });
  }
  /// Returns the log's reason for rejecting a statement, or "" if it runs.
  std::string refusal(std::string sql, std::string method = "all", json::array params = {}) {
    auto result = page(std::move(sql), std::move(method), std::move(params));
    return result ? "" : result.error().detail;
  }

  // Declared before the connection, because open() needs its path and keys, and destroyed after
  // it, so the folder outlives the open database.
  SomeDevice device_;
  CacheConnection connection_ = device_.open();
};

TEST_F(PageSql, AllowsOnlyPermittedStatementsAndTables) {
  struct Case {
    std::string sql, refusal, method = "all";
  };
  // An empty refusal means that the statement must run; other texts need only occur in the error.
  // "Unauthorized table reference" comes from reading the text, "prohibited" from SQLite's
  // authorizer, which also sees names after a tab, a newline or a comma. The 19 counts 8
  // characters, the NUL and 10 more; without it the string would end at the NUL and hold a plain
  // SELECT 1.
  const Case cases[] = {
      // Typical statements of pages
      {"SELECT value FROM cache_metadata WHERE key = 'FROM x'", ""},
      {"  select * from Cache_Metadata ; -- all", ""},
      {"SELECT (SELECT count(*) FROM (SELECT * FROM cache_team_keys))", ""},
      {"INSERT INTO cache_metadata (key, value) VALUES ('a', 'b') ON CONFLICT(key) DO UPDATE SET value = 'c'",
       "", "run"},
      {"DELETE FROM cache_metadata WHERE key = 'a' RETURNING key", ""},
      {"SELECT count(*) FROM `cache_encrypted_host` h JOIN [sync_queue] q ON h.id = q.entityId", ""},

      // Other statements
      {"PRAGMA key", "Unauthorized SQL statement type"},
      {"WITH x AS (SELECT 1) SELECT * FROM x", "Unauthorized SQL statement type"},
      {"/**/ SELECT 1", "Unauthorized SQL statement type"},
      {"SELECT\t1", "Unauthorized SQL statement type"},
      {"", "Unauthorized SQL statement type"},
      {"SELECT 1; SELECT 2", "only one"},
      {"SELECT 1; DROP TABLE cache_metadata", "not authorized"},
      {std::string("SELECT 1\0; SELECT 2", 19), "NUL byte"},

      // Other tables, named in the text or found only by SQLite
      {"SELECT * FROM device_state", "Unauthorized table reference: device_state"},
      {"SELECT * FROM \"Cache_Metadata\"", "Unauthorized table reference: Cache_Metadata"},
      {"SELECT * FROM main.cache_encrypted_host", "Unauthorized table reference: main"},
      {"SELECT * FROM `cache_metadata", "unclosed quoted identifier"},
      {"SELECT * FROM cache_metadataä", "Unauthorized table reference: cache_metadataä"},
      {"SELECT * FROM\nsqlite_master", "prohibited"},
      {"SELECT * FROM cache_metadata, local_vault", "prohibited"},
      {"SELECT * FROM\ntemp.native_writer, cache_metadata", ""},
      {"UPDATE\ttemp.native_writer SET yes = 1", "Unauthorized SQL statement type", "run"},
      {"DELETE FROM\ttemp.native_writer", "not authorized", "run"},
      {"SELECT * FROM\tpragma_table_info('local_vault')", "prohibited"},
      {"SELECT sqlcipher_export('temp')", "authorization denied"},

      // Methods
      {"SELECT 1", "Unknown method: first", "first"},
      {"SELECT 1", "returns rows", "run"},
      {"DELETE FROM cache_metadata WHERE key = 'theme' RETURNING key", "returns rows", "run"},
  };
  for (auto& each : cases) {
    std::string refused = refusal(each.sql, each.method);
    if (each.refusal.empty())
      EXPECT_EQ(refused, "") << each.sql;
    else
      EXPECT_THAT(refused, HasSubstr(each.refusal)) << each.sql;
  }
  // The last case tries to delete this row and is refused because of RETURNING. It must leave no
  // deletion behind.
  EXPECT_EQ(ask(connection_, "SELECT count(*) FROM cache_metadata WHERE key = 'theme'"), 1)
      << "a refused statement changed something";
}

TEST_F(PageSql, ProtectsOwnersAndVostelsRowsWithTriggers) {
  constexpr std::string_view ours = "this cache row is written by vostel only",
                             owner = "a cache row never changes its owner";
  // Keys are matched with case and underscore, so 'KT_x' and 'kt' pass. The two statements that
  // use rowid aim at the row of 'kt_epoch:a' by its number instead of its key. REPLACE deletes the
  // row whose number it takes, and SQLite fires delete triggers for that only when
  // recursive_triggers is on. Replacing a queue row is allowed while its owner stays 'a'.
  const std::pair<std::string, std::string_view> cases[] = {
      {"INSERT INTO cache_metadata (key, value) VALUES ('dek_floor:a', '1')", ours},
      {"INSERT INTO cache_metadata (key, value) VALUES ('KT_x', '1'), ('kt', '1')", ""},
      {"UPDATE cache_metadata SET value = '1' WHERE key = 'kt_epoch:a'", ours},
      {"UPDATE cache_metadata SET key = 'share_x' WHERE key = 'theme'", ours},
      {"UPDATE cache_metadata SET key = 'x' WHERE key = 'kt_epoch:a'", ours},
      {"DELETE FROM cache_metadata", ours},
      {"INSERT OR REPLACE INTO cache_metadata (rowid, key) SELECT rowid, 'x' FROM cache_metadata "
       "WHERE key = 'kt_epoch:a'",
       ours},
      {"INSERT INTO cache_metadata (key) VALUES ('theme') ON CONFLICT(key) DO UPDATE "
       "SET rowid = (SELECT rowid FROM cache_metadata WHERE key = 'kt_epoch:a')",
       ours},
      {"UPDATE sync_queue SET cacheOwnerUserId = 'b'", owner},
      {"UPDATE sync_queue SET cacheOwnerUserId = 'a', entityId = 'x'", ""},
      {"INSERT OR REPLACE INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, createdAt) "
       "VALUES (1, 'b', 'update', 'host', 'h', 1)",
       owner},
      {"INSERT OR REPLACE INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, createdAt) "
       "VALUES (1, 'a', 'update', 'host', 'h', 1)",
       ""},
  };
  for (auto& [sql, refused] : cases) {
    if (refused.empty())
      EXPECT_EQ(refusal(sql, "run"), "") << sql;
    else
      EXPECT_THAT(refusal(sql, "run"), HasSubstr(refused)) << sql;
  }
  EXPECT_EQ(ask<std::string>(connection_, "SELECT value FROM cache_metadata WHERE key = 'kt_epoch:a'"), "7");
  EXPECT_EQ(run(connection_, "UPDATE cache_metadata SET value = '8' WHERE key = 'kt_epoch:a'"), 1)
      << "vostel's own statements pass";
}

// SQLite compiles a statement again when the schema has changed. It must still count as written by a page.
TEST_F(PageSql, ChecksAStatementAgainWhenTheSchemaChanges) {
  auto group = [](Database& db) -> CacheResult<void> {
    // Prepared but not yet run, with a pattern that matches 'kt_epoch:a'. The new table then
    // changes the schema, so SQLite compiles the statement again inside run(), without another
    // call of prepare().
    auto statement =
        test::must(db.prepare("UPDATE cache_metadata SET value = '0' WHERE key GLOB 'kt_*'", Author::page));
    test::must(db.batch("CREATE TABLE another (x)"));
    auto changed = statement.run();
    EXPECT_FALSE(changed);
    return {};
  };
  ASSERT_TRUE(connection_.with_cache_db(group));
  EXPECT_EQ(ask<std::string>(connection_, "SELECT value FROM cache_metadata WHERE key = 'kt_epoch:a'"), "7");
}

TEST_F(PageSql, ConvertsValuesInBothDirections) {
  // true is stored as 1, an object as its JSON text, and 2^64 - 1, which doesn't fit a signed
  // 64-bit integer, as a floating-point number. In the answer, the bytes 01 02 become the Base64
  // text AQI=, while invalid UTF-8 and infinity, to which 9e999 overflows, become null. The row is
  // an object and holds b once; columns keeps both and the order of the query.
  auto result = test::must(
      page("SELECT ?1 AS b, ?2 AS a, ?3, ?4, ?5, ?6, x'0102', CAST(x'ff' AS TEXT), 9e999, ?1 AS b", "get",
           {1, "text", nullptr, true, json::value{{"k", json::array{1}}}, 18446744073709551615u}));
  constexpr std::string_view expected =
      R"-({"rows":[{"9e999":null,"?3":null,"?4":1,"?5":"{\"k\":[1]}","?6":1.8446744073709552E19,)-"
      R"-("CAST(x'ff' AS TEXT)":null,"a":"text","b":1,"x'0102'":"AQI="}],)-"
      R"-("columns":["b","a","?3","?4","?5","?6","x'0102'","CAST(x'ff' AS TEXT)","9e999","b"],)-"
      R"-("rowsAffected":0,"lastInsertRowid":null})-";
  EXPECT_EQ(record::to_text(result), expected);

  EXPECT_THAT(refusal("SELECT 1", "all", {1}), HasSubstr("got 1, needed 0"));
  EXPECT_EQ(refusal("SELECT ?1, ?1", "all", {1}), "");
  EXPECT_EQ(test::must(page("SELECT * FROM cache_metadata", "get")).rows.size(), 1u);
  EXPECT_EQ(test::must(page("SELECT * FROM cache_metadata")).rows.size(), 3u);

  auto inserted =
      test::must(page("INSERT INTO sync_queue (operation, entityType, entityId, createdAt) "
                      "VALUES ('x', 'host', 'h', 1)",
                      "run"));
  EXPECT_EQ(inserted.rowsAffected, 1u);
  EXPECT_EQ(inserted.lastInsertRowid, 2);
  // An UPDATE inserts nothing, so the connection still reports the id of the insert before it.
  auto updated = test::must(page("UPDATE sync_queue SET entityId = 'z'", "run"));
  EXPECT_EQ(updated.rowsAffected, 2u);
  EXPECT_EQ(updated.lastInsertRowid, 2);
}

TEST_F(PageSql, RollsBackABatchWhenAStatementFails) {
  auto batch = [&](std::vector<SqlBatchStatement> statements) {
    return connection_.with_cache_db([&](Database& db) { return execute_sql_batch(db, statements); });
  };
  SqlBatchStatement insert{"INSERT INTO cache_metadata (key) VALUES ('x')", {}, "run"};
  SqlBatchStatement count{"SELECT count(*) AS n FROM cache_metadata", {}, "all"};
  // The second insert repeats the key, so the first must be undone. If it stayed, the next batch
  // would count 4 instead of 3 and its own insert would fail.
  EXPECT_FALSE(batch({insert, insert}));
  auto results = test::must(batch({count, insert, count}));
  EXPECT_EQ(results[0].rows[0].at("n"), 3);
  EXPECT_EQ(results[2].rows[0].at("n"), 4);

  // If one statement is rejected by its text, none is run. A batch never joins a transaction that is already
  // open.
  EXPECT_FALSE(batch({{"DELETE FROM cache_metadata WHERE key = 'x'", {}, "run"}, {"PRAGMA x", {}, "all"}}));
  EXPECT_EQ(test::must(batch({count}))[0].rows[0].at("n"), 4);
  auto nested = [&](Database& db) -> CacheResult<void> {
    test::must(db.batch("BEGIN"));
    auto refused = execute_sql_batch(db, {count});
    EXPECT_EQ(refused.error().detail, "A transaction is already open on the cache connection");
    return {};
  };
  ASSERT_TRUE(connection_.with_cache_db(nested));
}

TEST_F(PageSql, NamesAFullDisk) {
  // SQLite doesn't lower this limit below the present size of the database, so 1 means that no
  // page can be added. A value of 100,000 characters needs more pages.
  run(connection_, "PRAGMA max_page_count = 1");
  auto result =
      page("INSERT INTO cache_metadata (key, value) VALUES ('k', ?1)", "run", {std::string(100'000, 'x')});
  EXPECT_EQ(Error(result.error()).kind, ErrorKind::diskFull);
}

TEST_F(PageSql, SaysWhyTheDiskCannotBeWritten) {
  auto* system = sqlite3_vfs_find(nullptr);
  // Static, so that the lambda below needs no capture; with one it couldn't convert to a plain
  // function pointer.
  static int reason;
  auto fail = [](int, const void*, size_t, off_t) -> ssize_t {
    errno = reason;
    return -1;
  };
  auto error_after = [&](int errno_of_write) {
    reason = errno_of_write;
    // The build of SQLite decides which of the two it calls. The replacement applies to the whole
    // process, so the null name restores the original calls right after the statement.
    for (auto* name : {"pwrite", "pwrite64"})
      system->xSetSystemCall(system, name, reinterpret_cast<sqlite3_syscall_ptr>(+fail));
    auto result = page("INSERT INTO cache_metadata (key, value) VALUES ('k', 'x')", "run");
    system->xSetSystemCall(system, nullptr, nullptr);
    return Error(result.error());
  };
  // SQLite itself reports only ENOSPC as a full disk. A used-up quota arrives as a failed write,
  // so the kind must come from the errno behind it.
  EXPECT_EQ(error_after(EDQUOT).kind, ErrorKind::diskFull) << "a quota is used up";
  EXPECT_EQ(error_after(EROFS).text, "The disk is read-only.");
}

TEST(SqlBatchStatement, IsReadFromAnObjectOrAList) {
  auto read = [](std::string_view text) { return record::from_json<SqlBatchStatement>(json::parse(text)); };
  EXPECT_EQ(test::must(read(R"({"sql":"a","method":"all"})")).params.size(), 0u);
  EXPECT_EQ(test::must(read(R"(["a",[1],"get"])")).method, "get");
  // An object may leave out the parameters, but both forms need the method.
  EXPECT_FALSE(read(R"({"sql":"a","params":[]})"));
  EXPECT_FALSE(read(R"(["a",[1]])"));
}

}  // namespace
}  // namespace vostel::cache
