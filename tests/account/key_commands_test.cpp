/*
 * Runs the key manager's commands by name and checks their answers, their error texts and the
 * session they leave in the shared state. Each test is one sequence: a wrapped key that a command
 * returns becomes encryption data, goes into server_data and is offered at the next sign-in. The
 * web server answers from server_data, so a test has to replace it after each new password, or the
 * current password would be checked against the old wrapping. Commands that ask the server also
 * need record_server first, which stores the account's address and token.
 */
#include <fmt/format.h>
#include <gmock/gmock.h>

#include <numeric>

#include "account/session_key.h"
#include "account/store/local_vault_rows.h"
#include "crypto/entry_seal.h"
#include "key_commands.h"

namespace vostel::account {
namespace {

using testing::StartsWith;

// The bytes 0, 1, 2 up to 31. The sign-in test uses them as a fixed export key, which opens the
// fixed encryptedDek there.
crypto::Key32 counting() {
  // Needs no initial value, because iota writes all 32 elements before they are read.
  std::array<uint8_t, 32> bytes;
  std::iota(bytes.begin(), bytes.end(), 0);
  return crypto::Key32(std::move(bytes));
}
// One byte repeated 32 times, to name an expected data key in short form.
crypto::Key32 filled(uint8_t byte) {
  std::array<uint8_t, 32> bytes;
  bytes.fill(byte);
  return crypto::Key32(std::move(bytes));
}
// 32 random bytes in the unpadded URL form of base64 that the commands take for export keys. A
// second call gives another key, which then serves as a wrong one.
json::string new_export_key() { return json::string(to_base64(random_bytes(32), Base64::url_unpadded)); }

// Opens a fixed wrapped key rather than one wrapped by the test itself, so a change made to
// wrapping and unwrapping alike would still be noticed here.
TEST_F(KeyManager, SignsInWithAnExportKey) {
  json::object data{{"encryptedDek", "ADMP+FBh2ViuWRn9RJVAg1azQc3bBwoinKnVn7PjRqlR0FvqLt7TMnEOvQGrf9vn"},
                    {"dekNonce", "AAECAwQFBgcICQoL"},
                    {"argon2Salt", ""},
                    {"argon2Params", {{"memoryKb", 0}, {"iterations", 0}, {"parallelism", 0}}},
                    {"dekVersion", 3}};
  // The request that succeeds. The refusals below are copies of it with one member replaced.
  json::object login{
      {"exportKey", to_base64(counting(), Base64::url_unpadded)}, {"encryptionData", data}, {"userId", "u1"}};
  EXPECT_EQ(error_of("km_get_user_id"), "Not logged in");
  EXPECT_EQ(call("km_login_with_export_key", login), nullptr);
  // Compares the opened key itself, as a sign-in that merely succeeds would not show which key the
  // session got.
  EXPECT_EQ(state.session()->data_key, filled(0x42));
  EXPECT_EQ(call("km_get_user_id"), "u1");
  EXPECT_EQ(call("km_get_dek_version"), 3);

  // Each row replaces one member of the good request. User u2 and vault key 4 leave the export
  // key, nonce and wrapped bytes as they were and still fail to decrypt, so the user id and the
  // number both take part in unwrapping. Number 2 gets its own text: the sign-in above used 3 on
  // this device, and a lower one is refused.
  struct {
    std::string_view key;
    json::value value;
    std::string error;
  } refusals[] = {
      {"userId", "u2", "Decryption failed. The password may be incorrect."},
      {"userId", "a|b", "Encryption failed."},
      {"exportKey", new_export_key(), "Decryption failed. The password may be incorrect."},
      {"exportKey", "AAAA=", "Base64 decoding failed: not canonical base64"},
      {"exportKey", "AAAA", "exportKey too short (got 3 bytes, expected >= 32)"},
      {"dekNonce", "AAAA", "Invalid nonce: DEK nonce must be 12 bytes"},
      {"encryptedDek", "AAA", "Base64 decoding failed: not canonical base64"},
      {"dekVersion", 4, "Decryption failed. The password may be incorrect."},
      {"dekVersion", 2,
       "The server offered vault key v2, but this device already uses v3. An older vault key is not opened "
       "again."},
  };
  for (auto& [key, value, error] : refusals) {
    // Starts from the good request each time, so that changes don't add up. The member is replaced
    // at the top level if it is there, as exportKey and userId are, and otherwise inside
    // encryptionData.
    auto changed = login;
    (changed.contains(key) ? changed : changed["encryptionData"].as_object())[key] = value;
    EXPECT_EQ(error_of("km_login_with_export_key", changed), error) << key;
  }
  EXPECT_EQ(call("km_get_user_id"), "u1") << "a refused sign-in ended the session";

  call("km_logout");
  EXPECT_EQ(call("km_is_logged_in"), false);
  EXPECT_EQ(error_of("km_get_dek_version"), "Not logged in");
  // Signing out with no session left is accepted as well.
  call("km_logout");
}

/// From the first password to a new one after the old one was lost.
TEST_F(KeyManager, RecoversAnAccountWhenItsPasswordIsLost) {
  // The flow id ties the steps together: export keys and recovered keys wait under it until a
  // later command names it.
  json::object flow{{"flowId", "f"}, {"userId", "u1"}};
  auto with = [&](json::object more) {
    more.insert(flow.begin(), flow.end());
    return more;
  };
  auto old_key = new_export_key();
  call("pending_export_key_store", {{"flowId", "f"}, {"exportKey", old_key}});
  // Set-up uses the waiting export key but leaves it in place, as the sign-in after it needs it
  // too. That sign-in takes it, so the same request fails when repeated.
  auto wrapped = call("km_setup_encryption_with_pending_export_key", with({{"dekVersion", 1}}));
  // The wrapped key is 16 bytes longer than the 32 bytes of the data key.
  EXPECT_EQ(wrapped.at("encryptedDek").as_array().size(), 48u);
  server_data = as_encryption_data(wrapped, 1);
  call("km_login_with_pending_export_key", with({{"encryptionData", server_data}}));
  EXPECT_EQ(error_of("km_login_with_pending_export_key", with({{"encryptionData", server_data}})),
            "Pending exportKey not found for flow f");
  // Cloned, because the session that holds the key ends at the sign-out below, while the end of
  // the test still compares with it.
  auto data_key = state.session()->data_key.clone();

  // The new password needn't be typed again, but only once, and only while the server still has it.
  EXPECT_THAT(error_of("km_generate_recovery_key", {{"current", {{"exportKey", old_key}}}}),
              StartsWith("Your password could not be checked."));
  // Until now the account had no recorded server, so even the right export key could not be
  // checked. From here on the server can be asked, and a refusal means that the key is missing or
  // wrong.
  record_server();
  auto recovery = call("km_generate_recovery_key", {{"setupFlowId", "f"}});
  // Shows that naming the flow does not skip the server: its encryption data was requested with
  // the token that record_server stored.
  EXPECT_EQ(asked, "Bearer token /api/account/encryption");
  EXPECT_EQ(error_of("km_generate_recovery_key", {{"setupFlowId", "f"}}),
            "Confirm your password to create your recovery key");
  // A missing current key and a wrong one give the same text.
  std::string not_confirmed = "Your password could not be confirmed";
  EXPECT_EQ(error_of("km_generate_recovery_key"), not_confirmed);
  EXPECT_EQ(error_of("km_generate_recovery_key", {{"current", {{"exportKey", new_export_key()}}}}),
            not_confirmed);

  json::object proof{{"purpose", "complete-recovery"}, {"challenge", std::string(43, 'c')}};
  // Kept to compare with the proof made after recovery, when no session is open.
  auto signed_in_proof = call("km_sign_recovery_proof", with(proof));
  call("km_logout");

  // The password is lost.
  EXPECT_EQ(error_of("km_sign_recovery_proof_pending", with(proof)), "No recovered vault key for flow f");
  call("km_recover_dek_into_pending", {{"flowId", "f"},
                                       {"recoveryKeyMnemonic", recovery.at("recovery_key_mnemonic")},
                                       {"recoveryBlob", recovery.at("recovery_blob")},
                                       {"recoveryNonce", recovery.at("recovery_nonce")}});
  // The same request gives the same proof, so the recovery words have brought back the same key.
  // It waits under the flow, without a session.
  EXPECT_EQ(call("km_sign_recovery_proof_pending", with(proof)), signed_in_proof);
  call("pending_export_key_store", {{"flowId", "f"}, {"exportKey", new_export_key()}});
  // Needs both things that wait under the flow: the recovered data key and the new export key. The
  // number stays 1, as the data key is the same and only its wrapping is new.
  server_data =
      as_encryption_data(call("km_rewrap_dek_with_pending_export_key", with({{"dekVersion", 1}})), 1);
  call("km_login_with_pending_export_key", with({{"encryptionData", server_data}}));
  EXPECT_EQ(state.session()->data_key, data_key);
  // The server now holds the wrapping made with the new export key, which the old one no longer
  // opens.
  EXPECT_EQ(error_of("km_generate_recovery_key", {{"current", {{"exportKey", old_key}}}}), not_confirmed);
}

// Changing the password needs an open session and a current export key that opens what the server
// holds at that moment. The command returns the new wrapping, and the test puts it on the server.
TEST_F(KeyManager, ChangesThePasswordOnlyWithTheCurrentOne) {
  // A self-hosted address with a path and a final slash. The request below goes to
  // /vostel/api/account/encryption, so the path is kept and the slash is not doubled.
  record_server(server.url() + "/vostel/");
  auto old_key = new_export_key(), new_key = new_export_key();
  json::object change{{"newExportKey", new_key}, {"current", {{"exportKey", old_key}}}};
  EXPECT_EQ(error_of("km_rewrap_dek_with_export_key", change), "Not logged in");

  auto data_key = crypto::Key32::random();
  // Wrapped for user u1 and number 1. The sign-in must name the same two, or unwrapping fails.
  auto sealed = must(wrap_dek_with_export_key(data_key, must(crypto::read_export_key(old_key)), "u1", 1));
  server_data = as_encryption_data(record::to_json(sealed), 1);
  call("km_login_with_export_key",
       {{"exportKey", old_key}, {"encryptionData", server_data}, {"userId", "u1"}});

  // The server still holds the wrapping made with old_key here, so old_key counts as the current
  // one.
  auto wrapped = call("km_rewrap_dek_with_export_key", change);
  EXPECT_EQ(asked, "Bearer token /vostel/api/account/encryption");
  server_data = as_encryption_data(wrapped, 1);
  call("km_login_with_export_key",
       {{"exportKey", new_key}, {"encryptionData", server_data}, {"userId", "u1"}});
  EXPECT_EQ(state.session()->data_key, data_key);
  // The same request again: its current key is still old_key, which does not open the new
  // wrapping.
  EXPECT_EQ(error_of("km_rewrap_dek_with_export_key", change), "Your password could not be confirmed");
  // Null makes the server answer 500. The error then says that the password could not be checked,
  // not that it is wrong.
  server_data = nullptr;
  EXPECT_EQ(error_of("km_rewrap_dek_with_export_key", change),
            "Your password could not be checked. Please try again; confirming it needs the server.");
}

// Signing in to an account removes the local vault with the same user id once the account has a
// recorded server and the data keys are equal. Each sign-in below changes one of these conditions.
TEST_F(KeyManager, DropsALocalVaultOnlyWhenItsServerHasTheSameKey) {
  auto data_key = crypto::Key32::random();
  auto signing = crypto::generate_signing_key(data_key);
  run(cache.use([&](cache::Database& db, const crypto::DeviceKeys& keys) {
    // Everything sealed in this row is sealed with data_key, which the first and last sign-ins use
    // as well.
    return account::store_local_vault(
        db, keys,
        {.userId = "u1",
         .protection = crypto::DeviceLock{crypto::seal(data_key, data_key, "")},
         .dekVersion = 1,
         .recovery = crypto::seal(data_key, data_key, ""),
         .signingPublicKey = signing.public_key,
         .signingKey = {signing.encrypted_private_key, signing.private_key_nonce}});
  })).value();
  // Reads the database anew at each call. The value() on the result keeps a failed read from
  // passing for a missing vault.
  auto has_vault = [&] {
    return run(cache.use([](cache::Database& db, const crypto::DeviceKeys& keys) {
             return account::read_local_vault(db, keys, "u1");
           }))
        .value()
        .has_value();
  };
  sign_in("u1", data_key);
  EXPECT_TRUE(has_vault()) << "the account has no server yet";
  record_server();
  sign_in("u1", crypto::Key32::random());
  EXPECT_TRUE(has_vault()) << "the server holds another key";
  sign_in("u1", data_key);
  EXPECT_FALSE(has_vault());
}

// A remembered session consists of the record that the command returns and a key in the keychain.
// Both are needed to get the data key back.
TEST_F(KeyManager, OpensARememberedSessionWithoutThePassword) {
  EXPECT_EQ(error_of("sek_store_session", {{"userId", "u1"}}),
            "Cannot store SEK session: User not logged in");
  auto data_key = crypto::Key32::random();
  // 7 rather than the default 1, so that the check below shows the number comes from the session.
  sign_in("u1", data_key, 7);
  record_server();

  auto remember = [&] {
    return must(record::from_json<SekSession>(call("sek_store_session", {{"userId", "u1"}})));
  };
  // Opens the record with the keychain and the account's slot in the cache, without using the open
  // session.
  auto load = [&](const SekSession& session) {
    return run(sek_load_session(keychain, "u1", run(read_account_slot(cache, "u1")).value(), session));
  };
  // The second call replaces the key in the keychain. The first record can therefore no longer be
  // decrypted, while the second one opens.
  auto first = remember(), second = remember();
  EXPECT_EQ(second.dekVersion, 7);
  EXPECT_EQ(must(load(second)), data_key);
  EXPECT_EQ(load(first).error().text, "Decryption failed. The password may be incorrect.");

  EXPECT_THAT(error_of("sek_disable_auto_unlock", {{"userId", "u2"}}), StartsWith("Account mismatch"));
  secrets.failure = platform::SecretStoreError{platform::SecretStoreError::Kind::unavailable, "locked"};
  EXPECT_EQ(error_of("sek_disable_auto_unlock", {{"userId", "u1"}}),
            "Automatic unlock could not be turned off: Your desktop's keyring is locked, not running or has "
            "denied access.");
  // Has to come before loading, which reads the keychain too. That the session still opens shows
  // that the failed attempt deleted nothing.
  secrets.failure.reset();
  EXPECT_EQ(must(load(second)), data_key);
  call("sek_disable_auto_unlock", {{"userId", "u1"}});
  EXPECT_EQ(load(second).error().text, "SEK not found in keychain");
  // Turning automatic unlock off deletes the key but leaves the user signed in, whereas
  // sek_clear_session also ends the session.
  EXPECT_TRUE(state.session());
  call("sek_clear_session", {{"userId", "u1"}});
  EXPECT_FALSE(state.session());
}

TEST_F(KeyManager, CreatesTheAccountsKeysAndSignsWithThem) {
  EXPECT_EQ(error_of("km_generate_signing_keypair"), "DEK not loaded. Please login first.");
  sign_in("u1", crypto::Key32::random());
  // Filler values at first. They don't matter while there is no signing key, as that is reported
  // first. Once there is one, the same request fails at decryption instead.
  json::object list{
      {"userId", "u1"}, {"encryptedX25519PrivateKey", "AAAA"}, {"x25519PrivateKeyNonce", "AAAA"}};
  EXPECT_EQ(error_of("km_signed_key_list", list),
            "Signing key not loaded. User may not have a signing key yet.");
  // Without a signing key this command still answers, with a null signature in place of an error.
  EXPECT_EQ(call("km_bound_recovery_proof_public_key", {{"userId", "u1"}}).at("signature"), nullptr);

  for (auto command : {"km_generate_signing_keypair", "km_generate_x25519_keypair"})
    EXPECT_THAT(error_of(command, {{"expectedUserId", "u2"}}), StartsWith("Account mismatch")) << command;
  auto signing = call("km_generate_signing_keypair", {{"expectedUserId", "u1"}});
  auto exchange = call("km_generate_x25519_keypair");
  EXPECT_EQ(error_of("km_signed_key_list", list), "Decryption failed. The password may be incorrect.");
  // The request carries only the encrypted private key, so the public key checked below does not
  // come from the caller.
  list["encryptedX25519PrivateKey"] = exchange.at("encrypted_private_key");
  list["x25519PrivateKeyNonce"] = exchange.at("private_key_nonce");
  // The data is JSON text inside a string and has to be parsed a second time.
  auto data = json::parse(call("km_signed_key_list", list).at("data").as_string());
  EXPECT_EQ(data.at("signingPublicKey"), signing.at("public_key"));
  EXPECT_EQ(data.at("x25519PublicKey"), exchange.at("public_key"));

  json::object stored{{"encryptedSigningKey", signing.at("encrypted_private_key")},
                      {"signingKeyNonce", signing.at("private_key_nonce")},
                      {"signingPublicKey", signing.at("public_key")}};
  call("km_set_signing_key", stored);
  // Only the public key is exchanged now: the private key still opens but does not fit it.
  stored["signingPublicKey"] = exchange.at("public_key");
  EXPECT_EQ(error_of("km_set_signing_key", stored), "Signing key does not match the account's public key");
  // This private key was sealed with another nonce than the one in the request, so it does not
  // open at all, and the error differs from the one above.
  stored["encryptedSigningKey"] = exchange.at("encrypted_private_key");
  EXPECT_EQ(error_of("km_set_signing_key", stored), "Signing key does not belong to this vault");

  crypto::EntryToSign entry{"e1", "u1", "1", "AA==", "AA==", "AA==", "AA==", "e1"};
  auto signature = call("km_sign_entry", record::to_json(entry).as_object());
  // Verified with the public key alone, outside the key manager.
  EXPECT_TRUE(crypto::is_signed_by(signing.at("public_key").as_string(), entry, signature.as_string()));
}

}  // namespace
}  // namespace vostel::account
