/*
 * Measures how much of a local vault survives when parts of its database file are zeroed or cut
 * off. The fixture creates a vault with 60 hosts once per test and keeps the file's bytes and the
 * matching key record. start_with() gives a damaged copy of these bytes to a new program with the
 * same key, unlocks the vault and counts the hosts that are left.
 */
#include <fmt/ranges.h>

#include <numeric>

#include "key_commands.h"

/// What the owner of a local vault loses when the database file is damaged.
namespace vostel::account {
namespace {

// Must match the page size of the database, because the offsets of the damage are calculated from
// it.
constexpr size_t page_size = 4096;
constexpr int64_t hosts = 60;

/// The program at one start.
struct Program : KeyManager {
  using KeyManager::answer, KeyManager::call, KeyManager::run;
  using KeyManager::cache, KeyManager::folder, KeyManager::secrets;
  // GoogleTest's fixtures are abstract without a body. With an empty one, a test can create
  // programs as ordinary objects, one for each start.
  void TestBody() override {}
  // The framework calls TearDown() only for tests that it runs itself.
  ~Program() override { TearDown(); }

  template <class T>
  std::vector<T> ask(std::string sql) {
    return must(run(cache.use([sql](cache::Database& db) { return db.rows<T>("test", sql); })));
  }
};

struct DamagedPages : testing::Test {
  DamagedPages() {
    Program program;
    vault = program.call("km_local_vault_create", {{"input", json::object()}}).at("userId").as_string();
    program.call("cache_set_active_user_verified", {{"userId", vault}});
    // Each payload is 500 bytes in hexadecimal, so 1,000 characters. A page of 4,096 bytes
    // therefore holds at most four hosts, which is the limit that the first test sets for one lost
    // page.
    program.ask<int64_t>(
        fmt::format("WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < {}) "
                    "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, source, encryptedCek, cekNonce, "
                    "encryptedPayload, payloadNonce, payloadAad, createdAt, updatedAt) "
                    "SELECT 'host-' || i, '{}', 'device', '', '', hex(zeroblob(500)), '', '', 1, 1 FROM n",
                    hosts, vault));
    important = program.ask<size_t>(
        "SELECT 1 UNION SELECT rootpage FROM sqlite_master WHERE name IN ('local_vault', "
        "'cache_encrypted_host')");
    // Moves everything from the write-ahead log into the main file, since only that file is read
    // below.
    program.ask<int64_t>("PRAGMA wal_checkpoint(TRUNCATE)");
    sound = must(read_file(program.folder / "cache.db"));
    secrets = must(program.secrets.read("vault"))->clone();
  }

  struct Outcome {
    bool opens;
    int64_t lost_hosts;
  };
  Outcome start_with(const Bytes& database) {
    Program program;
    must(program.secrets.write("vault", secrets));
    must(write_file(program.folder / "cache.db", database));
    auto unlocked =
        program.answer("km_local_vault_unlock", {{"input", {{"userId", vault}, {"password", ""}}}});
    // NOT INDEXED makes SQLite count the table's own rows. An index might still list hosts whose
    // rows are lost.
    auto left = program.ask<int64_t>("SELECT count(*) FROM cache_encrypted_host NOT INDEXED");
    return {unlocked.has_value(), hosts - left.front()};
  }

  std::string vault;
  std::vector<size_t> important;  ///< the first page, and the root pages of the two tables
  Bytes sound;
  SecureString secrets;
};

/// Damages the important pages. To damage every page: `VOSTEL_EVERY_PAGE=1 test_account
/// --gtest_filter=DamagedPages.*`
TEST_F(DamagedPages, NeverLockTheVaultAndLoseOnlyAFewHosts) {
  std::vector<size_t> pages = important;
  if (std::getenv("VOSTEL_EVERY_PAGE")) {
    pages.resize(sound.size() / page_size);
    std::iota(pages.begin(), pages.end(), 1);
  }
  struct Damage {
    std::string_view what;
    size_t begin, size;
  };
  for (auto [what, begin, size] : {Damage{"some bytes", 2000, 64}, Damage{"everything", 0, page_size}}) {
    std::vector<size_t> locking;
    std::map<size_t, int64_t> costly;
    for (size_t page : pages) {
      auto damaged = sound;
      // SQLite numbers pages from 1. For page 3 and "some bytes", the zeros begin at 2 * 4096 +
      // 2000 = 10192.
      std::fill_n(damaged.begin() + static_cast<ptrdiff_t>((page - 1) * page_size + begin), size, 0);
      auto [opens, lost] = start_with(damaged);
      if (!opens) locking.push_back(page);
      if (lost > 0) costly[page] = lost;
      EXPECT_LE(lost, 4) << "page " << page;
    }
    fmt::print("Of {} pages that lost {}, {} lock the vault: {}; hosts lost by page: {}\n", pages.size(),
               what, locking.size(), locking, costly);
    EXPECT_TRUE(locking.empty());
  }
}

TEST_F(DamagedPages, LoseOnlyTheirOwnHostsWhenTheFileIsTruncated) {
  // Cuts off 20,580 bytes: five whole pages and the end of a sixth, so the file no longer ends at
  // a page boundary.
  sound.resize(sound.size() - 5 * page_size - 100);
  auto [opens, lost] = start_with(sound);
  EXPECT_TRUE(opens);
  EXPECT_LE(lost, 20);
}

}  // namespace
}  // namespace vostel::account
