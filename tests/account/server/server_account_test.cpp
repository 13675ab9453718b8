/*
 * Exercises server accounts through a complete backend: recording them, attesting the device,
 * exporting a backup, opening offline and upgrading a local vault. The fixture plays both the
 * page, by feeding one command's reply into the next, and the server, which accepts a single
 * token. Tests of a signed-in account first put that token into the credential store, then sign
 * in, and then record the account where needed. Restarts separate what the backend has stored from
 * what it only held in memory.
 */
#include <gtest/gtest.h>

#include "account/store/keychain.h"
#include "app/environment.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "crypto/key_pairs.h"
#include "crypto/labels.h"
#include "crypto/offline_permit.h"
#include "support/backend.h"
#include "support/must.h"
#include "support/silent_secrets.h"
#include "support/web_server.h"

/// Accounts of a server, as used by pages and a small test server.
namespace vostel {
namespace {

using test::must;

const std::string user = "u1";
const std::string export_key(43, 'A');  // 32 zero bytes

struct ServerAccount : testing::Test {
  // The backend needs the certificate of this server, so the server is declared first; it also
  // outlives the backend.
  test::WebServer server{[this](auto& request) { return answer(request); }};
  test::Backend backend{server.certificate()};
  // Plays the server's key for signing offline permits; `keep_session_of` stores its public half
  // on the device.
  crypto::SigningKey permits{crypto::Key32::random()};
  json::object encryption;  ///< the data key as the server stores it

  test::WebServer::Answer answer(const test::WebServer::Request& request) {
    // The token is checked before the path, so a request without it gets 401 even for an unknown
    // path.
    if (request["Authorization"] != "Bearer token") return {401, ""};
    if (request.target == "/api/account/encryption") return {200, json::serialize(encryption)};
    if (request.target == "/api/devices/challenge") return {200, R"({"challenge":"c-1"})"};
    if (request.target != "/api/devices/attest") return {404, ""};
    auto proof = json::parse(request.body);
    auto bytes = [&](std::string_view key) { return *from_base64(proof.at(key).as_string()); };
    crypto::PublicKey device;
    std::ranges::copy(bytes("publicKey"), device.begin());
    // The device has to sign the label followed directly by the challenge that was served above. A
    // signature over "c-1" alone would get 403.
    auto message = std::string(crypto::label::device_attestation) + "c-1";
    return {crypto::verify(bytes("signature"), as_bytes(message), device) ? 201u : 403u, R"({"device":7})"};
  }

  /// Stores what a sign-in to the server leaves in the credential store.
  void keep_session_of(const std::string& user_id) {
    // Opens the backend's own secret store under the backend's credential name, so the backend
    // finds the entry as if it had written it.
    account::Keychain keychain(backend.secrets(), app::credential_name("com.corvane.vostel"));
    must(keychain.change([&](account::UnifiedVault& vault) -> Result<void> {
      auto& entry = vault.servers[server.url()][user_id];
      entry.token = SecureString("token");
      entry.permit_key = SecureString(to_base64(permits.public_key()));
      return {};
    }));
  }

  // Stores an export key, has the backend wrap a new data key with it, keeps the result as the
  // server would, and logs in with that. The three calls find the export key by its flow id "f",
  // so the id must be the same in each.
  void sign_in() {
    json::value flow{{"flowId", "f"}, {"exportKey", export_key}, {"userId", user}, {"dekVersion", 1}};
    backend.call("pending_export_key_store", flow);
    auto wrapped = backend.call("km_setup_encryption_with_pending_export_key", flow);
    auto as_base64 = [&](std::string_view key) {
      // The reply carries bytes in the form of the record format, while the login expects base64.
      return to_base64(must(record::from_json<Bytes>(wrapped.at(key))));
    };
    encryption = {{"encryptedDek", as_base64("encryptedDek")},
                  {"dekNonce", as_base64("dekNonce")},
                  {"argon2Salt", as_base64("argon2Salt")},
                  {"argon2Params", wrapped.at("argon2Params")},
                  {"dekVersion", 1}};
    backend.call("km_login_with_pending_export_key",
                 {{"flowId", "f"}, {"userId", user}, {"encryptionData", encryption}});
  }

  json::value record_of(const std::string& user_id, std::string auth_url) {
    return {{"userId", user_id},
            {"authUrl", auth_url},
            {"serverMode", "standalone"},
            {"selfHostedUrl", auth_url},
            {"profile", {{"email", "a@b.c"}, {"signInMethod", "email"}}}};
  }
};

TEST_F(ServerAccount, IsRecordedOnlyWithItsOwnServer) {
  keep_session_of(user);
  sign_in();
  // The credential store holds this user's entry under the test server's origin, so another
  // address conflicts with it.
  EXPECT_EQ(backend.error_of("accounts_record", record_of(user, "https://example.org")),
            "This account is saved on this device for a different server");
  EXPECT_EQ(backend.error_of("accounts_record", record_of("u2", server.url())),
            "Only the signed-in account can be recorded");
  // The slash at the end is dropped: the list below shows the plain origin.
  backend.call("accounts_record", record_of(user, server.url() + "/"));
  auto listed = backend.call("accounts_list").at(0);
  EXPECT_EQ(listed.at("authOrigin"), json::value(server.url()));
  EXPECT_EQ(listed.at("profile").at("signInMethod"), "email");

  auto recovery = backend.call("km_generate_recovery_key", {{"setupFlowId", "f"}});
  // 23 spaces separate 24 words.
  EXPECT_EQ(std::ranges::count(recovery.at("recovery_key_mnemonic").as_string(), ' '), 23);

  auto attest = [&](std::string url) -> json::value { return {{"server", url}, {"expectedUserId", user}}; };
  // The extra slashes do no harm here either. The status 201 comes from the test server and shows
  // that the signature was verified.
  EXPECT_EQ(backend.call("device_attest", attest(server.url() + "//")),
            (json::value{{"status", 201}, {"body", {{"device", 7}}}}));
  EXPECT_EQ(backend.error_of("device_attest", attest("https://example.org")),
            "Not a server of the signed-in account");
}

// A backup requires the account's current secret, even if this device remembers the session.
TEST_F(ServerAccount, RequiresItsSecretForABackup) {
  keep_session_of(user);
  sign_in();
  backend.call("accounts_record", record_of(user, server.url()));
  auto input = [&](std::string key) -> json::value {
    return {{"input",
             {{"expectedUserId", user},
              {"account", {{"kind", "cloud"}, {"exportKey", key}}},
              {"password", "open sesame"},
              {"entries", json::array()}}}};
  };
  // With the right key even an empty list of entries can be exported, so the failure below is due
  // to the key alone.
  EXPECT_EQ(backend.call("vault_backup_export", input(export_key)).at("count"), 0);
  // In base64 'E' is 4, or 000100. The last of 43 characters carries four bits of data and two
  // unused ones, so the data here is 0001: a well-formed key of 32 bytes that differs from the
  // right one in one bit.
  EXPECT_NE(backend.error_of("vault_backup_export", input(std::string(42, 'A') + "E")), "");
}

TEST_F(ServerAccount, OpensOfflineOnlyWithAValidPermit) {
  keep_session_of(user);
  sign_in();
  // The reply, completed with the user id and a time, is the record that the cache keeps for
  // restoring the session after the restart.
  auto remembered = backend.call("sek_store_session", {{"userId", user}}).as_object();
  remembered["userId"] = user;
  remembered["createdAt"] = 1;
  backend.call("cache_store_remembered_session", remembered);

  // Builds a consistent snapshot and permit in which only the signer and the expiry vary, so each
  // refusal below has a single cause.
  auto store = [&](const crypto::SigningKey& signer, int64_t expires_at) {
    crypto::OfflinePermitRecord permit{
        .version = 1,
        .algorithm = "ed25519",
        .userId = user,
        .deviceId = std::string(backend.call("cache_get_device_id").as_string()),
        .sessionId = "s",
        .issuedAt = 1,
        .expiresAt = expires_at,
        .dekVersion = 1,
        .signingPublicKey = to_base64(signer.public_key()),
    };
    // Signed last, because the signature covers the fields set above.
    permit.signature = to_base64(signer.sign(crypto::permit_signed_bytes(permit)));
    encryption["signingPublicKey"] = nullptr;
    json::value snapshot{
        {"version", 1},
        {"userId", user},
        {"email", "a@b.c"},
        {"createdAt", 1},
        {"lastRefreshedAt", 2},
        {"expiresAt", expires_at},
        {"betterAuthSession", {{"session", {{"token", "secret"}, {"expiresAt", 3}}}}},
        {"encryptionData", encryption},
        {"status", {{"needsRecovery", false}, {"needsSetup", false}, {"setupDekVersion", 1}}},
        {"offlinePermit", record::to_json(permit)},
    };
    // The email differs from the snapshot's in case and by a space, and is still accepted; the
    // lookup below varies it in another way.
    return backend.begin("cache_store_offline_session", {{"userId", user},
                                                         {"email", " A@b.c"},
                                                         {"displayName", "A"},
                                                         {"snapshotJson", json::serialize(snapshot)},
                                                         {"expiresAt", expires_at},
                                                         {"lastRefreshedAt", 2},
                                                         {"createdAt", 1}});
  };
  // One hour ahead, in milliseconds.
  int64_t later = now_ms() + 3'600'000;
  // This permit is correctly signed by the key it names, but that isn't the key stored on the
  // device at sign-in.
  EXPECT_EQ(backend.wait(store(crypto::SigningKey(crypto::Key32::random()), later)).error().text,
            "Cache corruption detected. Please clear cache and re-sync.");
  // The right signer, but expired by a millisecond.
  EXPECT_EQ(backend.wait(store(permits, now_ms() - 1)).error().text, "Cache is in an invalid state.");
  EXPECT_TRUE(backend.wait(store(permits, later)));
  EXPECT_EQ(backend.call("cache_lookup_user_id_by_email", {{"email", "a@B.c "}}), json::value(user));

  backend.restart();
  auto restored = backend.call("cache_try_restore_local_session");
  EXPECT_EQ(restored.at("reason"), nullptr);
  EXPECT_EQ(restored.at("userId"), json::value(user));
  // The session token inside the snapshot must not come back to the page.
  EXPECT_EQ(std::string(restored.at("snapshotJson").as_string()).find("secret"), std::string::npos);
  EXPECT_EQ(backend.call("km_get_user_id"), json::value(user));
  EXPECT_EQ(backend.call("cache_get_local_startup_state").at("activeUserId"), json::value(user));
  EXPECT_EQ(backend.call("cache_try_restore_local_session_for_user", {{"userId", "u2"}}).at("reason"),
            "another_account_unlocked");

  // After the deletion, a restart finds nothing to restore, although the same steps worked above.
  backend.call("cache_delete_offline_session", {{"userId", user}});
  backend.restart();
  EXPECT_EQ(backend.call("cache_try_restore_local_session").at("reason"), "no_offline_session");
}

TEST_F(ServerAccount, ReplacesALocalVaultWithTheSameDataKey) {
  std::string id(backend.call("km_local_vault_create", {{"input", json::object()}}).at("userId").as_string());
  keep_session_of(id);
  // The entry was written past the running backend. After the restart the backend starts from its
  // stores, and the vault is unlocked again.
  backend.restart();
  backend.call("km_local_vault_unlock", {{"input", {{"userId", id}}}});
  backend.call("sek_store_session", {{"userId", id}});

  // One set of arguments serves several commands; only the version varies.
  auto flow = [&](int version) -> json::value {
    return {{"userId", id},
            {"flowId", "f"},
            {"exportKey", export_key},
            {"password", ""},
            {"dekVersion", version}};
  };
  auto authorize = [&] {
    backend.call("pending_export_key_store", flow(1));
    backend.call("km_local_vault_authorize_upgrade", flow(1));
  };
  // A pending export key alone isn't enough: without the authorization, preparing is refused.
  backend.call("pending_export_key_store", flow(1));
  EXPECT_EQ(backend.error_of("km_local_vault_prepare_upgrade", flow(1)),
            "Confirm this account's password to turn it into a cloud account");
  // If the sealed key had another version than the server is told, the user would be locked out.
  authorize();
  EXPECT_EQ(backend.error_of("km_local_vault_prepare_upgrade", flow(2)),
            "The key of this vault has version 1, not 2");
  // Authorizes anew after the failed attempt, before preparing with the right version.
  authorize();
  auto bundle = backend.call("km_local_vault_prepare_upgrade", flow(1));
  // Asks about the very key and nonce that were prepared, so with version 2 only the version can
  // cause the mismatch.
  auto matches = [&](int version) {
    auto question = flow(version).as_object();
    for (auto key : {"encryptedDek", "dekNonce"})
      question[key] = to_base64(must(record::from_json<Bytes>(bundle.at("encryption").at(key))));
    return backend.call("km_local_vault_server_matches", question);
  };
  EXPECT_EQ(matches(1), true);
  EXPECT_EQ(matches(2), false);

  json::value account{{"userId", id}};
  EXPECT_EQ(backend.error_of("km_local_vault_finish_upgrade", account),
            "Record the account with its server first");
  backend.call("accounts_record", record_of(id, server.url()));
  // While this object exists, the credential store doesn't answer, which holds the finish command
  // in the middle of its work.
  std::optional<test::SilentSecrets> silent(backend.secrets());
  auto finished = backend.begin("km_local_vault_finish_upgrade", account);
  // Makes sure that the command has reached the store; otherwise the next call might merely have
  // overtaken it.
  silent->wait_for_call();
  EXPECT_EQ(backend.call("km_get_user_id"), json::value(id));  // locking the vault doesn't wait either
  silent.reset();
  EXPECT_TRUE(backend.wait(finished));
  // Finishing a second time succeeds, so the step can be repeated.
  backend.call("km_local_vault_finish_upgrade", account);
  backend.call("km_logout");
  // After the upgrade the vault can't be opened locally any more, even though it began as a local
  // one.
  EXPECT_EQ(backend.error_of("km_local_vault_unlock", {{"input", account}}),
            "This account now has a server. Sign in to it there to open its vault.");
  EXPECT_EQ(backend.call("accounts_list").at(0).at("serverMode"), "standalone");
}

}  // namespace
}  // namespace vostel
