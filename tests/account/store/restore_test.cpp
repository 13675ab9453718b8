/*
 * Restores account sessions from the rows of a device's cache, without a server, and checks the
 * reason given when that is refused. The first fixture writes what a sign-in leaves behind: a
 * remembered session, an offline snapshot with a signed permit, a registry entry and the server's
 * public key in the keychain. The tests then change one of these and restore again. The second
 * fixture adds a local vault to the same device, for listing, wiping and upgrading accounts.
 * Changes pile up within a test, so the order of its steps matters.
 */
#include "account/store/restore.h"

#include <gmock/gmock.h>

#include "../../cache/device.h"
#include "account/store/device_state.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "cache/account_rows.h"
#include "crypto/account_keys.h"

namespace vostel::account {
namespace {

using namespace cache;

/// A device on which account "a" has signed in to its server, is remembered and can be opened offline.
class Restore : public testing::Test {
 protected:
  Restore() {
    remember("a", 2);
    store_offline("a", 2);
    record("a");
  }

  // The key version has to equal the one given to store_offline(), or restoring ends with
  // dek_version_mismatch.
  void remember(const std::string& user, int32_t dek_version) {
    in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
      return store_remembered_session(db, keys, {user, "sealed", "nonce", dek_version, 1});
    });
  }
  // Writes the registry row and puts the current public key of server_ into the keychain. Permits
  // are checked against that stored key, so a test that replaces server_ without calling this
  // again gets its new permits refused.
  void record(const std::string& user) {
    in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
      return write_account_registry(db, keys,
                                    {user, origin, "cloud", std::nullopt, AccountProfile{user + "@b.c"}, 1});
    });
    test::must(keychain_.change([&](UnifiedVault& vault) -> Result<void> {
      vault.servers[origin][user].permit_key = SecureString(to_base64(server_.public_key()));
      return {};
    }));
  }
  // Writes the same user, expiry and key version into the permit and into the snapshot around it.
  // By default both expire a minute from now, long enough for a test to run.
  void store_offline(const std::string& user, int32_t dek_version, int64_t expires_at = now_ms() + 60'000) {
    crypto::OfflinePermitRecord permit{.version = 1,
                                       .algorithm = "ed25519",
                                       .userId = user,
                                       .deviceId = device_.keys->device_id,
                                       .sessionId = "s",
                                       .issuedAt = 1,
                                       .expiresAt = expires_at,
                                       .dekVersion = static_cast<uint32_t>(dek_version),
                                       .signingPublicKey = to_base64(server_.public_key())};
    // The signature is made last, over the filled-in permit. A signed field that is changed below
    // this line would no longer match it.
    permit.signature = to_base64(server_.sign(crypto::permit_signed_bytes(permit)));
    // The session token is there so that a test can show that it isn't stored. needs_recovery_ is
    // read at this moment, so a test has to set it before it calls store_offline().
    json::object snapshot{
        {"version", 1},
        {"userId", user},
        {"email", ""},
        {"createdAt", 1},
        {"lastRefreshedAt", 2},
        {"expiresAt", expires_at},
        {"betterAuthSession", {{"session", {{"token", "secret"}, {"expiresAt", 1}}}}},
        {"encryptionData",
         {{"encryptedDek", ""},
          {"dekNonce", ""},
          {"argon2Salt", ""},
          {"argon2Params", nullptr},
          {"dekVersion", dek_version},
          {"signingPublicKey", ""}}},
        {"status", {{"needsRecovery", needs_recovery_}, {"needsSetup", false}, {"setupDekVersion", 1}}},
        {"offlinePermit", record::to_json(permit)}};
    // The email is passed with blanks around it and a capital B, to show that a later lookup
    // doesn't depend on how the address was typed.
    in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) -> CacheResult<void> {
      auto text = TRY(parse_offline_snapshot(json::serialize(snapshot)));
      auto parsed = TRY(parse_offline_session_snapshot(text));
      return store_offline_session(db, keys, {text, parsed}, " " + user + "@B.c ", "Name");
    });
  }

  /// Returns the user id whose session was restored, or the reason why none was.
  std::string restore(std::optional<std::string> user = std::nullopt) {
    auto result = in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
      return restore_local_session(db, keys, keychain_, user);
    });
    if (auto* refusal = std::get_if<Refusal>(&result)) return refusal->reason;
    return std::get<RestoredSession>(result).remembered.userId;
  }
  // First writes the row that names the active account, then raises the floor in the keychain to
  // the revision that the write returned. The floor lies outside the database, so putting back an
  // older row can't lower it.
  void activate(std::optional<std::string> user) {
    raise_revision_floor(keychain_, in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
                           return write_device_state(db, keys, keychain_, user);
                         }));
  }
  std::vector<LocalAccountSummary> local_accounts() {
    return in(connection_,
              [](Database& db, const crypto::DeviceKeys& keys) { return load_local_accounts(db, keys); });
  }

  const std::string origin = "https://server";
  crypto::SigningKey server_{crypto::Key32::random()};
  bool needs_recovery_ = false;
  SomeDevice device_;
  platform::MemorySecretStore secrets_;
  // The keychain is built on secrets_, and the connection comes from device_, so both must be
  // declared above their users.
  Keychain keychain_{secrets_, "vault"};
  CacheConnection connection_ = device_.open();
};

TEST_F(Restore, OpensTheOnlyAccountWithoutItsToken) {
  EXPECT_EQ(restore(), "a");
  EXPECT_EQ(restore("a"), "a");
  auto session = in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
    return load_offline_session(db, keys, "a", std::nullopt);
  });
  // The token was "secret" when the snapshot was handed over. The expected text has expiresAt
  // before token, the reverse of how store_offline() lists them, so this line also depends on the
  // key order of the stored text.
  EXPECT_THAT(session->snapshot_json, testing::HasSubstr(R"("session":{"expiresAt":1,"token":""}})"));
  auto user = in(connection_, [](Database& db, const crypto::DeviceKeys& keys) {
    return lookup_local_account(db, keys, "A@b.c");
  });
  EXPECT_EQ(user, "a");
}

TEST_F(Restore, ReportsTheReasonWhenNothingIsRestored) {
  EXPECT_EQ(restore("b"), "unknown_account");
  // This makes "b" a known account, but one without a remembered session, so the reason changes
  // from unknown_account.
  store_offline("b", 1);
  EXPECT_EQ(restore("b"), "no_remembered_session");
  remember("b", 1);
  // Two accounts can now be opened and none is active, so restoring without a name would have to
  // guess. Activating "b" settles the choice.
  EXPECT_EQ(restore(), "multiple_local_accounts");
  activate("b");
  EXPECT_EQ(restore(), "b");
  // The remembered session now has version 2, the offline session of "b" still version 1.
  remember("b", 2);
  EXPECT_EQ(restore(), "dek_version_mismatch");
  // An active account that has no rows is an error of its own. The restore doesn't fall back to
  // "a" or "b".
  activate("nobody");
  EXPECT_EQ(restore(), "no_remembered_session");

  needs_recovery_ = true;
  store_offline("a", 2);
  EXPECT_EQ(restore("a"), "needs_recovery");
  // A permit that ends at this very millisecond already counts as expired. needs_recovery_ is
  // still true here, so the line also shows that expiry is reported ahead of a needed recovery.
  store_offline("a", 2, now_ms());
  EXPECT_EQ(restore("a"), "offline_permit_expired");
  needs_recovery_ = false;
  // The new permit carries the new public key and a signature that matches it, so it is consistent
  // in itself. What gives it away is the old key, which record() left in the keychain.
  server_ = crypto::SigningKey(crypto::Key32::random());
  store_offline("a", 2);
  EXPECT_EQ(restore("a"), "offline_session_tampered") << "not signed by the server that was recorded";
  in(connection_,
     [](Database& db, const crypto::DeviceKeys& keys) { return delete_offline_session(db, keys, "a"); });
  EXPECT_EQ(restore("a"), "no_offline_session");
}

TEST_F(Restore, RejectsAnInactiveAccount) {
  // The row is edited through the cache's own function, so it is refused for its status and not
  // for a broken MAC. The capital letter matters: "Active" isn't accepted as active.
  in(connection_, [](Database& db, const crypto::DeviceKeys& keys) {
    return edit_local_account(db, keys, "a", [](auto& account) { account.status = "Active"; });
  });
  activate("a");
  EXPECT_EQ(restore(), "account_inactive");
  EXPECT_EQ(restore("a"), "account_inactive");
}

TEST_F(Restore, RejectsRowsThatWereModifiedFromOutside) {
  run(connection_, "UPDATE remembered_sessions SET dekVersion = 3");
  EXPECT_EQ(restore(), "remembered_session_tampered");
  // Repairs the remembered session. Otherwise the next restore would stop at it again and not
  // reach the changed offline session.
  remember("a", 2);
  run(connection_, "UPDATE offline_sessions SET createdAt = 3");
  EXPECT_EQ(restore(), "offline_session_tampered");
  run(connection_, "UPDATE account_registry SET authOrigin = 'https://evil'");
  auto known = in(connection_, [](Database& db, const crypto::DeviceKeys& keys) {
    return read_registry_entry(db, keys, "a");
  });
  EXPECT_FALSE(known);
}

TEST_F(Restore, DoesNotSignAModifiedAccountOnItsNextUpdate) {
  run(connection_, "UPDATE local_accounts SET offlineExpiresAt = 9999999999999");
  EXPECT_TRUE(local_accounts().empty());
  // Remembering a session updates the account's row, which could put a new MAC on the changed
  // expiry. The account has to stay unlisted until store_offline() writes its row anew.
  remember("a", 2);
  EXPECT_TRUE(local_accounts().empty()) << "the update made the changed row good";
  store_offline("a", 2);
  ASSERT_EQ(local_accounts().size(), 1u) << "written anew, it is good again";
  EXPECT_TRUE(local_accounts()[0].remembered);
}

TEST_F(Restore, DetectsAnOlderOrMissingActiveAccountRow) {
  auto state = [&] {
    return in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
      return load_device_state(db, keys, keychain_);
    });
  };
  EXPECT_FALSE(state().tampered);
  activate("a");
  // Keeps a copy of a row that was genuine when it was written. Put back below, it can't be told
  // by its content, but its revision lies under the floor that activating "b" has raised.
  run(connection_, "CREATE TABLE older AS SELECT * FROM device_state");
  activate("b");
  EXPECT_EQ(state().activeUserId, "b");
  run(connection_, "INSERT OR REPLACE INTO device_state SELECT * FROM older");
  EXPECT_TRUE(state().tampered);
  EXPECT_EQ(restore(), "tampered");
  // A missing row is normal on a device where no account was ever active, as the first check
  // shows. Once the floor has been raised, it means that the row was removed.
  run(connection_, "DELETE FROM device_state");
  EXPECT_TRUE(state().tampered);
  // The table is empty at this point, yet the third activation gets revision 3. Counting goes on
  // from the keychain's floor. Starting again at 1 would place the new row below that floor.
  activate("a");
  EXPECT_EQ(state().activeUserId, "a");
  EXPECT_EQ(ask(connection_, "SELECT revision FROM device_state"), 3);
  run(connection_, "UPDATE device_state SET activeUserId = NULL");
  EXPECT_TRUE(state().tampered);
}

/// Local vaults, and the list that contains them and the other accounts.
class LocalVaultRows : public Restore {
 protected:
  // Together with "a" from the base class, the device now holds two accounts.
  LocalVaultRows() { store("v"); }
  // Nearly each field has a value of its own, so that columns that are mixed up would show. The
  // key version -1 checks that a negative number survives storing and reading.
  LocalVaultRecord vault(std::string user) {
    return {.userId = std::move(user),
            .displayName = "Mine",
            .protection = crypto::PasswordLock{{Bytes(48, 1), crypto::Nonce{2}}, {3}, {4, 5, 6}},
            .dekVersion = -1,
            .recovery = {Bytes(48, 7), crypto::Nonce{8}},
            .recoveryConfirmed = true,
            .signingPublicKey = "p",
            .signingKey = {"s", "n"},
            .createdAt = 1,
            .updatedAt = 2};
  }
  void store(std::string user) {
    in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
      return store_local_vault(db, keys, vault(user));
    });
  }
  // Hands back the result itself, so that a test can examine the error of a failed read.
  CacheResult<std::optional<LocalVaultRecord>> read() {
    auto group = [](Database& db, const crypto::DeviceKeys& keys) { return read_local_vault(db, keys, "v"); };
    return connection_.with_cache_db(group);
  }
};

TEST_F(LocalVaultRows, AreReadAsStoredAndReplacedOnlyIfUnchanged) {
  auto read_back = test::must(read()).value();
  EXPECT_EQ(read_back.displayName, "Mine");
  auto& lock = std::get<crypto::PasswordLock>(read_back.protection);
  EXPECT_EQ(lock.salt, crypto::Salt{3});
  EXPECT_EQ(lock.cost, (crypto::Argon2Cost{4, 5, 6}));
  EXPECT_EQ(read_back.dekVersion, -1);
  EXPECT_EQ(read_back.recovery.nonce, crypto::Nonce{8});

  // Replaces the password lock by a device lock if the given lock is still the current one. Salt
  // and cost are left empty here and differ from the stored {3} and {4, 5, 6}, yet swap({2})
  // succeeds, so these two aren't compared. With nonce 1 instead of the stored 2, the swap is
  // refused.
  auto swap = [&](crypto::Nonce expected) {
    auto group = [&](Database& db, const crypto::DeviceKeys& keys) {
      return swap_local_vault_key(db, keys, "v", crypto::PasswordLock{{Bytes(48, 1), expected}, {}, {}},
                                  crypto::DeviceLock{{Bytes(48, 9), crypto::Nonce{9}}});
    };
    return connection_.with_cache_db(group);
  };
  EXPECT_EQ(swap({1}).error().detail,
            "The password of this account changed meanwhile. Try again with the current one.");
  EXPECT_FALSE(test::must(swap({2}))->has_password());
  EXPECT_FALSE(test::must(read())->has_password());

  run(connection_, "UPDATE local_vault SET recoveryConfirmed = 0");
  EXPECT_EQ(read().error().detail, "MAC verification failed for local-vault-v1");
}

TEST_F(LocalVaultRows, ReportWhichColumnIsInvalid) {
  // The numbers lie just outside their types: 4294967296 is 2^32, one more than a uint32_t holds,
  // and 2147483648 is 2^31, one more than an int32_t holds. A missing salt is reported as "key
  // derivation", one of 15 bytes as "salt".
  const std::pair<std::function<void(LocalVaultRow&)>, std::string_view> cases[] = {
      {[](auto& row) { row.displayNameNonce.reset(); }, "display name"},
      {[](auto& row) { row.encryptedDek = "?"; }, "wrapped key"},
      {[](auto& row) { row.dekNonce = to_base64(Bytes(11)); }, "key nonce"},
      {[](auto& row) { row.kdfSalt = ""; }, "key derivation"},
      {[](auto& row) { row.kdfSalt = to_base64(Bytes(15)); }, "salt"},
      {[](auto& row) { row.kdfMemoryKib = 4294967296; }, "memory cost"},
      {[](auto& row) { row.kdfParallelism = -1; }, "parallelism"},
      {[](auto& row) { row.dekVersion = 2147483648; }, "key version"},
      {[](auto& row) { row.recoveryNonce = to_base64(Bytes(16)); }, "recovery nonce"},
  };
  for (auto& [spoil, name] : cases) {
    in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) -> CacheResult<void> {
      TRY(db.run("test", "DELETE FROM local_vault"));
      TRY(store_local_vault(db, keys, vault("v")));
      auto row = TRY(read_row<LocalVaultRow>(db, keys, "test", "v")).value();
      // The spoiled row is written back through write_row(), which signs it again. Changed by
      // plain SQL, it would fail its MAC check, and the message about the column wouldn't appear.
      spoil(row);
      return write_row(db, keys, "test", row);
    });
    EXPECT_EQ(read().error().detail, "Local vault record has an invalid " + std::string(name));
  }
}

TEST_F(LocalVaultRows, ListEachAccountOnceAndAllowOnlyTwo) {
  run(connection_,
      "INSERT INTO sync_queue (cacheOwnerUserId, operation, entityType, entityId, createdAt) "
      "VALUES ('a', 'update', 'host', 'h', 1)");
  run(connection_, "INSERT INTO cache_metadata VALUES ('personal_sync_mode:a', 'device')");
  in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) -> CacheResult<void> {
    // "a" has rows in several tables, among them the remembered sessions, the offline sessions and
    // the registry, but must be listed once. The last argument names the account that is to be
    // marked as active.
    auto accounts = TRY(list_accounts(db, keys, "a"));
    EXPECT_EQ(accounts.size(), 2u);
    EXPECT_THAT(record::to_text(accounts[0]),
                testing::StartsWith(R"({"userId":"a","profile":{"email":"a@b.c","name":null,"image":null},)"
                                    R"("serverMode":"cloud","authOrigin":"https://server",)"));
    EXPECT_TRUE(accounts[0].isActive);
    EXPECT_EQ(accounts[0].pendingChanges, 1);
    EXPECT_EQ(accounts[0].personalSyncMode, "device");
    EXPECT_EQ(accounts[1].serverMode, "local");
    EXPECT_EQ(accounts[1].profile->name, "Mine");
    // Both places are taken, so a new account is refused. "v" already has one of them and may keep
    // it.
    EXPECT_FALSE(TRY(account_slot_available(db, keys, "new")));
    EXPECT_TRUE(TRY(account_slot_available(db, keys, "v")));
    EXPECT_EQ(TRY(lookup_account_slot_owner(db, keys, "a")).origin, origin);
    EXPECT_EQ(TRY(lookup_account_slot_owner(db, keys, "v")).kind, AccountSlotOwner::Kind::Local);
    return {};
  });
}

TEST_F(LocalVaultRows, AreDeletedWithTheirAccountAndNoOthers) {
  // Of these keys, dek_floor:a and team_chain_pin:a:t have the id right after the first colon. The
  // others merely resemble that: x:ab goes on after the "a", x:y:a has it one part later, and kt_a
  // has no colon. They must outlast the deletion of "a".
  run(connection_,
      "INSERT INTO cache_metadata VALUES ('dek_floor:a', '1'), ('team_chain_pin:a:t', ''), "
      "('x:ab', ''), ('x:y:a', ''), ('kt_a', '')");
  in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) -> CacheResult<void> {
    EXPECT_EQ(TRY(decide_wipe_scope(db, "a", false)), WipeScope::NamedAccountOnly);
    EXPECT_EQ(TRY(decide_wipe_scope(db, std::nullopt, false)), WipeScope::NothingNamed);
    TRY(delete_account_rows(db, "a"));
    EXPECT_EQ(TRY(list_accounts(db, keys)).size(), 1u);
    // With "a" gone, "v" is the last account, so the whole cache can go with it. While both were
    // there, naming one limited the wipe to its rows.
    EXPECT_EQ(TRY(decide_wipe_scope(db, "v", false)), WipeScope::WholeCache);
    EXPECT_EQ(TRY(decide_wipe_scope(db, "v", true)), WipeScope::NamedAccountOnly);
    return {};
  });
  EXPECT_EQ(ask<std::string>(connection_,
                             "SELECT group_concat(key) FROM (SELECT key FROM cache_metadata "
                             "WHERE value = '' ORDER BY key)"),
            "kt_a,x:ab,x:y:a");
}

TEST_F(LocalVaultRows, AreDeletedAfterAnUpgradeOnlyWithTheirOwnKey) {
  auto data_key = crypto::Key32::random();
  auto finish = [&](const crypto::Key32& key) {
    auto refusal = in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) {
      return finish_local_upgrade(db, keys, "v", key);
    });
    return refusal ? refusal->reason : "";
  };
  // Gives the vault a private signing key that is encrypted with data_key. That lets the upgrade
  // recognize data_key as the vault's own, which the placeholder {"s", "n"} wouldn't.
  in(connection_, [&](Database& db, const crypto::DeviceKeys& keys) -> CacheResult<void> {
    auto own = TRY(read_local_vault(db, keys, "v")).value();
    auto pair = crypto::generate_signing_key(data_key);
    own.signingKey = {pair.encrypted_private_key, pair.private_key_nonce};
    return update_local_vault(db, keys, own);
  });
  // Even the right key is refused until the registry knows the account. Otherwise the local vault
  // would be deleted with no server account recorded in its place.
  EXPECT_EQ(finish(data_key), "Record the account with its server first");
  record("v");
  EXPECT_EQ(finish(crypto::Key32::random()), "The open vault is not this local account's");
  EXPECT_EQ(finish(data_key), "");
  EXPECT_FALSE(test::must(read()));
}

}  // namespace
}  // namespace vostel::account
