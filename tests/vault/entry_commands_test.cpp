/*
 * Tests the commands that seal an entry for the signed-in account and that decrypt its settings. A
 * test signs in with a random key, seals a payload by command, and then either opens the result
 * with the crypto functions directly or hands it back to the decrypting command. Spoiled arguments
 * and records must be refused with the message for the step that failed. The account a request
 * expects has to be the one signed in.
 */
#include <gmock/gmock.h>

#include "../account/key_commands.h"
#include "crypto/entry_seal.h"
#include "vault/command_groups.h"

namespace vostel::vault {
namespace {

class OwnEntries : public account::KeyManager {
 protected:
  OwnEntries() { add_entry_commands(commands); }
};

TEST_F(OwnEntries, AreSealedForTheAccountAndWorkspace) {
  auto data_key = crypto::Key32::random();
  sign_in("u1", data_key);
  // Lays the given changes over a valid request, so a case names just what differs from it.
  auto create = [&](json::object changes) {
    json::object arguments{
        {"payloadJson", R"({"type":"identity"})"}, {"entryId", "e1"}, {"expectedUserId", "u1"}};
    for (auto& [key, value] : changes) arguments[key] = value;
    return arguments;
  };
  auto entry = call("km_create_vault_entry", create({{"personalWorkspaceId", "w_1"}}));
  auto bound_to = std::string(entry.at("payloadAad").as_string());
  EXPECT_EQ(bound_to, "user_id:u1|entry_id:e1|type:identity|version:1|personal_workspace_id:w_1");
  auto sealed = [&](const char* bytes, const char* nonce) {
    return crypto::from_text(
               {std::string(entry.at(bytes).as_string()), std::string(entry.at(nonce).as_string())})
        .value();
  };
  // Opened without the commands, from the returned fields, the binding and the account's key. This
  // shows that the payload really is bound to that text and that key.
  auto opened =
      crypto::open_entry({sealed("encryptedCek", "cekNonce"), sealed("encryptedPayload", "payloadNonce")},
                         bound_to, crypto::EntryOwner::personal(data_key, "e1"));
  ASSERT_TRUE(opened);
  EXPECT_EQ(as_text(opened->payload), R"({"type":"identity"})");

  // A payload whose type can't be read or isn't known is still sealed, but bound as "unknown".
  // Without a workspace in the request, the binding ends after the version.
  for (auto payload : {"no JSON", "[1]", R"({"type":1})", R"({"type":"ssh-host"})"})
    EXPECT_EQ(call("km_create_vault_entry", create({{"payloadJson", payload}})).at("payloadAad"),
              "user_id:u1|entry_id:e1|type:unknown|version:1")
        << payload;
  EXPECT_EQ(error_of("km_create_vault_entry", create({{"entryId", ""}})),
            "Invalid key: A personal entry key needs its entry id");
  // The bar separates the fields of the binding, so an id that contains one could be read as two
  // fields.
  EXPECT_EQ(error_of("km_create_vault_entry", create({{"entryId", "a|b"}})), "Encryption failed.");
  EXPECT_EQ(error_of("km_create_vault_entry", create({{"personalWorkspaceId", "a.b"}})),
            "Invalid personal workspace id");
}

TEST_F(OwnEntries, DecryptTheAccountsSettingsOnlyFromItsOwnRecord) {
  sign_in("u1", crypto::Key32::random());
  auto entry = call("km_create_vault_entry", {{"payloadJson", R"({"type":"settings","a":1})"},
                                              {"entryId", "settings-u1"},
                                              {"expectedUserId", "u1"}})
                   .as_object();
  // The decrypting command takes a record with its owner, so the user is set on the sealed entry
  // before it is handed back.
  entry["userId"] = "u1";
  json::object arguments{{"record", entry}, {"expectedUserId", "u1"}};
  EXPECT_EQ(call("settings_decrypt", arguments), R"({"type":"settings","a":1})");

  // Nonces of the wrong length and incomplete Base64 are format errors. A nonce of the right
  // length gets as far as decryption, where the message depends on the step: the entry's key is
  // unwrapped first, the payload opened second. "U1" shows that user ids are compared with regard
  // to case.
  struct {
    std::string_view key, value, error;
  } refusals[] = {
      {"userId", "U1", "Vault encryption operation failed."},
      {"payloadAad", "user_id:u1|entry_id:settings-u1|type:settings|version:2",
       "Vault encryption operation failed."},
      {"cekNonce", "AAAAAAAAAAAAAAAAAAAAAA==", "Invalid vault data format."},
      {"encryptedPayload", "AAA", "Invalid vault data format."},
      {"cekNonce", "AAAAAAAAAAAAAAAA", "Vault encryption operation failed."},
      {"payloadNonce", "AAAAAAAAAAAAAAAA", "Failed to decrypt vault entry. The password may be incorrect."},
  };
  for (auto& [key, value, error] : refusals) {
    // Copied for each case, so that one fault doesn't carry over into the next.
    auto changed = arguments;
    changed["record"].as_object()[key] = value;
    EXPECT_EQ(error_of("settings_decrypt", changed), error) << key << " " << value;
  }
  // The record is still valid for u1 here. It is the request that names another user, and the
  // message says so instead of reporting a failed decryption.
  arguments["expectedUserId"] = "u2";
  EXPECT_EQ(error_of("settings_decrypt", arguments),
            "Account mismatch: the request is for user u2 but user u1 is signed in");
}

}  // namespace
}  // namespace vostel::vault
