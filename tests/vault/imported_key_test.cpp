#include "vault/imported_key.h"

#include "vault.h"
#include "vault/payload_text.h"

namespace vostel::vault {
namespace {

TEST_F(Vault, SealsAnImportedKey) {
  auto text = new_key();
  auto seal = [&](std::string label, std::optional<std::string> team) {
    return run(seal_imported_key_entry(*keys.scope(), teams(),
                                       {.user_id = "u1",
                                        .label = std::move(label),
                                        .team_id = std::move(team),
                                        .personal_workspace_id = "u1",
                                        .schema_version = 3},
                                       must(wire::import_key(text, {})), 7));
  };
  EXPECT_EQ(seal(" ", {}).error().text, "The key needs a label");
  for (auto& team : {std::optional<std::string>(), std::optional<std::string>("t1")}) {
    auto sealed = must(seal(" box ", team));
    auto opened = must(EntryCipher(keys, teams()).open(sealed.entry, EntryKind::ssh_key));
    auto payload = must(parse_shared_payload(opened.payload));
    EXPECT_EQ(std::get<SshKeyPayload>(payload).label, "box");
    EXPECT_THAT(as_text(opened.payload), testing::HasSubstr(R"("createdAt":7,"fingerprint":"SHA256:)"));
    EXPECT_THAT(as_text(opened.payload), testing::HasSubstr(R"("hasPassphrase":false)"));
  }
}

}  // namespace
}  // namespace vostel::vault
