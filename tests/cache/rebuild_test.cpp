/*
 * Checks what becomes of rows and files when a database is old, damaged, unreadable, replaced or
 * deleted. The tests bring a device's folder into such a state, open the database again, and
 * compare the rows, the report and the copies set aside, whose pending notes list the groups still
 * to be restored. Inner blocks close a connection before its files are read or exchanged. The
 * calls that rename or delete files are defined here for the whole test program, so that a forked
 * child can be killed before a chosen one.
 */
#include <fcntl.h>
#include <gmock/gmock.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include "cache/files.h"
#include "device.h"
#include "support/full_disk.h"

// The names of the files change only in these calls. Killing the program before each call therefore leaves
// the files in every possible state.
namespace {
int calls_until_death = -1;
void step() {
  // With 2 in the counter, two calls pass and the third dies before it changes anything. SIGKILL
  // can't be caught and runs no destructor, so the files stay as they are at that moment.
  if (calls_until_death >= 0 && calls_until_death-- == 0) ::kill(::getpid(), SIGKILL);
}
}  // namespace
extern "C" {
// renameat does the same work under another name; calling rename here would call this function
// again.
int rename(const char* from, const char* to) {
  step();
  return ::renameat(AT_FDCWD, from, AT_FDCWD, to);
}
int remove(const char* path) {
  step();
  int removed = ::unlinkat(AT_FDCWD, path, 0);
  return removed != 0 && errno == EISDIR ? ::rmdir(path) : removed;
}
int unlink(const char* path) {
  step();
  return ::unlinkat(AT_FDCWD, path, 0);
}
// Data that a killed process has written is kept without it.
int fsync(int) { return 0; }
}

namespace vostel::cache {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

/// Rows that no server has, in all kinds of tables, and one row that the server has.
constexpr std::string_view rows_of_an_old_database[] = {
    "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, encryptedCek, cekNonce, "
    "encryptedPayload, "
    "payloadNonce, payloadAad, createdAt, updatedAt) VALUES ('mine', 'a', 'device', '', '', '', '', '', 1, "
    "1), "
    "('theirs', 'a', 'cloud', '', '', '', '', '', 1, 1)",
    "INSERT INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, createdAt) "
    "VALUES (41, 'a', 'update', 'host', 'h', 1)",
    "INSERT INTO account_registry VALUES ('a', 'https://x', 'cloud', NULL, NULL, NULL, 1, '')",
    "INSERT INTO cache_metadata (key, value) VALUES ('dek_floor:a', '7'), ('last_full_sync:a', '1')",
    "INSERT INTO local_user_state (userId, updatedAt) VALUES ('a', 1)",
};

class Rebuild : public testing::Test {
 protected:
  // The tables are those of the current version. Only the number 2, written last, makes the next
  // open treat the database as old and rebuild it as version 3.
  void make_old_database() {
    auto old = device_.open();
    for (auto sql : rows_of_an_old_database) run(old, sql);
    run(old, "PRAGMA user_version = 2");
  }
  /// Adds a row to a table of the old database that the new one can't accept.
  void add_a_group_that_cannot_be_carried() {
    // Opened below CacheConnection, whose open would rebuild the old database before the table
    // could be changed.
    auto old = test::must(open_encrypted_connection(device_.path, *device_.keys, Database::Mode::existing));
    test::must(
        old.batch("DROP TABLE local_user_state; CREATE TABLE local_user_state (userId text, updatedAt int);"
                  "INSERT INTO local_user_state VALUES ('a', NULL)"));
  }

  /// Opens the database, checks its rows, and returns the groups that remain in a copy.
  std::vector<std::string> expect_nothing_lost() {
    // 'theirs' comes from the cloud and isn't carried. The sequence has to stay at 41, or a new
    // change could take a number already used. Of the two keys ending in ':a', only 'dek_floor:a'
    // is carried. local_user_state isn't checked, because one test makes its row impossible to
    // carry.
    auto now = device_.open();
    EXPECT_EQ(ask<std::string>(now, "SELECT group_concat(id) FROM cache_encrypted_host"), "mine");
    EXPECT_EQ(ask(now, "SELECT id FROM sync_queue"), 41);
    EXPECT_EQ(ask(now, "SELECT seq FROM sqlite_sequence WHERE name = 'sync_queue'"), 41);
    EXPECT_EQ(ask(now, "SELECT count(*) FROM account_registry"), 1);
    EXPECT_EQ(ask<std::string>(now, "SELECT group_concat(key) FROM cache_metadata WHERE key GLOB '*:a'"),
              "dek_floor:a");
    EXPECT_EQ(ask(now, "PRAGMA user_version"), 3);
    return now.report().left_out;
  }
  std::vector<std::string> files() const {
    std::vector<std::string> names;
    for (auto& entry : fs::directory_iterator(device_.folder.path()))
      names.push_back(entry.path().filename());
    return names;
  }

  /// Opens the database in a process that dies before its `calls`-th call above. Returns false if it
  /// survived.
  bool opens_and_dies(int calls) {
    pid_t child = ::fork();
    if (child == 0) {
      // fork copies the memory, so the parent's counter stays unset. The child ends with _exit,
      // which runs no destructors or exit handlers that could touch the folder the parent still
      // uses.
      calls_until_death = calls;
      auto opened = CacheConnection::open(device_.path, device_.keys);
      ::_exit(opened ? 0 : 1);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    if (WIFSIGNALED(status)) return true;
    EXPECT_EQ(WEXITSTATUS(status), 0) << "the open failed after " << calls << " calls";
    return false;
  }

  SomeDevice device_;
};

/// The tables must be found again, whichever page is damaged.
TEST_F(Rebuild, LosesOnlyTheRowsOnADamagedPage) {
  {
    auto now = device_.open();
    for (auto sql : rows_of_an_old_database) run(now, sql);
    // Moves the rows from the write-ahead log into the main file, the only one that is read and
    // damaged below.
    run(now, "PRAGMA wal_checkpoint(TRUNCATE)");
  }
  auto sound = test::must(read_file(device_.path));
  const size_t page_size = 4096;
  size_t lost = 0;
  // Tries every third page on a fresh copy of the sound file. For page 3, counted from 0, the
  // changed bytes start at 3 * 4096 + 2000 = 14288.
  for (size_t page = 0; page < sound.size() / page_size; page += 3) {
    auto damaged = sound;
    for (size_t i = 2000; i < 2064; ++i) damaged[page * page_size + i] ^= 0x55;
    // Also removes copies set aside in an earlier round, from which lost rows could otherwise come
    // back.
    delete_cache_files(device_.path);
    test::must(write_file(device_.path, damaged));
    auto now = device_.open();
    int64_t found = 0;
    for (auto table :
         {"cache_encrypted_host WHERE id = 'mine'", "sync_queue", "account_registry", "local_user_state"})
      found += ask(now, fmt::format("SELECT count(*) FROM {}", table));
    // The four tables keep their rows on separate pages, so one damaged page costs one row at
    // most, and the whole loop at most four.
    EXPECT_GE(found, 3) << "page " << page + 1;
    lost += 4 - static_cast<size_t>(found);
  }
  EXPECT_LE(lost, 4);
}

/// Rows must be found by their own pages if the pages that led to them are lost.
TEST_F(Rebuild, FindsRowsWhenInnerPagesOfTheirTableAreLost) {
  constexpr std::string_view sealed = "encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad";
  const std::map<std::string, int64_t> tables{
      {"cache_encrypted_host", 1000}, {"cache_encrypted_keys", 30}, {"cache_encrypted_identity", 20}};
  std::vector<size_t> roots;
  {
    auto now = device_.open();
    for (auto& [table, rows] : tables) {
      // Payloads grow with i % 9: at 8 they are the hex text of 4000 bytes, so 8000 characters,
      // longer than a page; at 9 they are empty again. The ids begin with the table's name, so
      // rows restored into a wrong table are noticed.
      run(now,
          fmt::format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {1}) "
                      "INSERT INTO {0} (id, cacheOwnerUserId, source, {2}, createdAt, updatedAt) "
                      "SELECT '{0}-' || i, 'a', 'device', '', '', hex(zeroblob(i % 9 * 500)), '', '', 1, 1 "
                      "FROM n",
                      table, rows, sealed));
      roots.push_back(ask<size_t>(
          now,
          fmt::format("SELECT rootpage FROM sqlite_master WHERE type = 'table' AND name = '{}'", table)));
    }
    run(now, "PRAGMA wal_checkpoint(TRUNCATE)");
  }
  auto database = test::must(read_file(device_.path));
  // SQLite numbers pages from 1, so root page 5 starts at byte 4 * 4096 = 16384.
  for (size_t root : roots)
    std::fill_n(database.begin() + static_cast<ptrdiff_t>((root - 1) * 4096), 4096, 0);
  test::must(write_file(device_.path, database));
  auto now = device_.open();
  // NOT INDEXED makes SQLite count in the table itself; an index could give the right number
  // although rows are missing.
  for (auto& [table, rows] : tables)
    EXPECT_EQ(ask(now, fmt::format("SELECT count(*) FROM {0} NOT INDEXED WHERE id GLOB '{0}-*'", table)),
              rows);
}

/// The damaged file is kept for other recovery tools. This is reported once and blocks nothing.
TEST_F(Rebuild, KeepsADamagedOriginalAndReportsItOnce) {
  make_old_database();
  auto original = test::must(read_file(device_.path));
  for (size_t i = 0; i < 4096; ++i) original[i] ^= 0x55;
  test::must(write_file(device_.path, original));
  EXPECT_TRUE(device_.open().report().damaged);
  auto copies = list_set_aside_copies(device_.path);
  ASSERT_EQ(copies.size(), 1u);
  EXPECT_EQ(test::must(read_file(copies.front())), original);

  {
    auto now = device_.open();
    EXPECT_THAT(now.report().left_out, IsEmpty());
    // Deleted so that its return below proves that the copy was read again.
    run(now, "DELETE FROM local_user_state");
  }

  // An earlier version couldn't read everything, so that copy is read once more.
  test::must(store_pending_note(copies.front(), {.groups = {"damaged pages"}}));
  {
    auto now = device_.open();
    EXPECT_THAT(now.report().left_out, ElementsAre(read_out));
    EXPECT_EQ(ask(now, "SELECT count(*) FROM local_user_state"), 1);
  }
  EXPECT_THAT(device_.open().report().left_out, IsEmpty());
  EXPECT_FALSE(set_aside_copies_hold_rows(device_.path));
  EXPECT_EQ(list_set_aside_copies(device_.path), copies);
}

/// An error such as a full disk must not be treated like a wrong key.
TEST_F(Rebuild, LeavesADamagedDatabaseInPlaceWhenRebuildingFails) {
  make_old_database();
  fs::resize_file(device_.path, fs::file_size(device_.path) - 4096);
  // A directory that isn't empty can't be replaced by a file, so the new database can't be created
  // under this name.
  fs::create_directories(beside(device_.path, ".rebuild") / "in the way");
  EXPECT_FALSE(CacheConnection::open(device_.path, device_.keys));
  EXPECT_THAT(list_set_aside_copies(device_.path), IsEmpty());
  fs::remove_all(beside(device_.path, ".rebuild"));
  EXPECT_TRUE(device_.open().report().damaged);
}

TEST_F(Rebuild, CarriesRowsThatNoServerHas) {
  make_old_database();
  auto rebuilt = device_.open();
  EXPECT_TRUE(rebuilt.report().rebuilt);
  EXPECT_THAT(rebuilt.report().left_out, IsEmpty());
  rebuilt.close();
  expect_nothing_lost();
  EXPECT_THAT(files(), ElementsAre("cache.db"));
}

TEST_F(Rebuild, LosesNothingWhenKilledAtAnyPoint) {
  // Lies in the folder that files() lists, so it is skipped when the folder is cleared and is one
  // of the two files expected below.
  fs::path original = device_.folder / "original";
  for (bool stubborn : {false, true}) {
    fs::remove(device_.path);
    make_old_database();
    if (stubborn) add_a_group_that_cannot_be_carried();
    fs::rename(device_.path, original);
    int calls = 0;
    // Each round starts from the same old file and lets one more call happen. If an open makes 12
    // calls, rounds 0 to 11 die and round 12 survives, which ends the loop.
    for (;; ++calls) {
      SCOPED_TRACE(testing::Message() << "killed before call " << calls << ", stubborn: " << stubborn);
      for (auto& name : files())
        if (name != "original") fs::remove(device_.folder / name);
      fs::copy_file(original, device_.path);
      bool died = opens_and_dies(calls);
      auto left_out = expect_nothing_lost();
      if (stubborn) {
        EXPECT_THAT(left_out, ElementsAre("local_user_state"));
        EXPECT_EQ(list_set_aside_copies(device_.path).size(), 1u);
      } else {
        EXPECT_EQ(files().size(), 2u);
      }
      if (!died || HasFailure()) break;
    }
    // If the program didn't use the calls defined above, the first child would survive and the
    // loop would prove nothing.
    EXPECT_GT(calls, 10) << "the calls aren't counted";
  }
}

TEST_F(Rebuild, LeavesTheOldDatabaseInPlaceWhenTheNewOneFails) {
  make_old_database();
  fs::create_directory(beside(device_.path, ".rebuild"));
  fs::create_directory(beside(device_.path, ".rebuild") / "in the way");
  EXPECT_FALSE(CacheConnection::open(device_.path, device_.keys));
  fs::remove_all(beside(device_.path, ".rebuild"));
  expect_nothing_lost();
}

/// Rows in a copy that was set aside, which the live database lacks.
class LeftBehind : public testing::Test {
 protected:
  // Fills a database, closes it and moves it away, which leaves no live database at the path. The
  // note names the groups that a later open should still take from the copy.
  fs::path set_aside(const std::vector<std::string_view>& statements, const PendingNote& note) {
    {
      auto old = device_.open();
      for (auto sql : statements) run(old, sql);
    }
    auto copy = test::must(set_aside_cache_files(device_.path)).value();
    test::must(store_pending_note(copy, note));
    return copy;
  }
  /// Creates a new live database, so that the copy isn't moved back.
  void make_live(const std::vector<std::string_view>& statements) {
    // Has the default number and thus the same keys, so device_ can open its file. Closing its
    // connection first lets SQLite move the log into that file.
    SomeDevice same;
    {
      auto live = same.open();
      for (auto sql : statements) run(live, sql);
    }
    fs::copy_file(same.path, device_.path);
  }
  SomeDevice device_;
};

TEST_F(LeftBehind, RowsAreRestoredExceptThoseOfRemovedAccounts) {
  // 'x:gone:1' belongs to the removed account, but 'x:gone2' must not be mistaken for it: the name
  // has to match a whole part between colons.
  auto copy =
      set_aside({"INSERT INTO local_user_state (userId, updatedAt) VALUES ('a', 1), ('gone', 1)",
                 "INSERT INTO cache_metadata (key) VALUES ('x:a'), ('x:gone:1'), ('x:gone2')",
                 "INSERT INTO account_registry VALUES ('b', 'https://x', 'cloud', NULL, NULL, NULL, 1, '')"},
                {.groups = {"local_user_state", "metadata", "of the future"}});
  make_live({});
  test::must(note_account_removal(device_.path, "gone"));
  {
    auto live = device_.open();
    EXPECT_THAT(live.report().left_out, ElementsAre("of the future"));
    EXPECT_EQ(ask<std::string>(live, "SELECT group_concat(userId) FROM local_user_state"), "a");
    EXPECT_EQ(ask<std::string>(live, "SELECT group_concat(key) FROM cache_metadata WHERE key GLOB 'x:*'"),
              "x:a,x:gone2");
    EXPECT_EQ(ask(live, "SELECT count(*) FROM account_registry"), 0) << "this group wasn't listed";
  }
  // Finished groups are gone from the note. The removed account stays, since the rest of the copy
  // may still hold rows of it.
  auto note = test::must(load_pending_note(copy)).value();
  EXPECT_THAT(note.groups, ElementsAre("of the future"));
  EXPECT_THAT(static_cast<std::vector<std::string>&>(note.removedAccounts), ElementsAre("gone"));

  test::must(store_pending_note(copy, {}));
  device_.open();
  EXPECT_FALSE(there(copy)) << "nothing more is in it";
}

TEST_F(LeftBehind, RestoringNeverLowersValuesThatMayOnlyIncrease) {
  // For 'dek_floor:a' the copy's 7 beats the live 5, and for 'dek_floor:b' the live 8 stays.
  // 'theme' isn't such a value and keeps its live 1, although the copy has 9.
  set_aside({"INSERT INTO cache_metadata VALUES ('dek_floor:a', '7'), ('dek_floor:b', '7'), ('theme', '9')"},
            {.groups = {"metadata"}});
  make_live({"INSERT INTO cache_metadata VALUES ('dek_floor:a', '5'), ('dek_floor:b', '8'), ('theme', '1')"});
  auto live = device_.open();
  EXPECT_THAT(live.report().left_out, IsEmpty());
  EXPECT_EQ(ask<std::string>(live,
                             "SELECT group_concat(value) FROM (SELECT value FROM cache_metadata "
                             "WHERE key IN ('dek_floor:a', 'dek_floor:b', 'theme') ORDER BY key)"),
            "7,8,1");
}

TEST_F(LeftBehind, AQueuedChangeStaysInItsCopyWhenItsNumberIsTaken) {
  constexpr std::string_view change =
      "INSERT INTO sync_queue (id, cacheOwnerUserId, operation, entityType, entityId, createdAt) "
      "VALUES (1, 'a', 'update', 'host', 'old', 1), (2, 'a', 'update', 'host', 'same', 1)";
  // The live queue uses number 1 for another change, so the old one remains in the copy. Number 2
  // is the same in both and needs nothing. The note's "*" covers all groups and shrinks to the
  // unfinished one.
  auto copy = set_aside({change}, {.groups = {"*"}});
  make_live({change, "UPDATE sync_queue SET entityId = 'new' WHERE id = 1"});
  auto live = device_.open();
  EXPECT_THAT(live.report().left_out, ElementsAre("sync_queue"));
  EXPECT_EQ(ask<std::string>(live, "SELECT group_concat(entityId) FROM sync_queue"), "new,same");
  EXPECT_THAT(test::must(load_pending_note(copy))->groups, ElementsAre("sync_queue"));
}

TEST_F(LeftBehind, ACopyMovedBackLosesRowsOfRemovedAccounts) {
  // No live database is made here, so the open moves the whole copy back, whatever groups its note
  // names. The rows of 'gone' must then be deleted from it.
  set_aside({"INSERT INTO local_user_state (userId, updatedAt) VALUES ('a', 1), ('gone', 1)"},
            {.groups = {"metadata"}});
  test::must(note_account_removal(device_.path, "gone"));
  auto live = device_.open();
  EXPECT_EQ(ask<std::string>(live, "SELECT group_concat(userId) FROM local_user_state"), "a");
  EXPECT_FALSE(there(beside(device_.path, ".pending")));
  EXPECT_THAT(list_set_aside_copies(device_.path), IsEmpty());
}

TEST(Unreadable, DatabaseOfAnotherKeyIsKept) {
  SomeDevice device;
  {
    device.open();
  }
  Bytes content = test::must(read_file(device.path));
  EXPECT_NE(as_text(content).substr(0, 15), "SQLite format 3") << "the file is in clear";

  // Each of the six other keys meets a file it can't read, later ones a file made by the key
  // before. The first copy must still be the original, byte for byte.
  for (uint8_t other = 2; other < 8; ++other) {
    auto keys = SomeDevice(other).keys;
    EXPECT_TRUE(test::must(CacheConnection::open(device.path, keys)).report().replaced);
  }
  auto copies = list_set_aside_copies(device.path);
  ASSERT_EQ(copies.size(), 6u);
  EXPECT_EQ(test::must(read_file(copies.front())), content);
}

// As a program that synchronizes folders does, and a user who copies a folder over this one.
TEST(Replaced, DatabaseOfAnotherProgramIsNotChanged) {
  constexpr auto add = "INSERT INTO local_user_state (userId, updatedAt) VALUES ('new', 1)";
  // Has the same number and so the same keys, so a failed decryption can't be what reveals the
  // exchange.
  SomeDevice other;
  {
    auto open = other.open();
    run(open, add);
  }
  Bytes theirs = test::must(read_file(other.path));

  for (bool in_place : {false, true}) {
    SomeDevice device;
    {
      auto open = device.open();
      run(open, "CREATE TABLE filler AS SELECT zeroblob(100000)");
      // Once the bytes are written into the open file itself, once another file is renamed over
      // its path. The ofstream is a temporary, so it is closed before the rename.
      fs::path target = in_place ? device.path : device.folder / "received";
      std::ofstream(target, std::ios::binary) << as_text(theirs);
      if (!in_place) fs::rename(target, device.path);
      auto refused = open.with_cache_db([&](Database& db) { return db.run("test", add); });
      ASSERT_FALSE(refused) << in_place;
      EXPECT_EQ(refused.error().kind, Kind::FileReplaced);
    }
    // Closing the connection must not write its log into the foreign file either.
    EXPECT_EQ(test::must(read_file(device.path)), theirs) << in_place;
    auto open = device.open();
    EXPECT_FALSE(open.report().lost_rows());
    EXPECT_EQ(ask(open, "SELECT count(*) FROM local_user_state"), 1);
  }
}

TEST(Replaced, RowsSavedSinceTheCopyAreRestored) {
  SomeDevice device;
  {
    auto open = device.open();
    run(open, "INSERT INTO local_user_state (userId, updatedAt) VALUES ('old', 1)");
    run(open, "PRAGMA wal_checkpoint(TRUNCATE)");
    // The copy holds only 'old'. 'new' is saved after it was made and must come back although the
    // copy takes the place of the live file.
    auto copy = beside(device.path, ".copy");
    fs::copy(device.path, copy);
    run(open, "INSERT INTO local_user_state (userId, updatedAt) VALUES ('new', 2)");
    fs::rename(copy, device.path);
  }
  auto open = device.open();
  EXPECT_EQ(ask(open, "SELECT count(*) FROM local_user_state"), 2);
  EXPECT_THAT(list_set_aside_copies(device.path), IsEmpty());
}

TEST(Replaced, OlderCopyOfTheSameDatabaseIsNotChanged) {
  constexpr auto add =
      "INSERT INTO local_user_state (userId, updatedAt) SELECT count(*), 1 FROM local_user_state";
  SomeDevice device;
  {
    auto open = device.open();
    run(open, add);
    auto wal = beside(device.path, "-wal");
    // The log is part of the state, as the first row may not have reached the main file yet.
    Bytes older[] = {test::must(read_file(device.path)), test::must(read_file(wal))};
    run(open, add);
    std::ofstream(device.path, std::ios::binary) << as_text(older[0]);
    std::ofstream(wal, std::ios::binary) << as_text(older[1]);
    EXPECT_FALSE(open.with_cache_db([&](Database& db) { return db.run("test", add); }));
  }
  auto open = device.open();
  EXPECT_EQ(ask(open, "SELECT count(*) FROM local_user_state"), 1);
}

// As a program that cleans up caches does.
TEST(Deleted, DatabaseIsWrittenAgain) {
  constexpr auto add =
      "INSERT INTO local_user_state (userId, updatedAt) SELECT count(*), 1 FROM local_user_state";
  SomeDevice device;
  // Each round adds one row before and one after the deletion and expects those of earlier rounds
  // too: with rows at 2 it finds 4. The first round leaves the log in place, the later ones delete
  // it.
  for (int rows = 0; rows < 6; rows += 2) {
    {
      auto open = device.open();
      run(open, add);
      fs::remove(device.path);
      if (rows) fs::remove(beside(device.path, "-wal"));
      run(open, add);
      fs::remove(device.path);  // and vostel ends
    }
    auto open = device.open();
    EXPECT_EQ(ask(open, "SELECT count(*) FROM local_user_state"), rows + 2);
  }
}

TEST(Deleted, DatabaseIsWrittenAgainOnceTheDiskHasSpace) {
  SomeDevice device;
  auto open = device.open();
  fs::remove(device.path);
  auto use = [](Database& db) { return db.run("test", "DELETE FROM local_user_state"); };
  {
    // The first attempt fails partway. The same connection must start over in the next call
    // instead of taking the part for a database.
    test::FullDisk disk(10'000);  // so that a part is still written
    EXPECT_FALSE(open.with_cache_db(use));
  }
  EXPECT_TRUE(open.with_cache_db(use));
  EXPECT_TRUE(there(device.path));
}

TEST(CacheFiles, KeepTheLiveDatabaseWhenACopyCannotBeDeleted) {
  SomeDevice device;
  {
    device.open();
  }
  auto copy = beside(device.path, ".set-aside-1");
  // A directory with content can't be deleted like a file. The live database must outlast the
  // failure, so the copies have to be deleted before it.
  fs::create_directories(copy / "not a file");
  EXPECT_FALSE(delete_cache_files(device.path));
  EXPECT_TRUE(there(device.path));
  fs::remove_all(copy);
  EXPECT_TRUE(delete_cache_files(device.path));
  EXPECT_TRUE(fs::is_empty(device.folder.path()));
}

}  // namespace
}  // namespace vostel::cache
