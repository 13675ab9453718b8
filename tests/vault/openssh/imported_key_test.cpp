/*
 * Follows a private key from its file into a sealed vault entry, and checks the errors on the way.
 * `read_identity_file` has to succeed before `seal_imported_key_entry` can take its result. The
 * second test goes through the backend, with a drive that never answers.
 */
#include "vault/openssh/imported_key.h"

#include "support/backend.h"
#include "support/dead_folder.h"
#include "support/sshd.h"
#include "vault/openssh/identity_file.h"
#include "vault/vault.h"

namespace vostel::vault::openssh {
namespace {

using testing::HasSubstr;

class ImportedKeys : public Vault {};

// The same key is sealed once for the account and once for a team, then opened again to compare
// what was stored.
TEST_F(ImportedKeys, AreSealedForTheirAccountOrTeam) {
  test::TempFolder folder;
  test::run_program(
      {"ssh-keygen", "-q", "-t", "ed25519", "-N", "secret", "-C", "test", "-f", folder / "key"});
  EXPECT_EQ(read_identity_file(folder / "none", {}).error().text,
            "The key file could not be read: No such file or directory");
  EXPECT_EQ(read_identity_file(folder / "key", {}).error().text,
            "This key is encrypted. Please provide the passphrase.");
  // Makes a new passphrase for each use, because one call of `seal` needs two: to read the file
  // and to store with the key.
  auto passphrase = [] { return SecureString("secret"); };

  auto seal = [&](std::string label, std::optional<std::string> team) {
    return run(seal_imported_key_entry(*keys.scope(), teams(),
                                       {.user_id = "u1",
                                        .label = std::move(label),
                                        .passphrase = passphrase(),
                                        .team_id = std::move(team),
                                        .personal_workspace_id = "u1",
                                        .schema_version = 3},
                                       must(read_identity_file(folder / "key", passphrase())), 7));
  };
  // A label of nothing but spaces counts as missing. Below, " box " is stored as "box".
  EXPECT_EQ(seal(" ", {}).error().text, "The key needs a label");
  for (auto& team : {std::optional<std::string>(), std::optional<std::string>("t1")}) {
    auto payload = open(must(seal(" box ", team)).entry, EntryKind::ssh_key);
    auto key = std::get<SshKeyPayload>(must(parse_shared_payload(as_bytes(payload))));
    EXPECT_EQ(key.label, "box");
    EXPECT_EQ(key.comment, "test");
    EXPECT_EQ(key.passphrase->view(), "secret");
    // The 7 is the time handed to `seal_imported_key_entry` as its last argument.
    EXPECT_THAT(payload, HasSubstr(R"("createdAt":7,"fingerprint":"SHA256:)"));
    EXPECT_THAT(payload, HasSubstr(R"("hasPassphrase":true)"));
  }
}

// A read from such a drive may never return, so each call that opens a key file must give up by
// itself and say why.
TEST(KeyFiles, AreReportedWhenTheirDriveDoesNotRespond) {
  test::Backend backend;
  test::DeadFolder dead(backend.folder() / "dead");
  if (!dead.is_there) GTEST_SKIP() << "requires root, to mount";
  auto user_id = backend.call("km_local_vault_create", {{"input", json::object()}}).at("userId");
  auto path = (backend.folder() / "dead/key").string();
  json::object key{{"expectedUserId", user_id}, {"path", path}, {"label", "key"}, {"schemaVersion", 1}};
  // All three are begun before the first is waited for, so they are stuck on the same drive
  // together.
  std::vector calls{backend.begin("ssh_config_seal_key", {{"input", key}}),
                    backend.begin("ssh_config_scan", {{"path", path}}),
                    backend.begin("ssh_check_companion_certificate", {{"keyFilePath", path}})};
  for (auto& call : calls) EXPECT_THAT(backend.wait(call).error().text, HasSubstr("does not respond"));
}

}  // namespace
}  // namespace vostel::vault::openssh
