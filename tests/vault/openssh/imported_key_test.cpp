#include "vault/openssh/imported_key.h"

#include "support/sshd.h"
#include "vault/openssh/identity_file.h"
#include "vault/vault.h"

namespace vostel::vault::openssh {
namespace {

using testing::HasSubstr;

class ImportedKeys : public Vault {};

TEST_F(ImportedKeys, AreSealedForTheirAccountOrTeam) {
  test::TempFolder folder;
  test::run_program(
      {"ssh-keygen", "-q", "-t", "ed25519", "-N", "secret", "-C", "test", "-f", folder / "key"});
  EXPECT_EQ(read_identity_file(folder / "none", {}).error().text,
            "The key file could not be read: No such file or directory");
  EXPECT_EQ(read_identity_file(folder / "key", {}).error().text,
            "This key is encrypted. Please provide the passphrase.");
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
  EXPECT_EQ(seal(" ", {}).error().text, "The key needs a label");
  for (auto& team : {std::optional<std::string>(), std::optional<std::string>("t1")}) {
    auto payload = open(must(seal(" box ", team)).entry, EntryKind::ssh_key);
    auto key = std::get<SshKeyPayload>(must(parse_shared_payload(as_bytes(payload))));
    EXPECT_EQ(key.label, "box");
    EXPECT_EQ(key.comment, "test");
    EXPECT_EQ(key.passphrase->view(), "secret");
    EXPECT_THAT(payload, HasSubstr(R"("createdAt":7,"fingerprint":"SHA256:)"));
    EXPECT_THAT(payload, HasSubstr(R"("hasPassphrase":true)"));
  }
}

}  // namespace
}  // namespace vostel::vault::openssh
