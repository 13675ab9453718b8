/*
 * Drives a whole backend by command names, as pages do, and checks local vaults through their
 * life: creation, passwords, recovery words, remembered sessions and removal. A restart drops what
 * was in memory, so what works after it rests on the disk and the credential store. Most tests use
 * call and error_of, which return when the command has ended; those about overlapping work use
 * begin and wait. Several put a full disk, a failing credential store or one that does not respond
 * in the way, and check what must go on working.
 */
#include <gtest/gtest.h>

#include <boost/asio/post.hpp>

#include "account/password_work.h"
#include "crypto/hash.h"
#include "support/backend.h"
#include "support/full_disk.h"
#include "support/must.h"
#include "support/silent_secrets.h"

/// Local vaults as pages use them, from one start of the program to the next.
namespace vostel {
namespace {

// A missing member or one that is not a string throws here, rather than giving an empty text that
// later checks would compare.
std::string text(const json::value& object, std::string_view key) {
  return std::string(object.at(key).as_string());
}

struct LocalVaults : testing::Test {
  test::Backend backend;

  /// Creates a vault, which is then open. Returns its id and its recovery words.
  json::value create(std::string name, std::string password) {
    return backend.call("km_local_vault_create",
                        {{"input", {{"displayName", std::move(name)}, {"password", std::move(password)}}}});
  }
  // An empty password is passed on as it is. It opens a vault that has none and is refused by one
  // that has.
  json::value with(const std::string& id, std::string password) {
    return {{"input", {{"userId", id}, {"password", std::move(password)}}}};
  }
  /// Makes the open vault open automatically at the next start.
  void remember(const std::string& id) {
    // The command puts a key into the credential store and returns the record that goes with it.
    // The cache needs that record together with the user id and a time of creation, which are
    // added here.
    auto session = backend.call("sek_store_session", {{"userId", id}}).as_object();
    session["userId"] = id;
    session["createdAt"] = 1;
    backend.call("cache_store_remembered_session", session);
  }
  // Only for use while a vault is open, as there is no user id to return otherwise.
  std::string signed_in() { return std::string(backend.call("km_get_user_id").as_string()); }
};

// One vault goes through a change of password, several new recovery keys and a recovery. After
// each step the old secret must fail and the new one must work.
TEST_F(LocalVaults, OpenOnlyWithThePasswordOrTheRecoveryWords) {
  EXPECT_EQ(backend.call("local_vault_list"), json::array());
  EXPECT_EQ(backend.error_of("km_local_vault_create", {{"input", {{"password", "1234567"}}}}),
            "A password needs at least 8 characters");
  // The spaces around the name are removed, so it is listed as "Home".
  auto created = create("  Home ", "correct horse");
  std::string id = text(created, "userId"), words = text(created, "recoveryKeyMnemonic");
  EXPECT_EQ(signed_in(), id);
  auto listed = backend.call("local_vault_list").at(0);
  EXPECT_EQ(listed.at("displayName"), "Home");
  EXPECT_EQ(listed.at("hasPassword"), true);
  EXPECT_EQ(listed.at("recoveryConfirmed"), false);
  // The words can be fetched again as long as the user has neither confirmed nor dismissed them.
  EXPECT_EQ(backend.call("vault.unsaved_recovery_key", {{"userId", id}}), json::value(words));

  backend.call("km_logout");
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", with(id, "wrong horse")), "Wrong password");
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", with(id, "")), "This vault is protected by a password");
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", with("nobody", "")),
            "No local account with this id on this device");
  EXPECT_EQ(backend.call("km_is_logged_in"), false);

  // Checking a password works on a locked vault and leaves it locked.
  backend.call("vault.check_password", {{"userId", id}, {"password", "correct horse"}});
  // Begun and awaited rather than run through error_of, because the error's kind is needed here
  // and not only its text.
  auto wrong =
      backend.wait(backend.begin("vault.check_password", {{"userId", id}, {"password", "wrong horse"}}));
  EXPECT_EQ(wrong.error().kind, ErrorKind::wrongPassword);
  EXPECT_EQ(backend.call("km_is_logged_in"), false);

  // The minimum counts characters, not bytes: the seven characters below take 28 bytes and are
  // still fewer than 8. The length is also judged before the current password, which is wrong in
  // that same call.
  auto change = [&](std::string current, std::string fresh) -> json::value {
    return {{"input", {{"userId", id}, {"currentPassword", current}, {"newPassword", fresh}}}};
  };
  // Seven characters of four bytes each.
  EXPECT_EQ(backend.error_of("km_local_vault_change_password", change("wrong horse", "😀😀😀😀😀😀😀")),
            "A password needs at least 8 characters");
  // Works on a locked vault, given the current password, and does not open it.
  backend.call("km_local_vault_change_password", change("correct horse", "battery staple"));
  EXPECT_EQ(backend.call("km_is_logged_in"), false);

  backend.restart();
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", with(id, "correct horse")), "Wrong password");
  backend.call("km_local_vault_unlock", with(id, "battery staple"));
  EXPECT_EQ(signed_in(), id);
  backend.call("km_local_vault_confirm_recovery", {{"userId", id}});
  EXPECT_EQ(backend.call("local_vault_list").at(0).at("recoveryConfirmed"), true);

  // A reloaded page can show a new recovery key again until the user has answered.
  auto unsaved_words = [&] { return backend.call("vault.unsaved_recovery_key", {{"userId", id}}); };
  // Either answer ends it: confirming the key or dismissing it. Each round makes a new key first,
  // since the answer before has removed the last one.
  for (auto* answer : {"km_local_vault_confirm_recovery", "vault.forget_recovery_key"}) {
    auto shown =
        backend.call("km_local_vault_new_recovery_key", {{"userId", id}, {"password", "battery staple"}});
    EXPECT_EQ(unsaved_words(), shown);
    backend.call(answer, {{"userId", id}});
    EXPECT_EQ(unsaved_words(), nullptr);
  }

  EXPECT_EQ(
      backend.error_of("km_local_vault_new_recovery_key", {{"userId", id}, {"password", "wrong horse"}}),
      "Wrong password");
  auto fresh_words =
      backend.call("km_local_vault_new_recovery_key", {{"userId", id}, {"password", "battery staple"}});
  // The confirmation given above was for earlier words. A new recovery key has to be confirmed
  // again.
  EXPECT_EQ(backend.call("local_vault_list").at(0).at("recoveryConfirmed"), false);

  backend.restart();
  auto recover = [&](const json::value& words) -> json::value {
    return {{"input", {{"userId", id}, {"recoveryKeyMnemonic", words}}}};
  };
  // These are the words from creation, which the new recovery keys have replaced.
  EXPECT_EQ(backend.error_of("km_local_vault_recover", recover(json::value(words))),
            "This recovery key does not open this vault");
  // Judges only whether the words form a recovery key, not whether they open a vault: the replaced
  // words still pass, and the same words twice in a row do not.
  EXPECT_EQ(backend.call("km.is_recovery_key", {{"words", words}}), true);
  EXPECT_EQ(backend.call("km.is_recovery_key", {{"words", words + " " + words}}), false);
  // No new password is given, which removes the old one from the vault.
  backend.call("km_local_vault_recover", recover(fresh_words));
  EXPECT_EQ(signed_in(), id);

  // Recovered without a new password, it opens on this device without one.
  backend.restart();
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", with(id, "battery staple")), "Wrong password");
  backend.call("km_local_vault_unlock", with(id, ""));
}

// Both changes start from the same state, a vault without a password. The one that finishes second
// must not overwrite the password that the first has set.
TEST_F(LocalVaults, RejectTheSecondOfTwoSimultaneousPasswordChanges) {
  std::string id = text(create("a", ""), "userId");
  // Names no current password, as the vault has none.
  json::value change{{"input", {{"userId", id}, {"newPassword", "battery staple"}}}};
  auto first = backend.begin("km_local_vault_change_password", change);
  auto second = backend.begin("km_local_vault_change_password", change);
  EXPECT_TRUE(backend.wait(first));
  EXPECT_EQ(backend.wait(second).error().text,
            "The password of this account changed meanwhile. Try again with the current one.");
}

TEST_F(LocalVaults, SurviveARestartWhileAPasswordIsChecked) {
  std::string id = text(create("a", "correct horse"), "userId");
  backend.begin("km_local_vault_unlock", with(id, "correct horse"));
  // Gives the password check time to begin, so that the restart falls into the middle of it.
  // Nobody waits for the unlock's answer.
  std::this_thread::sleep_for(std::chrono::milliseconds(100));
  backend.restart();
  EXPECT_EQ(backend.call("local_vault_list").as_array().size(), 1u);
}

// The sign-out falls between the start of the unlock and its password check, so the right password
// must not open the vault any more.
TEST_F(LocalVaults, StayLockedWhenTheUserSignsOutWhileTheyOpen) {
  std::string id = text(create("a", "correct horse"), "userId");
  backend.call("km_logout");
  std::promise<void> signed_out;
  // Occupies the strand on which passwords are checked until the promise is fulfilled. The
  // unlock's check queues up behind it, which fixes the order without any timing.
  boost::asio::post(account::password_strand(), [end = signed_out.get_future().share()] { end.wait(); });
  auto unlock = backend.begin("km_local_vault_unlock", with(id, "correct horse"));
  backend.call("local_vault_list");  // by now the password is about to be checked
  backend.call("km_logout");
  // Has to come before waiting for the unlock, which could not end while the strand is occupied.
  signed_out.set_value();
  EXPECT_EQ(backend.wait(unlock).error().text, "You signed out while this account was being opened");
  EXPECT_EQ(backend.call("km_is_logged_in"), false);
}

TEST_F(LocalVaults, OpenFromARememberedSessionAfterARestart) {
  std::string id = text(create("a", ""), "userId");
  json::value user{{"userId", id}};
  // Having nothing to restore is an ordinary answer with a reason, not an error.
  auto not_restored = [&](std::string_view reason) {
    EXPECT_EQ(backend.call("km_local_vault_restore_session", user),
              (json::value{{"success", false}, {"reason", reason}}));
  };
  not_restored("no_remembered_session");
  remember(id);

  backend.restart();
  EXPECT_EQ(backend.call("km_local_vault_restore_session", user),
            (json::value{{"success", true}, {"reason", nullptr}}));
  EXPECT_EQ(signed_in(), id);
  // The restore has also made this vault the active account.
  EXPECT_EQ(backend.call("cache_get_active_user_id"), json::value(id));

  backend.restart();
  // Deletes the key from the credential store while the remembered session stays in the cache. The
  // restore therefore fails with an error, not with the reason no_remembered_session.
  backend.call("sek_disable_auto_unlock", user);
  EXPECT_EQ(backend.error_of("km_local_vault_restore_session", user), "SEK not found in keychain");
  EXPECT_EQ(backend.call("km_is_logged_in"), false);
}

// Starting, restoring a session and unlocking with a password must all work without room for new
// data.
TEST_F(LocalVaults, OpenWhileTheDiskIsFull) {
  std::string id = text(create("a", "correct horse"), "userId");
  remember(id);
  // The answers are kept here and checked once the disk has room again.
  json::value status, restored;
  bridge::Answer unlocked;
  {
    test::FullDisk disk;
    // Restarted with the disk already full, so that opening the database meets this condition too.
    backend.restart();
    status = backend.call("cache_init_device");
    restored = backend.call("km_local_vault_restore_session", {{"userId", id}});
    backend.call("km_logout");
    unlocked = backend.wait(backend.begin("km_local_vault_unlock", with(id, "correct horse")));
  }
  // The answer is a string that itself holds JSON, so the inner quotes belong to it.
  EXPECT_EQ(status, R"("ready")");
  EXPECT_EQ(restored.at("success"), true);
  EXPECT_TRUE(unlocked);
}

/// The change has succeeded, even if the credential store can't delete the remembered session's key.
TEST_F(LocalVaults, ChangeTheirPasswordWhileTheCredentialStoreIsUnavailable) {
  std::string id = text(create("a", ""), "userId");
  remember(id);
  // The failure lasts until the end of the test, so the unlock with the new password happens under
  // it too.
  backend.secrets().failure =
      platform::SecretStoreError{platform::SecretStoreError::Kind::unavailable, "away"};
  backend.call("km_local_vault_change_password",
               {{"input", {{"userId", id}, {"newPassword", "battery staple"}}}});
  // The remembered session is gone from the cache, although its key could not be deleted from the
  // credential store.
  EXPECT_EQ(backend.call("cache_load_remembered_session", {{"userId", id}}), nullptr);
  backend.call("km_logout");
  backend.call("km_local_vault_unlock", with(id, "battery staple"));
  EXPECT_EQ(signed_in(), id);
  backend.secrets().failure.reset();
}

// A vault that is open or belongs to the active account can't be removed. The test reaches each of
// these conditions separately.
TEST_F(LocalVaults, AreLimitedToTwoAndCanBeRemoved) {
  std::string first = text(create("first", ""), "userId");
  // Makes the first vault the active account. It stays so while the second one is created and
  // opened, as the list below shows.
  backend.call("cache_set_active_user_verified", {{"userId", first}});
  // The open vault is reported before any other condition. With both vaults locked, the same
  // request meets the limit instead.
  EXPECT_EQ(backend.error_of("km_local_vault_create", {{"input", json::object()}}),
            "Another account's vault is open. Lock it first.");
  backend.call("km_logout");
  std::string second = text(create("second", ""), "userId");
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", with(first, "")),
            "Another account's vault is open. Lock it first.");
  EXPECT_EQ(backend.error_of("km_local_vault_rename", {{"userId", first}, {"displayName", "x"}}),
            "Account mismatch: the request is for user " + first + " but user " + second + " is signed in");
  backend.call("km_local_vault_rename", {{"userId", second}, {"displayName", " "}});
  // A name of spaces only counts as no name.
  EXPECT_EQ(backend.call("local_vault_list").at(1).at("displayName"), nullptr);
  backend.call("km_logout");
  EXPECT_EQ(backend.error_of("km_local_vault_create", {{"input", json::object()}}), "account_limit_reached");

  auto accounts = backend.call("accounts_list");
  EXPECT_EQ(accounts.at(0).at("isActive"), true);
  EXPECT_EQ(accounts.at(0).at("serverMode"), "local");
  EXPECT_EQ(accounts.at(0).at("profile").at("name"), "first");

  std::string in_use = "The active account cannot be removed; sign out instead";
  // Nothing is open here. The first vault is refused because it is still the active account.
  EXPECT_EQ(backend.error_of("accounts_remove", {{"userId", first}}), in_use);
  backend.call("accounts_remove", {{"userId", second}});
  backend.restart();
  EXPECT_EQ(backend.call("local_vault_list").as_array().size(), 1u);
  backend.call("km_local_vault_unlock", with(first, ""));
  // Now the reverse: it is no longer the active account, but it is open, and the refusal is the
  // same. Only after signing out does the removal succeed.
  backend.call("cache_clear_active_user");
  EXPECT_EQ(backend.error_of("accounts_remove", {{"userId", first}}), in_use);
  backend.call("km_logout");
  backend.call("accounts_remove", {{"userId", first}});
  EXPECT_EQ(backend.call("accounts_list"), json::array());
}

// A removal that meets a full disk or an unavailable credential store must still delete the
// vault's files. Both failures are tried in turn on the same vault.
TEST_F(LocalVaults, LeaveNoFilesWhenRemovedAndReportRemainingSecrets) {
  std::string id = text(create("a", ""), "userId");
  backend.call("km_logout");
  auto folder = backend.folder() / "data";
  std::string digest = crypto::sha256_hex(as_bytes(id));
  // The files are found by name in whatever folder they lie: by the digest of the id, with any
  // ending, or in backups by the id itself.
  std::vector<fs::path> theirs{
      folder / "known-hosts" / (digest + ".bin"), folder / "agent-access" / (digest + ".grants.bin"),
      folder / "session-log-folder" / (digest + ".bin"), folder / "backups" / (id + ".json"),
      folder / "another-kind" / (digest + ".bin.broken-1")};
  // Lies in the same folder as one of the vault's files but under another name, so it must survive
  // both removals.
  fs::path of_others = folder / "known-hosts" / "other.bin";
  for (auto& file : theirs) test::must(make_private_folder(file.parent_path()));
  for (auto& file : theirs) test::must(write_file(file, {}));
  test::must(write_file(of_others, {}));

  {
    test::FullDisk disk;
    // The removal reports an error, since the database can't be changed on a full disk. The vault
    // therefore stays listed, and the removal can be tried again.
    backend.error_of("accounts_remove", {{"userId", id}});
  }
  EXPECT_EQ(backend.call("local_vault_list").as_array().size(), 1) << "it can't be deleted again";
  for (auto& file : theirs) EXPECT_FALSE(fs::exists(file)) << file;
  // Puts the files back, so that the second removal has something to delete as well.
  for (auto& file : theirs) test::must(write_file(file, {}));

  backend.secrets().failure =
      platform::SecretStoreError{platform::SecretStoreError::Kind::unavailable, "away"};
  EXPECT_EQ(backend.error_of("accounts_remove", {{"userId", id}}),
            "Your desktop's keyring is locked, not running or has denied access.");
  backend.secrets().failure.reset();
  // The account is gone despite the error, which only tells the user that secrets may remain in
  // the credential store.
  EXPECT_EQ(backend.call("accounts_list"), json::array());
  for (auto& file : theirs) EXPECT_FALSE(fs::exists(file)) << file;
  EXPECT_TRUE(fs::exists(of_others));
}

// Unlocking and recovering need the vault's data on disk and the right secret, but must not wait
// for an answer from the credential store.
TEST_F(LocalVaults, OpenWhileTheCredentialStoreDoesNotRespond) {
  auto created = create("a", "correct horse");
  std::string id = text(created, "userId"), words = text(created, "recoveryKeyMnemonic");
  backend.call("km_logout");
  test::SilentSecrets silent(backend.secrets());
  // The second round shows that calls left unanswered in the first don't hold up a later unlock.
  for (int i = 0; i < 2; ++i) {
    backend.call("km_local_vault_unlock", with(id, "correct horse"));
    backend.call("cache_set_active_user_verified", {{"userId", id}});
    EXPECT_EQ(text(backend.call("cache_get_local_startup_state"), "activeUserId"), id);
    backend.call("km_logout");
  }
  // Here "wrong horse" is simply the new password. The recovery words are what opens the vault.
  backend.call("km_local_vault_recover",
               {{"input", {{"userId", id}, {"recoveryKeyMnemonic", words}, {"newPassword", "wrong horse"}}}});
  EXPECT_EQ(signed_in(), id);
}

TEST_F(LocalVaults, CanBeLockedWhileTheCredentialStoreDoesNotRespond) {
  std::string removed = text(create("a", ""), "userId");
  backend.call("km_logout");
  std::string open = text(create("b", ""), "userId");
  // Two commands that call the credential store, each with the vault it concerns: storing a
  // session needs the open one, and removal needs one that is not in use.
  for (auto& [command, id] : {std::pair("sek_store_session", open), {"accounts_remove", removed}}) {
    // Needed in each round, because the sign-out of the round before has locked the vault.
    backend.call("km_local_vault_unlock", with(open, ""));
    std::optional<test::SilentSecrets> silent(backend.secrets());
    auto call = backend.begin(command, {{"userId", id}});
    // Makes sure that the command has reached the credential store before the sign-out begins, or
    // the two would not overlap.
    silent->wait_for_call();
    EXPECT_TRUE(backend.wait(backend.begin("km_logout"))) << command;
    // The command is still waiting, so the sign-out can't have been delayed until it ended.
    EXPECT_FALSE(backend.has_answered(call)) << command;
    // Lets the credential store answer again, after which the command completes normally.
    silent.reset();
    EXPECT_TRUE(backend.wait(call)) << command;
  }
}

TEST_F(LocalVaults, DoNotKeepTheProgramFromEndingWhileTheCredentialStoreDoesNotRespond) {
  // Runs in a child process with a backend of its own, so that a backend that fails to end can't
  // hold up the other tests.
  auto end = [] {
    auto backend = std::make_unique<test::Backend>();
    test::SilentSecrets silent(backend->secrets());
    backend->begin("cache_init_device");
    silent.wait_for_call();
    auto begun = std::chrono::steady_clock::now();
    backend.reset();
    // The exit code is the comparison itself: 0 if the backend ended within five seconds and 1 if
    // it took longer. _Exit runs no destructors, so the silent store is not released first.
    std::_Exit(std::chrono::steady_clock::now() - begun > std::chrono::seconds(5));
  };
  // In this style the child starts the test program anew instead of continuing a copy of a process
  // that already has threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

/// Opening the database can take seconds.
TEST_F(LocalVaults, DoNotBlockOtherCommandsWhileTheDatabaseOpens) {
  std::string id = text(create("a", ""), "userId");
  EXPECT_EQ(backend.call("cache_wipe_local_data", {{"userId", id}}), true);
  // A folder that isn't empty now stands where the database file belongs, so opening it can't
  // succeed.
  fs::create_directories(backend.folder() / "data/cache.db/in the way");

  // One object with the members that the ten commands below need, so that each can be sent the
  // same request.
  json::value session{{"userId", id},         {"encryptedDekLocal", ""}, {"sekNonce", ""},
                      {"dekVersion", 1},      {"createdAt", 1},          {"email", ""},
                      {"snapshotJson", ""},   {"expiresAt", 1},          {"flowId", "flow"},
                      {"lastRefreshedAt", 1}, {"encryptedDek", ""},      {"dekNonce", ""}};
  std::map<std::string, std::shared_ptr<test::Backend::Pending>> calls;
  for (auto command :
       {"cache_store_remembered_session", "cache_store_offline_session", "km_local_vault_server_matches",
        "km_safety_marks", "km_kt_self_audit_from", "km_kt_promises", "km_kt_audit_progress",
        "km_kt_pin_self_hosted", "km_local_vault_confirm_recovery", "accounts_remove"})
    calls[command] = backend.begin(command, session);
  // Answered from the open session while the ten commands still wait for the database.
  EXPECT_EQ(signed_in(), id);
  // Checked before the first wait, as waiting for one command would give the others time to
  // finish.
  for (auto& [command, call] : calls) EXPECT_FALSE(backend.has_answered(call)) << command;
  for (auto& [command, call] : calls)
    EXPECT_EQ(backend.wait(call).error().text, "Cache unavailable") << command;
  // Without a database it is unknown whether other accounts have data here, so wiping deletes
  // nothing.
  EXPECT_EQ(backend.error_of("cache_wipe_local_data"),
            "The local cache could not be opened to check for other accounts; nothing was deleted");
}

}  // namespace
}  // namespace vostel
