/*
 * Tests the backup commands through the backend, with the JSON that a page would send. The fixture
 * supplies a vault with a folder, a key and two hosts; AnotherComputer has a backend and an
 * account of its own, so a restore there can rely only on the backup file and its password. Most
 * tests export or run a backup, then restore it there and use the result. The vault_backup_status
 * command shows whether an attempt was counted as a backup.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "support/dead_folder.h"
#include "support/terminal_page.h"

/// Backups as pages create and restore them.
namespace vostel::vault::backup {
namespace {

using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class Backups : public testing::Test, protected test::TerminalPage {
 protected:
  /// The page's input: the host "box" in a folder, a host behind it with a forward, and their key.
  json::object contents(json::object more = {}) {
    // Each call of contents() adds this host again, so it changes the fixture's vault as well as
    // building the input. The host can be reached only through "box".
    add_host("behind", server.port(),
             {{"jumpHostIds", {"box"}},
              {"portForwards",
               json::array{{{"id", "a"}, {"localPort", 81}, {"targetHost", "db"}, {"targetPort", 80}}}}});
    json::array entries{row("folder", backend.seal(user_id, "f", {{"name", "Servers"}, {"createdAt", 1}})),
                        row("ssh-key", key_entry)};
    for (auto id : {"box", "behind"}) {
      json::object host{{"hostId", id}, {"personalWorkspaceId", user_id}};
      entries.push_back(row("host", backend.call("host_get_encrypted", host)));
      // Matches the id of the folder row above; after an import both must have changed to the same
      // new id.
      entries.back().as_object()["folderId"] = "f";
    }
    // Set last, so an expectedUserId or entries in `more` would be lost. A test that needs another
    // value has to set it in the result.
    more["expectedUserId"] = user_id;
    more["entries"] = std::move(entries);
    return {{"input", more}};
  }
  static json::object row(std::string kind, json::value entry) {
    entry.as_object()["kind"] = kind;
    return entry.as_object();
  }
  // The fixture's vault has an empty password, which makes the default the right one.
  json::object secret(std::string password = "") { return {{"kind", "local"}, {"password", password}}; }
  json::value status() { return backend.call("vault_backup_status", {{"expectedUserId", user_id}}); }

  test::TempFolder folder;
};

/// A computer with an empty vault.
struct AnotherComputer {
  json::value restore(const fs::path& file, std::string password = "open sesame") {
    return backend.call("vault_backup_import", input(file, std::move(password)));
  }
  // The password here is the backup's, not that of this computer's account.
  json::object input(const fs::path& file, std::string password) const {
    return {{"input",
             {{"expectedUserId", user_id},
              {"path", file.string()},
              {"password", password},
              {"personalWorkspaceId", user_id}}}};
  }
  /// Stores an imported entry as a page does, and opens it.
  json::value load(const json::value& imported) {
    auto entry = imported;
    // Must be the workspace that input() named for the import.
    entry.as_object()["personalWorkspaceId"] = user_id;
    bool host = imported.at("kind") == "host";
    // Hosts and keys are opened by different commands, which also expect the entry under different
    // names.
    return backend.call(host ? "host_load" : "vm_load_key_entry",
                        {{host ? "encryptedHost" : "encryptedEntry", entry}});
  }

  // Must be declared before user_id, whose initializer already calls it to create the vault.
  test::Backend backend;
  const std::string user_id{
      backend.call("km_local_vault_create", {{"input", {{"password", ""}}}}).at("userId").as_string()};
};

TEST_F(Backups, RestoreWorkingHostsOnAnotherComputer) {
  auto exported =
      backend.call("vault_backup_export",
                   contents({{"account", secret()}, {"password", "open sesame"}, {"complete", true}}));
  // The count includes the folder. Below, folders are listed on their own, which leaves three
  // entries: the key and two hosts.
  EXPECT_EQ(exported.at("count"), 4);
  // Without a path the page receives the contents itself, and the export counts as a backup at
  // once.
  EXPECT_NE(status().at("lastBackupAt"), nullptr);
  std::ofstream(folder / "backup") << std::string(exported.at("contents").as_string());

  AnotherComputer other;
  auto restored = other.restore(folder / "backup");
  ASSERT_EQ(restored.at("entries").as_array().size(), 3u);
  EXPECT_EQ(restored.at("folders").at(0).at("name"), "Servers");
  json::value behind;
  for (auto& entry : restored.at("entries").as_array()) {
    // Opens every entry, the key included, to show that all of them are readable under the new
    // account.
    auto info = other.load(entry);
    if (entry.at("kind") != "host") continue;
    EXPECT_EQ(entry.at("folderId"), restored.at("folders").at(0).at("id"));
    // The ids are new, so the host can only be recognized by its label.
    if (entry.at("label") == "behind") behind = info;
  }
  EXPECT_EQ(behind.at("portForwards").at(0).at("targetHost"), "db");

  // Through the restored jump host, with the restored key.
  auto connected = other.backend.call("ssh_connect_with_vault_entry",
                                      {{"input", {{"hostEntryId", behind.at("id")}, {"sessionId", "s"}}}});
  EXPECT_THAT(connected.as_string().c_str(), HasSubstr("\"sessionId\":\"s\""));
}

TEST_F(Backups, CountOnlyOnceTheirFileIsWritten) {
  auto export_to = [&](const fs::path& path) {
    return contents(
        {{"account", secret()}, {"password", "open sesame"}, {"complete", true}, {"path", path.string()}});
  };
  // The folder does not exist, so the write fails after valid input. The status must still show no
  // backup, or the user would rely on a file that isn't there.
  EXPECT_EQ(backend.error_of("vault_backup_export", export_to(folder / "missing/backup")),
            "The backup could not be written: No such file or directory");
  EXPECT_EQ(status().at("lastBackupAt"), nullptr);

  auto exported = backend.call("vault_backup_export", export_to(folder / "backup"));
  // With a path, the backup goes to the file and the page gets no contents.
  EXPECT_EQ(exported.at("contents"), "");
  EXPECT_NE(status().at("lastBackupAt"), nullptr);
  EXPECT_EQ(AnotherComputer().restore(folder / "backup").at("entries").as_array().size(), 3u);
}

TEST_F(Backups, RejectWrongSecretsAndUnusableFiles) {
  auto error = [&](json::object more) {
    auto input = contents({{"account", secret()}, {"password", "open sesame"}});
    // Applied after contents(), which would otherwise overwrite expectedUserId.
    for (auto& [key, value] : more) input["input"].as_object()[key] = value;
    return backend.error_of("vault_backup_export", input);
  };
  // Five characters, where eight are needed. This password protects the file, while the one in
  // `account` on the next line belongs to the vault.
  EXPECT_EQ(error({{"password", "short"}}), "The backup password needs at least 8 characters");
  EXPECT_EQ(error({{"account", secret("wrong")}}), "Wrong password");
  EXPECT_THAT(error({{"expectedUserId", "u2"}}), HasSubstr("u2"));
  EXPECT_THAT(error({{"account", {{"kind", "other"}}}}), HasSubstr("unknown variant"));
  // None of the refused exports may count as a backup.
  EXPECT_EQ(status().at("lastBackupAt"), nullptr);

  AnotherComputer other;
  auto refused = [&](std::string name) {
    return other.backend.error_of("vault_backup_import", other.input(folder / name, "open sesame"));
  };
  EXPECT_EQ(refused("none"), "The backup file could not be read");
  std::ofstream(folder / "text") << "{}";
  EXPECT_EQ(refused("text"), "This is not an vostel backup");
  std::ofstream(folder / "large").close();
  // One byte over 64 MiB, which is 67,108,864 bytes. Resizing sets the length without writing that
  // much data.
  fs::resize_file(folder / "large", (64 << 20) + 1);
  EXPECT_EQ(refused("large"), "This file is too large to be an vostel backup");
  // Opening a pipe for reading normally waits for a writer, and none ever comes here. The import
  // has to refuse it instead of hanging.
  mkfifo((folder / "pipe").c_str(), 0600);
  EXPECT_EQ(refused("pipe"), "The backup file could not be read");
}

TEST_F(Backups, RunAutomaticallyWithoutThePassword) {
  EXPECT_EQ(backend.error_of("vault_backup_auto_run", contents()), "Automatic backup is off");
  json::object enable{{"expectedUserId", user_id},
                      {"account", secret()},
                      {"password", "open sesame"},
                      {"folder", (folder / "backups").string()}};
  // A list is matched to the members by position, so three values are one short of the four that
  // are needed.
  EXPECT_THAT(backend.error_of("vault_backup_auto_enable", {{"input", {user_id, secret(), "open sesame"}}}),
              EndsWith("invalid length 3, expected struct AutoBackupEnableInput with 4 elements"));
  EXPECT_EQ(backend.call("vault_backup_auto_enable", {{"input", enable}}).at("autoFolder"), enable["folder"]);
  // Contains neither the account's secret nor the backup password: after enabling, a run has to
  // manage without them.
  auto input = contents();
  auto first = backend.call("vault_backup_auto_run", input);
  EXPECT_EQ(first.at("written"), true);
  EXPECT_EQ(backend.call("vault_backup_auto_run", input).at("written"), false);

  AnotherComputer other;
  auto file = folder / "backups" / std::string(first.at("fileName").as_string());
  // The file opens with the password given when backups were enabled.
  EXPECT_EQ(other.restore(file).at("entries").as_array().size(), 3u);

  // After the restart, the folder and the knowledge that nothing has changed must both come from
  // the disk. The account has to be unlocked again first.
  backend.restart();
  backend.call("km_local_vault_unlock", {{"input", {{"userId", user_id}, {"password", ""}}}});
  EXPECT_EQ(status().at("autoFolder"), enable["folder"]);
  EXPECT_EQ(backend.call("vault_backup_auto_run", input).at("written"), false);
  EXPECT_EQ(backend.call("vault_backup_auto_disable", {{"expectedUserId", user_id}}).at("autoFolder"),
            nullptr);
  // Turning backups off removes the folder from the settings but keeps the time of the last
  // backup.
  EXPECT_NE(status().at("lastBackupAt"), nullptr);
}

TEST_F(Backups, DoNotBlockWhenAFolderNeverResponds) {
  auto turn_on = [&](const char* where) {
    json::object input{{"expectedUserId", user_id},
                       {"account", secret()},
                       {"password", "open sesame"},
                       {"folder", (folder / where).string()}};
    backend.call("vault_backup_auto_enable", {{"input", input}});
  };
  // Has to happen while the folder still responds, before the dead one takes its place.
  turn_on("dead");
  test::DeadFolder dead(folder / "dead");
  if (!dead.is_there) GTEST_SKIP() << "requires root, to mount";

  // begin() does not wait for the answer, so this run and the import below can hang at the same
  // time.
  auto running = backend.begin("vault_backup_auto_run", contents());
  json::object file{
      {"expectedUserId", user_id}, {"path", (folder / "dead/file").string()}, {"password", "x"}};
  auto restoring = backend.begin("vault_backup_import", {{"input", file}});
  // Both calls are still stuck here. Enabling and running with another folder must succeed anyway,
  // so they may not wait for those calls.
  turn_on("alive");
  EXPECT_EQ(backend.call("vault_backup_auto_run", contents()).at("written"), true);
  // Each call must end with an error that names the path it was given: the folder for the run, the
  // file for the import.
  for (auto& [call, path] : {std::pair(running, "dead"), std::pair(restoring, "dead/file")})
    EXPECT_EQ(backend.wait(call).error().text,
              (folder / path).string() + " does not respond. Its drive or server may be disconnected.");
}

}  // namespace
}  // namespace vostel::vault::backup
