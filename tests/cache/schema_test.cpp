/*
 * Opens databases on a test device and checks with SQL that opening builds the expected tables,
 * indexes and settings, and that it leaves a newer version number alone. The metadata tests then
 * work inside with_cache_db on one connection, where each step builds on the row that the step
 * before it left. They check that stored numbers, version pins and key floors can go up but not
 * down.
 */
#include "cache/schema.h"

#include <gmock/gmock.h>

#include "cache/metadata.h"
#include "device.h"

namespace vostel::cache {
namespace {

TEST(Schema, CreatesTheExpectedTablesAndSettings) {
  EXPECT_EQ(bootstrap_sql().size(), 16123u);
  SomeDevice device;
  auto db = device.open();
  // GLOB takes the underscore literally, so this leaves out just SQLite's own tables, whose names
  // begin with "sqlite_".
  EXPECT_EQ(ask(db, "SELECT count(*) FROM sqlite_master WHERE type = 'table' AND name NOT GLOB 'sqlite_*'"),
            22);
  // Indexes that SQLite makes itself for PRIMARY KEY and UNIQUE have no SQL text, so only those
  // from explicit CREATE INDEX statements count.
  EXPECT_EQ(ask(db, "SELECT count(*) FROM sqlite_master WHERE type = 'index' AND sql IS NOT NULL"), 47 + 1)
      << "with the copy of local vaults";
  EXPECT_EQ(ask(db, "PRAGMA user_version"), schema_version);
  EXPECT_EQ(ask<std::string>(db, "PRAGMA journal_mode"), "wal");
  // SQLite reports FULL as 2.
  EXPECT_EQ(ask(db, "PRAGMA synchronous"), 2);
}

TEST(Schema, KeepsTheVersionOfANewerDatabase) {
  SomeDevice device;
  {
    auto db = device.open();
    run(db, "PRAGMA user_version = 5");
    // Dropping a table shows that the next open still creates what is missing, although the
    // version is newer. The inner scope closes this connection first.
    run(db, "DROP TABLE sync_state");
  }
  auto db = device.open();
  EXPECT_FALSE(db.report().rebuilt);
  EXPECT_EQ(ask(db, "PRAGMA user_version"), 5);
  EXPECT_EQ(ask(db, "SELECT count(*) FROM sync_state"), 0);
}

TEST(Metadata, RaisesNumbersAndPinsButNeverLowersThem) {
  SomeDevice device;
  auto connection = device.open();
  auto group = [](Database& db) -> CacheResult<void> {
    struct Case {
      // Empty means that the row is deleted before the call, so the raise starts from nothing.
      std::string_view stored;
      uint8_t raised_to;
      std::string_view then;
    };
    // "!" stands for an error: an unreadable value is not overwritten.
    for (auto [stored, raised_to, then] : std::initializer_list<Case>{{"", 5, "5"},
                                                                      {"5", 5, "5"},
                                                                      {"5", 4, "5"},
                                                                      {"5", 6, "6"},
                                                                      {"+7", 6, "+7"},
                                                                      {"-7", 9, "!"},
                                                                      {" 7", 9, "!"},
                                                                      {"256", 9, "!"},
                                                                      {"+-7", 9, "!"},
                                                                      {"7x", 9, "!"}}) {
      test::must(stored.empty() ? delete_cache_metadata(db, "k") : put_cache_metadata(db, "k", stored));
      // "+7" counts as 7, so raising to 6 leaves its text untouched, plus sign included. "256" is
      // an error because it doesn't fit in uint8_t.
      auto raised = raise_metadata<uint8_t>(db, "k", raised_to);
      EXPECT_EQ(raised ? test::must(read_cache_metadata(db, "k")) : "!", then) << stored;
    }
    // This is above the signed 64-bit range of an SQLite integer, so it survives only as decimal
    // text.
    test::must(raise_metadata<uint64_t>(db, "large", UINT64_MAX));
    EXPECT_EQ(test::must(read_cache_metadata(db, "large")), "18446744073709551615");

    VersionPin bare{3, std::nullopt}, hashed{3, std::array<uint8_t, 32>{0xab}},
        other{3, std::array<uint8_t, 32>{1}};
    // The order matters: the bare pin creates the row, the hashed one adds a hash to the same
    // version, and a different hash for version 3 is then refused without changing the row.
    // Version 4 is accepted even without a hash.
    EXPECT_TRUE(test::must(raise_metadata<VersionPin>(db, "pin", bare)));
    EXPECT_TRUE(test::must(raise_metadata<VersionPin>(db, "pin", hashed)));
    EXPECT_FALSE(test::must(raise_metadata<VersionPin>(db, "pin", other)));
    EXPECT_EQ(test::must(read_metadata<VersionPin>(db, "pin")), hashed);
    EXPECT_TRUE(test::must(raise_metadata<VersionPin>(db, "pin", {4, std::nullopt})));
    return {};
  };
  ASSERT_TRUE(connection.with_cache_db(group));
}

TEST(Metadata, RejectsAnOlderDataKey) {
  SomeDevice device;
  auto connection = device.open();
  auto group = [](Database& db) -> CacheResult<void> {
    EXPECT_EQ(test::must(read_dek_floor(db, "u")), std::nullopt);
    // The highest number is in the middle, so a floor of 7 can't come from just keeping the first
    // or the last one.
    for (int version : {-3, 7, 5}) test::must(raise_dek_floor(db, "u", version));
    auto floor = test::must(read_dek_floor(db, "u"));
    EXPECT_EQ(floor, 7);
    EXPECT_TRUE(check_dek_floor(floor, 7));
    EXPECT_EQ(
        check_dek_floor(floor, 6).error().text,
        "The server offered vault key v6, but this device already uses v7. An older vault key is not opened "
        "again.");
    // Text that isn't a number reads as no floor, not as an error.
    test::must(put_cache_metadata(db, "dek_floor:u", "seven"));
    EXPECT_EQ(test::must(read_dek_floor(db, "u")), std::nullopt);
    return {};
  };
  ASSERT_TRUE(connection.with_cache_db(group));
}

}  // namespace
}  // namespace vostel::cache
