/*
 * Runs a series of vault commands, some of which fail on purpose, while the log is captured.
 * Afterwards it looks for the expected lines in the order of the commands, and then for each
 * secret that was used on the way. A command that is added has to keep its place in both lists.
 */
#include <gtest/gtest.h>

#include "support/backend.h"
#include "support/captured_log.h"

namespace vostel::test {
namespace {

/// A user who can't open their vault or an entry in it sends the log. It must tell what was tried and why it
/// failed, but nothing that opens the vault.
TEST(VaultLog, TellsWhyVaultsAndEntriesDontOpenWithoutAnySecret) {
  const std::string password = "correct horse", mistyped = "wrong horse", host_password = "root-word",
                    new_password = "changed-word", backup_password = "backup-word";
  // Created before the backend and read after the backend is gone, so that lines from its start
  // and its shutdown are searched for secrets too. The strings below are declared out here because
  // the checks need them after the block.
  CapturedLog log;
  std::string id, words, sealed_key;
  {
    Backend backend;
    auto created = backend.call("km_local_vault_create", {{"input", {{"password", password}}}});
    id = created.at("userId").as_string();
    words = created.at("recoveryKeyMnemonic").as_string();
    sealed_key = backend.call("sek_store_session", {{"userId", id}}).at("encryptedDekLocal").as_string();
    backend.call("km_logout");
    backend.error_of("km_local_vault_unlock", {{"input", {{"userId", id}, {"password", mistyped}}}});
    // The added "x" spoils just the last word, so the other words are still the real recovery key.
    backend.error_of(
        "km_local_vault_recover",
        {{"input", {{"userId", id}, {"recoveryKeyMnemonic", words + "x"}, {"newPassword", new_password}}}});
    // A refusal is a normal answer of this command, so call() is used and not error_of(). The log
    // tells the reason.
    backend.call("km_local_vault_restore_session", {{"userId", id}});
    backend.call("km_local_vault_unlock", {{"input", {{"userId", id}, {"password", password}}}});

    auto entry = backend
                     .seal(id, "i1",
                           {{"type", "identity"},
                            {"label", "admin"},
                            {"username", "root"},
                            {"password", host_password},
                            {"createdAt", 1}})
                     .as_object();
    backend.call("vm_load_identity_entry", {{"encryptedEntry", entry}});
    entry["entryId"] = "i1";
    entry["expectedUserId"] = id;
    // The closing quote and brace are missing, so parsing stops inside the new password. An error
    // message that quoted its input would put the password into the log.
    entry["updatesJson"] = "{\"password\":\"" + new_password;  // the text ends too early
    backend.error_of("vm_update_entry", {{"input", entry}});
    entry["updatesJson"] = "{\"password\":\"" + new_password + "\"}";
    // Now the text can be parsed, but the payload is replaced by the entry's encrypted key. The
    // command gets one step further and fails at decrypting.
    entry["encryptedPayload"] = entry["encryptedCek"];
    backend.error_of("vm_update_entry", {{"input", entry}});
    // i1 was loaded as an identity above, and this command doesn't find it among its entries.
    backend.error_of("vm_get_entry_data", {{"entryId", "i1"}, {"includeSensitive", true}});
    backend.error_of(
        "vault_backup_import",
        {{"input", {{"path", "/missing"}, {"password", backup_password}, {"expectedUserId", id}}}});
    backend.error_of("tm_decrypt_team_payload",
                     {{"teamId", "t1"}, {"encryptedPayload", "eA=="}, {"payloadNonce", "AAAAAAAAAAAAAAAA"}});
  }

  auto text = log.text();
  size_t at = 0;
  // Each search starts where the last match began, so the lines must occur in this order, with
  // others allowed between them. Entries that end in ": " leave out the detail that follows.
  for (auto& line : {
           "info vostel_lib::crypto::key_manager [KeyManager] km_local_vault_create: Success\n",
           "info vostel_lib::crypto::key_manager [KeyManager] km_logout: Starting logout\n",
           "error vostel_lib::crypto::key_manager [KeyManager] km_local_vault_unlock: Decryption failed: ",
           "error vostel_lib::crypto::key_manager [KeyManager] km_local_vault_recover: ",
           "[KeyManager] km_local_vault_restore_session: success=false, "
           "reason=Some(\"no_remembered_session\")\n",
           "info vostel_lib::crypto::key_manager [KeyManager] km_local_vault_unlock: Success\n",
           "info vostel_lib::vault::commands [VaultManager] vm_load_identity_entry: Loading identity i1 "
           "(team: None)\n",
           "error vostel_lib::vault::commands [VaultManager] vm_update_entry: Failed to parse updates: ",
           "error vostel_lib::vault::commands [VaultManager] vm_update_entry: payload: Decryption failed: ",
           "error vostel_lib::vault::commands [VaultManager] vm_get_entry_data: Entry not loaded: i1",
           "error vostel_lib::vault::backup [VaultBackup] vault_backup_import: The backup file could not be "
           "read\n",
           "error vostel_lib::teams::commands [Teams] tm_decrypt_team_payload: Team key not loaded: t1\n",
       }) {
    auto found = text.find(line, at);
    ASSERT_NE(found, text.npos) << line << "in\n" << text.substr(at);
    at = found;
  }
  // Takes the first two words of the recovery key: from "one two three" this makes "one two". A
  // single common word could be in the log by chance, while the whole key would miss a log that
  // contains a part of it.
  auto first_words = words.substr(0, words.find(' ', words.find(' ') + 1)),
       mistyped_word = words.substr(words.rfind(' ') + 1) + "x";
  // The first pair states its type, and the bare braces after it are built as the same type.
  for (auto& [what, secret] : {std::pair("the password", password),
                               {"a mistyped password", mistyped},
                               {"an entry's password", host_password},
                               {"an entry's new password", new_password},
                               {"a backup's password", backup_password},
                               {"the recovery key", first_words},
                               {"a mistyped recovery word", mistyped_word},
                               {"the remembered key", sealed_key}})
    EXPECT_FALSE(text.contains(secret)) << "The log contains " << what;
}

}  // namespace
}  // namespace vostel::test
