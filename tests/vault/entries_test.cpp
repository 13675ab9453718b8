/*
 * Tests writing entries through the vault.write_entries command, from the caller's list of changes
 * to the encrypted rows and the state in memory. A change names an entry and carries the members
 * to merge into its payload, its place among folders, or its deletion. The tests look at both
 * ends: they query the cache database and decrypt its rows, and they ask the loaded hosts and
 * identities. Between them they cover concurrent writes, failing ones, locking during a write,
 * rows with an older binding, a damaged index and deleted folders.
 */
#include <fstream>

#include "account/device_keys.h"
#include "bridge/events.h"
#include "support/temp_folder.h"
#include "vault/vault.h"

/// The entries of account u1, as pages change them.
namespace vostel::vault {
namespace {

struct Entries : vault::Vault {
  Entries() {
    commands.share(cache);
    commands.share(events);
    write({change("host", "web",
                  {{"name", "web"},
                   {"host", "web.example"},
                   {"port", 22},
                   {"username", "root"},
                   {"authType", "password"},
                   {"password", "hunter2"},
                   {"createdAt", 1}},
                  "u1")});
    // Drops the event of the write above, so a test finds just the events it caused itself.
    changed_by.clear();
  }

  // Members travel as serialized JSON inside the change. The workspace is given when an entry is
  // created and stays null for a change to an existing one; with null, an id that isn't found is
  // an error.
  static json::object change(std::string_view kind, std::string_view id, const json::value& members,
                             json::value new_in = nullptr) {
    return {{"kind", kind},
            {"id", id},
            {"members", json::serialize(members)},
            {"personalWorkspaceId", std::move(new_in)}};
  }
  static json::object arguments(json::array changes) {
    return {{"userId", "u1"}, {"changes", std::move(changes)}};
  }
  void write(json::array changes) { call("vault.write_entries", arguments(std::move(changes))); }
  std::string error_of_writing(json::array changes) {
    return error_of("vault.write_entries", arguments(std::move(changes)));
  }

  /// Returns the first column of the first row, or an empty text.
  std::string ask(std::string sql) {
    auto group = [sql = std::move(sql)](cache::Database& db) {
      return db.first<std::optional<std::string>>("test", sql);
    };
    // The outer optional is empty if there is no row, the inner one if the column is NULL. Both
    // end up as an empty text.
    return must(run(cache.use(std::move(group)))).value_or(std::nullopt).value_or("");
  }
  EncryptedEntry stored(std::string id, std::string_view table = "host") {
    auto sql = fmt::format(
        "SELECT encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad, id, teamId, "
        "personalWorkspaceId FROM cache_encrypted_{} WHERE id = ?1",
        table);
    auto group = [=](cache::Database& db) { return db.first<EncryptedEntry>("test", sql, id); };
    return must(run(cache.use(group))).value();
  }
  // Decrypts the row as it is in the database, not the copy in memory. It opens the row as a host,
  // so it can't be used for other kinds.
  json::value payload(std::string id) { return json::parse(open(stored(std::move(id)), EntryKind::host)); }

  // The order of these members matters: the keychain refers to the secrets, the device keys to the
  // keychain and the folder, and the cache to both. They are constructed from top to bottom and
  // destroyed in reverse.
  test::TempFolder folder;
  platform::MemorySecretStore secrets;
  account::Keychain keychain{secrets, "vault"};
  account::CachedDeviceKeys device_keys{keychain, folder.path()};
  cache::Cache cache{folder.path(), account::device_of(device_keys, keychain)};
  std::vector<std::string> changed_by;
  bridge::Events events{[this](auto event) { changed_by.push_back(std::get<std::string>(event.payload)); }};
};

TEST_F(Entries, KeepChangesThatAreMadeAtTheSameTime) {
  auto key = stored("web").encryptedCek;
  must(hosts().type_password("web", "", std::make_shared<const SecureString>("typed")));
  size_t answers = 0;
  auto begin = [&](json::object members) {
    // The coroutine takes what it needs as parameters, because captures would die with the
    // temporary lambda while the coroutine is still suspended. The arguments are passed by value
    // for the same reason; the references outlive the loop below, which waits for three answers.
    rt::spawn(context.get_executor(), [](auto& commands, auto arguments, size_t& answers) -> Task<> {
      EXPECT_TRUE(co_await commands.call({"detached-1"}, "vault.write_entries", arguments));
      ++answers;
    }(commands, arguments({change("host", "web", members)}), answers));
  };
  begin({{"name", "Shop"}});
  begin({{"serverFingerprint", "SHA256:x"}});
  begin({{"notes", "second floor"}});
  while (answers < 3) context.run_one();

  // Three writes to one entry name one member each. If one of them merged into a payload read
  // before another was saved, it would undo that other change.
  auto now = payload("web");
  EXPECT_EQ(now.at("name"), "Shop");
  EXPECT_EQ(now.at("serverFingerprint"), "SHA256:x");
  EXPECT_EQ(now.at("notes"), "second floor");
  EXPECT_EQ(now.at("password"), "hunter2");
  EXPECT_EQ(hosts().find("web")->name, "Shop");
  EXPECT_EQ(hosts().find("web")->notes, "second floor");
  EXPECT_TRUE(hosts().typed_password("web", "")) << "the user would be asked for it again";
  EXPECT_EQ(stored("web").encryptedCek, key) << "people whom it's shared with couldn't open it";
  EXPECT_EQ(changed_by, std::vector<std::string>(3, R"({"by":"detached-1"})"));
}

TEST_F(Entries, AreUsedAsTheyAreStored) {
  write({change("identity", "me", {{"label", "Me"}, {"username", "me"}, {"createdAt", 1}}, "u1")});
  json::array changes{change("host", "web", {{"name", "Shop"}}),
                      change("identity", "me", {{"username", "you"}}),
                      change("folder", "f1", {{"name", "New"}, {"createdAt", 1}}, "u1")};
  // A refused write must leave neither the database nor the memory changed, so both are looked at.
  auto expect_before = [&] {
    EXPECT_EQ(payload("web").at("name"), "web");
    EXPECT_EQ(hosts().find("web")->name, "web");
    EXPECT_EQ(std::get<IdentityPayload>(*state().entry("me")->payload).username, "me");
    EXPECT_EQ(ask("SELECT id FROM cache_encrypted_folder"), "");
  };
  auto limit_file_to = [&](int pages) {
    must(run(cache.use([pages](cache::Database& db) {
      return db.run("test", fmt::format("PRAGMA max_page_count = {}", pages));
    })));
  };
  // SQLite doesn't lower the limit below the current size of the file, so this merely forbids
  // growth. The megabyte of notes then can't be stored.
  limit_file_to(1);  // the file stays as large as it is
  auto large = change("host", "web", {{"notes", std::string(1'000'000, 'x')}});
  // The large change comes last, so the three before it are valid and would remain if the list
  // weren't applied as a whole.
  auto refused = answer("vault.write_entries", arguments({changes[0], changes[1], changes[2], large}));
  // Lifted before the assertion, which would leave the test on failure. The later writes need the
  // room as well.
  limit_file_to(1'000'000);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().kind, ErrorKind::diskFull);
  expect_before();
  auto with = [&](json::object other) {
    auto all = changes;
    all.push_back(std::move(other));
    return all;
  };
  EXPECT_EQ(error_of_writing(with(change("host", "deleted", {{"name", "Ghost"}}))),
            "This item no longer exists.");
  expect_before();
  EXPECT_NE(error_of_writing(with(change("host", "web", {{"port", "none"}}))), "") << "it couldn't be opened";
  expect_before();

  write(changes);
  EXPECT_EQ(hosts().find("web")->name, "Shop");
  EXPECT_EQ(std::get<IdentityPayload>(*state().entry("me")->payload).username, "you");
  auto passphrase = change("identity", "me", {{"password", "typed"}});
  // A member written this way is kept in memory for use, but the stored payload must not contain
  // it.
  passphrase["untilLocked"] = true;
  write({passphrase});
  EXPECT_TRUE(std::get<IdentityPayload>(*state().entry("me")->payload).password);
  EXPECT_FALSE(
      json::parse(open(stored("me", "identity"), EntryKind::identity)).as_object().contains("password"));
}

TEST_F(Entries, OfEarlierReleasesKeepWhatThisOneDoesNotKnow) {
  json::object old{{"name", "old"},        {"host", "old.example"},  {"port", 22},
                   {"username", "r"},      {"authType", "password"}, {"createdAt", 1},
                   {"color", {{"hue", 7}}}};
  EncryptedEntry entry{.id = "old", .personalWorkspaceId = "u1"};
  // The row is sealed with a binding of just its id and inserted by SQL, since the write command
  // isn't involved in making such a row.
  entry.payloadAad = "old";  // names neither owner nor workspace
  entry = must(EntryCipher(keys, teams()).seal(entry, as_bytes(json::serialize(old))));
  auto insert = [entry](cache::Database& db) {
    return db.run("test",
                  "INSERT INTO cache_encrypted_host (id, cacheOwnerUserId, userId, source, "
                  "personalWorkspaceId, folderId, favorite, "
                  "createdAt, updatedAt, encryptedCek, cekNonce, encryptedPayload, payloadNonce, payloadAad) "
                  "VALUES ('old', 'u1', 'u1', 'device', 'u1', 'f1', 1, 5, 5, ?1, ?2, ?3, ?4, ?5)",
                  entry.encryptedCek, entry.cekNonce, entry.encryptedPayload, entry.payloadNonce,
                  entry.payloadAad);
  };
  must(run(cache.use(insert)));
  write({change("host", "old", {{"name", "new"}})});

  // A change to the name must keep the color, the wrapped key and the short binding. A new key or
  // binding would show in the comparisons below.
  old["name"] = "new";
  EXPECT_EQ(payload("old"), old);
  auto now = stored("old");
  EXPECT_EQ(now.encryptedCek, entry.encryptedCek);
  EXPECT_EQ(now.payloadAad, "old");
  // Columns outside the payload survive too: folder "f1", favorite 1 and creation time 5 join to
  // "f115".
  EXPECT_EQ(ask("SELECT folderId || favorite || createdAt FROM cache_encrypted_host WHERE id = 'old'"),
            "f115");
}

TEST_F(Entries, AreWholeIfTheVaultIsLockedMeanwhile) {
  json::array changes;
  // A hundred changes to one entry make the write long enough to be interrupted. The name and the
  // notes always change together, which the last check relies on.
  for (int i = 0; i < 100; ++i)
    changes.push_back(change("host", "web", {{"name", "Shop"}, {"notes", std::to_string(i)}}));
  bool answered = false;
  rt::spawn(context.get_executor(), [](auto& commands, auto arguments, bool& answered) -> Task<> {
    (void)co_await commands.call({"main"}, "vault.write_entries", arguments);
    answered = true;
  }(commands, arguments(changes), answered));
  while (!context.poll_one()) continue;
  // Cloned while the session still exists. The same key is needed to begin a new session and read
  // the row after locking.
  auto sealed_for = keys.session()->data_key.clone();
  keys.end_session();
  while (!answered) context.run_one();
  EXPECT_TRUE(hosts().all().empty());
  // The answer itself doesn't matter, as the write may have finished or been given up. What counts
  // is that the row still decrypts and holds either the old name without notes or the new name
  // with them.
  keys.begin_session({"u1", std::move(sealed_for), 1, {}});
  EXPECT_THAT(payload("web").at("name").as_string(), testing::AnyOf("web", "Shop"));
  EXPECT_EQ(payload("web").as_object().contains("notes"), payload("web").at("name") == "Shop");
}

TEST_F(Entries, AreSavedOnceADamagedDatabaseIsRepaired) {
  // Overwrites the root pages of the host table's indexes with zeros and leaves the table's own
  // rows alone. The checkpoint first moves the log into the main file, so that later reads don't
  // find good pages in the log. Shrinking the memory afterwards drops cached pages, which would
  // hide the damage.
  auto damage = [file = folder / "cache.db"](cache::Database& db) -> cache::CacheResult<void> {
    auto pages = TRY(db.rows<int64_t>("test",
                                      "SELECT rootpage FROM sqlite_master WHERE type = 'index' AND "
                                      "tbl_name = 'cache_encrypted_host'"));
    (void)db.batch("PRAGMA wal_checkpoint(TRUNCATE)");
    std::fstream disk(file, std::ios::in | std::ios::out | std::ios::binary);
    // Pages are numbered from 1 and taken to be 4096 bytes long, so page 3 starts at byte 8192.
    for (auto page : pages) disk.seekp((page - 1) * 4096) << std::string(4096, '\0');
    disk.close();
    (void)db.batch("PRAGMA shrink_memory");
    return {};
  };
  must(run(cache.use(damage)));
  write({change("host", "web", {{"name", "renamed"}})});
  EXPECT_EQ(payload("web").at("name"), "renamed");
}

TEST_F(Entries, OfADeletedFolderMoveToTheOneAroundIt) {
  // The place is a plain column beside the encrypted payload: parentId for a folder, folderId for
  // a host. A change can consist of a place alone, as for the host below.
  auto in = [](json::object change, std::string_view column, json::value folder) {
    change["place"] = {{column, std::move(folder)}};
    return change;
  };
  json::object name{{"name", "f"}, {"createdAt", 1}};
  write({in(change("folder", "outer", name, "u1"), "parentId", nullptr),
         in(change("folder", "inner", name, "u1"), "parentId", "outer"),
         in(change("folder", "innermost", name, "u1"), "parentId", "inner"),
         in({{"kind", "host"}, {"id", "web"}}, "folderId", "inner")});
  // What was directly in the deleted folder moves up by one level: the host and "innermost" both
  // go from "inner" to "outer".
  write({json::object{{"kind", "folder"}, {"id", "inner"}, {"isDeleted", true}}});
  EXPECT_EQ(ask("SELECT folderId FROM cache_encrypted_host"), "outer");
  // The inner query fixes the order of the rows. Without ifnull, the text for "outer" would be
  // NULL, and group_concat would skip it.
  EXPECT_EQ(ask("SELECT group_concat(id || ' in ' || ifnull(parentId, 'none')) FROM "
                "(SELECT * FROM cache_encrypted_folder ORDER BY id)"),
            "innermost in outer,outer in none");
  write({json::object{{"kind", "host"}, {"id", "web"}, {"isDeleted", true}}});
  EXPECT_EQ(ask("SELECT id FROM cache_encrypted_host"), "");
  EXPECT_FALSE(hosts().find("web"));
}

}  // namespace
}  // namespace vostel::vault
