/*
 * Runs the commands that pages call for the cache and the account, on a database file in a
 * temporary folder and a credential store in memory. Each session() builds a complete program,
 * runs a script against it and takes it down again. The folder and the store belong to the fixture
 * and outlive the program, so consecutive sessions act like restarts. Between sessions, and
 * sometimes within one, the tests remove or damage the key or the file. They then check what the
 * page is told and whether rows, keys and set-aside copies survive.
 */
#include "account/commands.h"

#include <gmock/gmock.h>

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <future>
#include <thread>

#include "account/device_keys.h"
#include "account/key_manager.h"
#include "account/pending_export_keys.h"
#include "account/store/device_state.h"
#include "cache/cache.h"
#include "cache/commands.h"
#include "cache/files.h"
#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::account {
namespace {

using namespace cache;
using test::must;

/// The back end from its start to its end, on one folder and one credential store.
class CacheCommands : public testing::Test {
 protected:
  /// Starts the program, lets `script` call its commands, and ends it.
  template <class Script>
  void session(Script script) {
    struct Program {
      explicit Program(CacheCommands& test, const rt::Executor& executor)
          : keychain(test.secrets_, "vault"),
            keys(keychain, test.folder_.path()),
            cache(test.folder_.path(), device_of(keys, keychain)),
            accounts(executor) {
        cache::add_commands(commands);
        account::add_commands(commands);
        commands.share(cache);
        commands.share(keychain);
        commands.share(keys);
        commands.share(accounts);
      }
      /// Returns the response as the page reads it, or the error after a "!".
      Task<std::string> call(std::string name, json::value arguments = json::object()) {
        // Folding the error into the string lets a test compare successes and failures in the same
        // way. Where the kind of an error matters, a test uses `commands` directly.
        auto answer = co_await commands.call({"main"}, std::move(name), std::move(arguments));
        co_return answer ? *answer : "!" + answer.error().text;
      }
      // The order of these members matters, because they are built in it: `keys` needs `keychain`,
      // and `cache` needs both.
      Keychain keychain;
      CachedDeviceKeys keys;
      Cache cache;
      KeyManagerState accounts;
      bridge::Commands commands;
    };
    // Never destroyed: a thread of the pool may still use the context shortly after the last response.
    static auto& context = *new rt::asio::io_context(1);
    // An exception that leaves the script ends up here and is thrown again after run(), so that
    // the test fails instead of passing silently.
    std::exception_ptr failure;
    // The test and the script are parameters, not captures: the coroutine runs only in run(), when
    // the lambda object is already gone. Both referenced objects live until session() returns.
    rt::asio::co_spawn(
        context,
        [](CacheCommands& test, Script& script) -> Task<> {
          Program program(test, co_await rt::asio::this_coro::executor);
          co_await script(program);
          co_await program.accounts.end();
        }(*this, script),
        [&](std::exception_ptr error) { failure = error; });
    // A context that has run out of work stays stopped. As all sessions share this one, run()
    // would return at once from the second session on, without calling the script.
    context.restart();
    context.run();
    if (failure) std::rethrow_exception(failure);
  }

  fs::path database() const { return folder_ / "cache.db"; }

  test::TempFolder folder_;
  platform::MemorySecretStore secrets_;
};

// The status is JSON text inside a JSON string, hence the escaped quotes within the outer ones.
constexpr std::string_view ready = R"("\"ready\"")", degraded = R"("\"degraded\"")",
                           recovered = R"("\"recovered_from_reset\"")",
                           keyring_away =
                               "!Your desktop's keyring is locked, not running or has denied access.",
                           key_lost = "!Your desktop's keyring does not have the key to your vaults.";

TEST_F(CacheCommands, KeepsRowsBetweenStarts) {
  std::string device;
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_is_initialized"), "false");
    // This command doesn't open the database by itself; it is refused until the page has called
    // cache_init_device. The cache_init before that is not what this line tests.
    EXPECT_EQ(co_await page.call("cache_execute_sql",
                                 {{"sql", "SELECT 1"}, {"params", json::array()}, {"method", "all"}}),
              "!Cache is in an invalid state.");
    EXPECT_EQ(co_await page.call("cache_init", {{"userId", "u"}}), ready);
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
    EXPECT_EQ(co_await page.call("cache_is_initialized"), "true");
    json::value insert{
        {"sql", "INSERT INTO cache_metadata VALUES (?1, ?2)"}, {"params", {"k", "v"}}, {"method", "run"}};
    EXPECT_THAT(co_await page.call("cache_execute_sql", insert),
                testing::StartsWith(R"({"rows":[],"columns":[],"rowsAffected":1,)"));
    // The second insert fails because the key "k" exists already. The page gets a general text,
    // without the reason.
    EXPECT_EQ(co_await page.call("cache_execute_sql", insert), "!Cache operation failed.");
    device = co_await page.call("cache_get_device_id");
    // The response is JSON text, so the length includes the quotes.
    EXPECT_EQ(device.size(), 34u);
    // The write-ahead log contains rows too, so it needs the same protection as the database. This
    // is checked while the program runs, because SQLite normally deletes the log when the last
    // connection closes.
    for (auto& file : {database(), beside(database(), "-wal")})
      EXPECT_EQ(fs::status(file).permissions(), fs::perms::owner_read | fs::perms::owner_write) << file;

    json::value snapshot{{"userId", "v"}, {"syncTimestamp", 1}};
    for (auto list : {"vaultKeys", "identities", "hosts", "folders", "fingerprints", "teamKeys"})
      snapshot.as_object()[list] = json::array();
    // The account "u" is signed in while the snapshot belongs to "v". Below, the same snapshot
    // passes once only its user is changed, which shows that nothing else in it was the cause.
    page.accounts.begin_session({"u", crypto::Key32::random(), 1, std::nullopt});
    EXPECT_THAT(co_await page.call("cache_apply_full_sync_snapshot", {{"snapshot", snapshot}}),
                testing::StartsWith("!Account mismatch"));
    snapshot.as_object()["userId"] = "u";
    EXPECT_THAT(co_await page.call("cache_apply_full_sync_snapshot", {{"snapshot", snapshot}}),
                testing::StartsWith(R"({"scope":"global","scopeId":null,)"));
  });
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
    EXPECT_EQ(co_await page.call("cache_get_device_id"), device);
    EXPECT_EQ(
        co_await page.call(
            "cache_execute_sql_batch",
            {{"statements", {{"SELECT value FROM cache_metadata WHERE key = 'k'", json::array(), "get"}}}}),
        R"([{"rows":[{"value":"v"}],"columns":["value"],"rowsAffected":0,"lastInsertRowid":null}])");
  });
}

TEST_F(CacheCommands, CreatesNoKeysWhileTheCredentialStoreIsUnavailable) {
  using StoreError = platform::SecretStoreError;
  session([&](auto& page) -> Task<> {
    secrets_.failure = StoreError{StoreError::Kind::unavailable, "locked"};
    EXPECT_EQ(co_await page.call("cache_init_device"), keyring_away);
    // A database without a stored key would look like one whose key was lost at the next start, so
    // no file may appear before the key can be kept.
    EXPECT_FALSE(there(database()));
    secrets_.failure.reset();
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
  });
  // Now a database exists. A store that is merely locked must not be mistaken for one that lost
  // the key: nothing is set aside, and the same program opens the database as soon as the store
  // answers.
  secrets_.failure = StoreError{StoreError::Kind::unavailable, "locked"};
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_get_device_id"), keyring_away);
    EXPECT_TRUE(list_set_aside_copies(database()).empty());
    secrets_.failure.reset();
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
  });
  // An unreadable record must not be treated as empty, and the user learns where it is.
  must(secrets_.write("vault", SecureString("{\"format\":3}")));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"),
              "!The key to your vaults is not available: missing field `version`");
    // The record is reported and left exactly as it was. Overwriting it would destroy a key that
    // might still be recovered.
    EXPECT_EQ(must(secrets_.read("vault"))->view(), "{\"format\":3}");
  });
}

TEST_F(CacheCommands, ReadsADamagedKeyAgainOnceItIsRepaired) {
  session([](auto& page) -> Task<> { EXPECT_EQ(co_await page.call("cache_init_device"), ready); });
  auto key = must(secrets_.read("vault"))->clone();
  // Four Base64 characters stand for three bytes, which is the "got 3" in the message below.
  must(secrets_.write("vault", SecureString(R"({"device_seed":"AAAA","version":3})")));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"),
              "!The key to your vaults is not available: Invalid device seed length: expected 32, got 3");
    must(page.keychain.raise_revision_floor(1));  // writes the record
    must(secrets_.write("vault", key));
    // The failure isn't remembered: the command reads the store again and finds the repaired key,
    // without a restart.
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
  });
}

/// For one start, the credential store is empty.
TEST_F(CacheCommands, RestoresRowsWhenTheirKeyIsAvailableAgain) {
  auto add = [](std::string user) {
    // The user is captured by value because the returned function runs after add() has returned.
    return [user](Database& db) {
      return db.run("test", "INSERT INTO local_user_state (userId, updatedAt) VALUES (?1, 1)", user);
    };
  };
  session([&](auto& page) -> Task<> { must(co_await page.cache.use(add("u"))); });
  auto key = must(secrets_.read("vault"))->clone();
  must(secrets_.remove("vault"));
  session([&](auto& page) -> Task<> {
    // There is a database but no key, so only this explicit request lets the program create a new
    // one. The old database is then set aside, which the next command reports as a recovery.
    EXPECT_EQ(co_await page.call("cache.start_over"), "null");
    EXPECT_EQ(co_await page.call("cache_init_device"), recovered);
    EXPECT_EQ(co_await page.call("cache_wipe_local_data"), "false") << "the copy may hold somebody's vault";
  });
  must(secrets_.write("vault", key));
  session([&](auto& page) -> Task<> {
    // The former key fits the copy and not the database made in the meantime. The copy therefore
    // takes its place again, and "u" is back.
    EXPECT_EQ(co_await page.call("cache_init_device"), recovered);
    auto users = co_await page.cache.use(
        [](Database& db) { return db.rows<std::string>("test", "SELECT userId FROM local_user_state"); });
    EXPECT_THAT(must(users), testing::ElementsAre("u"));
  });
}

TEST_F(CacheCommands, CreatesNewKeysForAnExistingDatabaseOnlyOnRequest) {
  session([](auto& page) -> Task<> { EXPECT_EQ(co_await page.call("cache_init_device"), ready); });
  auto key = must(secrets_.read("vault"))->clone();
  must(secrets_.remove("vault"));
  session([&](auto& page) -> Task<> {
    // Asking repeatedly must not change the answer. If the first attempt left a new key behind,
    // the later ones would no longer report the loss.
    for (auto command : {"cache_get_device_id", "cache_init_device", "cache_init_device"})
      EXPECT_EQ(co_await page.call(command), key_lost) << command;
    EXPECT_EQ(must(secrets_.read("vault")), std::nullopt);
    EXPECT_TRUE(there(database()));

    must(secrets_.write("vault", key));
    // The request reads the store once more before it creates anything, so a key that has returned
    // is kept and the database opens normally.
    EXPECT_EQ(co_await page.call("cache.start_over"), "null") << "the key is there after all";
    EXPECT_EQ(must(secrets_.read("vault")), key);
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
  });
  must(secrets_.remove("vault"));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), key_lost);
    auto lost = co_await page.commands.call({"main"}, "cache_init_device", json::object());
    // The kind lets a page recognize this case without comparing the text.
    EXPECT_EQ(lost.error().kind, ErrorKind::vaultKeyLost);
    EXPECT_EQ(co_await page.call("cache.start_over"), "null");
    EXPECT_EQ(co_await page.call("cache_init_device"), recovered);
    EXPECT_EQ(list_set_aside_copies(database()).size(), 1u);
  });
  // This removes the database but not the copy that the last start set aside, so the only
  // remaining data is in the copy.
  remove_database_files(database());
  must(secrets_.remove("vault"));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), key_lost) << "the copy needs the key, too";
  });
}

TEST_F(CacheCommands, StartsOverWhenTheStoredKeyIsDamaged) {
  session([](auto& page) -> Task<> { EXPECT_EQ(co_await page.call("cache_init_device"), ready); });
  // Unlike the record without a version in the test above, these values count as a lost key, so
  // the user can start over.
  for (auto damaged : {"", "\x01 garbage"}) {
    must(secrets_.write("vault", SecureString(damaged)));
    session([&](auto& page) -> Task<> {
      EXPECT_EQ(co_await page.call("cache_init_device"), key_lost);
      // Failing to open changes nothing in the store. Only starting over moves the value to
      // "vault.damaged", where the second round replaces what the first one left.
      EXPECT_EQ(must(secrets_.read("vault"))->view(), damaged);
      EXPECT_EQ(co_await page.call("cache.start_over"), "null");
      EXPECT_EQ(must(secrets_.read("vault.damaged"))->view(), damaged);
      EXPECT_EQ(co_await page.call("cache_init_device"), recovered);
    });
  }
}

/// As after a crash of the computer.
TEST_F(CacheCommands, RestoresACopyWhenTheDatabaseIsAnEmptyFile) {
  auto users = [](Database& db) {
    return db.rows<std::string>("test", "SELECT userId FROM local_user_state");
  };
  session([&](auto& page) -> Task<> {
    must(co_await page.cache.use([](Database& db) {
      return db.run("test", "INSERT INTO local_user_state (userId, updatedAt) VALUES ('u', 1)");
    }));
  });
  // The rows are now only in the copy, and an empty file stands in the database's place. It must
  // not be taken for a new, valid database, or the copy would be ignored.
  must(move_cache_aside(database(), set_aside_path(database())));
  must(write_file(database(), {}));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), recovered);
    EXPECT_THAT(must(co_await page.cache.use(users)), testing::ElementsAre("u"));
  });
  remove_database_files(database());
  must(write_file(database(), {}));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), ready) << "no account was ever open: nothing is lost";
    // This leaves a trace in the credential store that there was something to lose. The next start
    // finds the same empty file as this one, but has to report a recovery instead of "ready".
    must(page.keychain.raise_revision_floor(1));
  });
  remove_database_files(database());
  must(write_file(database(), {}));
  session([&](auto& page) -> Task<> { EXPECT_EQ(co_await page.call("cache_init_device"), recovered); });
}

TEST(Keychain, ReportsWhenACallHasBeenWaitingForTheStore) {
  struct HungStore final : platform::SecretStore {
    Result<std::optional<SecureString>> read(const std::string&) override {
      // Blocks the caller until the test releases it, like a keyring that waits for its user. A
      // future can be taken from a promise only once, so this store supports a single read.
      released.get_future().wait();
      return std::nullopt;
    }
    Result<void> write(const std::string&, const SecureString&) override { return {}; }
    Result<void> remove(const std::string&) override { return {}; }
    std::promise<void> released;
  } store;
  Keychain keychain(store, "vault");
  EXPECT_FALSE(keychain.is_awaited());
  // The call needs a thread of its own because it blocks in read(). The loop below waits until the
  // keychain itself reports the waiting call.
  std::jthread caller([&] { (void)keychain.load_device_seed(); });
  while (!keychain.is_awaited()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
  store.released.set_value();
  // Only after the join has the call surely returned, so that the last check can't come too early.
  caller.join();
  EXPECT_FALSE(keychain.is_awaited());
}

/// The keyring is reset while the program runs.
TEST_F(CacheCommands, RestoresTheKeyWhenTheCredentialStoreLosesIt) {
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
    // The running program still has its key in memory. The next command puts it back into the
    // store; otherwise, the second start would report a lost key.
    must(secrets_.remove("vault"));
    EXPECT_EQ(co_await page.call("cache_clear_active_user"), "null");
  });
  session([](auto& page) -> Task<> { EXPECT_EQ(co_await page.call("cache_init_device"), ready); });
}

TEST_F(CacheCommands, ReportsAnUnreadableDatabaseOnlyOnce) {
  session([](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
    EXPECT_EQ(co_await page.call("cache_clear_active_user"), "null");
  });
  remove_database_files(database());
  must(write_file(database(), Bytes(16384, 1)));
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), recovered);
    // A damaged file is a loss, not a manipulation, and the page must be able to tell these apart.
    EXPECT_THAT(co_await page.call("cache_get_local_startup_state"),
                testing::HasSubstr(R"("tampered":false)"));
  });
  session([&](auto& page) -> Task<> {
    // The unreadable file is kept as a copy. Its presence alone must not cause another report, so
    // this start is an ordinary one.
    EXPECT_EQ(list_set_aside_copies(database()).size(), 1u);
    EXPECT_EQ(co_await page.call("cache_init_device"), ready);
  });
}

TEST_F(CacheCommands, OpensTheDatabaseLaterWhenItFailsAtFirst) {
  // This creates no database file; otherwise, create_directories() below would throw, because a
  // file would be in its path.
  session([](auto& page) -> Task<> { co_await page.call("cache_get_device_id"); });
  // A folder with the database's name can't be opened as a file, so the cache starts without its
  // database.
  fs::create_directories(database() / "in the way");
  session([&](auto& page) -> Task<> {
    EXPECT_EQ(co_await page.call("cache_init_device"), degraded);
    fs::remove_all(database());
    // No second cache_init_device is needed: use() tries to open the database again now that the
    // way is free.
    auto used = co_await page.cache.use([](Database& db) { return db.first<int>("test", "SELECT 7"); });
    EXPECT_EQ(must(used), 7);
  });
}

TEST_F(CacheCommands, WipesOnlyTheNamedAccountWhenOthersExist) {
  session([&](auto& page) -> Task<> {
    auto add = [](std::string user) {
      return [user](Database& db) {
        return db.run("test", "INSERT INTO local_user_state (userId, updatedAt) VALUES (?1, 1)", user);
      };
    };
    must(co_await page.cache.use(add("u")));
    must(co_await page.cache.use(add("v")));
    // The answer says whether all local data is gone. It is false while rows of another account
    // remain, and becomes true below when "v", the last one, is wiped along with the file.
    EXPECT_EQ(co_await page.call("cache_wipe_local_data"), "false");
    EXPECT_EQ(co_await page.call("cache_wipe_local_data", {{"userId", "u"}}), "false");
    auto left = co_await page.cache.use(
        [](Database& db) { return db.rows<std::string>("test", "SELECT userId FROM local_user_state"); });
    EXPECT_THAT(must(left), testing::ElementsAre("v"));

    // The row with the active account is deleted with the file, which must not look like tampering.
    must(co_await page.cache.use([&](Database& db, const crypto::DeviceKeys& keys) {
      auto revision = write_device_state(db, keys, page.keychain, "v");
      // The credential store now expects at least this revision. The new database after the wipe
      // doesn't have it, so wiping has to take care of this expectation, too.
      raise_revision_floor(page.keychain, must(revision));
      return revision;
    }));
    EXPECT_EQ(co_await page.call("cache_wipe_local_data", {{"userId", "v"}}), "true");
    EXPECT_FALSE(there(database()));
    EXPECT_EQ(co_await page.call("cache_is_initialized"), "false");
    // The file is gone, so use() creates a new database here, whose state must look like that of a
    // first start.
    auto state = co_await page.cache.use([&](Database& db, const crypto::DeviceKeys& keys) {
      return load_device_state(db, keys, page.keychain);
    });
    EXPECT_FALSE(must(state).tampered);
    EXPECT_EQ(must(state).activeUserId, std::nullopt);
  });
}

TEST_F(CacheCommands, RollsBackATransactionThatAGroupLeftOpen) {
  session([](auto& page) -> Task<> {
    auto count = [](Database& db) { return db.first<int>("test", "SELECT count(*) FROM cache_metadata"); };
    auto before = must(co_await page.cache.use(count));
    bool thrown = false;
    try {
      (void)co_await page.cache.use([](Database& db) -> CacheResult<void> {
        // The transaction is begun but never ended, because the exception comes first. If it
        // stayed open, later groups would run inside it and see the inserted row.
        must(db.batch("BEGIN; INSERT INTO cache_metadata VALUES ('x', '')"));
        throw std::runtime_error("out of memory, say");
      });
    } catch (const std::runtime_error&) {
      thrown = true;
    }
    // The exception also has to reach the coroutine that awaits the group instead of getting lost
    // on the way.
    EXPECT_TRUE(thrown);
    EXPECT_EQ(must(co_await page.cache.use(count)), before);

    // The new connection has its guards, too.
    auto forbidden =
        co_await page.call("cache_execute_sql", {{"sql", "INSERT INTO cache_metadata VALUES ('kt_x', '')"},
                                                 {"params", json::array()},
                                                 {"method", "run"}});
    EXPECT_EQ(forbidden, "!Cache operation failed.");
  });
}

TEST_F(CacheCommands, RunsGroupsOneAfterAnother) {
  session([](auto& page) -> Task<> {
    must(co_await page.cache.init());
    using namespace rt::asio::experimental::awaitable_operators;
    auto raise = [](Database& db) -> CacheResult<void> {
      // Reading and writing are separate statements, so two groups that overlapped could both read
      // 5 and both write 6, losing one step. A missing row counts as 0, and the first group writes
      // 1.
      auto value = TRY(db.first<std::string>("test", "SELECT value FROM cache_metadata WHERE key = 'n'"));
      int next = std::stoi(value.value_or("0")) + 1;
      TRY(db.run("test", "INSERT OR REPLACE INTO cache_metadata VALUES ('n', ?1)", std::to_string(next)));
      return {};
    };
    // The && operator starts four groups together and waits for all of them. 50 rounds of 4 make
    // 200, and any overlap would give a smaller sum.
    for (int i = 0; i < 50; ++i)
      co_await (page.cache.run(raise) && page.cache.run(raise) && page.cache.run(raise) &&
                page.cache.run(raise));
    auto sum = co_await page.cache.run([](Database& db) {
      return db.first<std::string>("test", "SELECT value FROM cache_metadata WHERE key = 'n'");
    });
    EXPECT_EQ(must(sum), "200");
  });
}

}  // namespace
}  // namespace vostel::account
