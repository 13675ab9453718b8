#include "vault/vault.h"

#include "rt/race.h"

namespace vostel::vault {
namespace {

using testing::ElementsAre;
using namespace std::chrono_literals;

struct Loading : Vault {
  json::value load_keys(const std::vector<EncryptedEntry>& entries, bool skip_parsing = false) {
    return call("vm_load_key_entries",
                {{"encryptedEntries", record::to_json(entries)}, {"skipParsing", skip_parsing}});
  }
  json::value load_identities(const std::vector<EncryptedEntry>& entries) {
    return call("vm_load_identity_entries", {{"encryptedEntries", record::to_json(entries)}});
  }
  /// Waits for the key as a connection does.
  bool has_parsed_key(const std::string& id) {
    EXPECT_TRUE(run(rt::within(30s,
                               [](auto& state, auto& id) -> Task<bool> {
                                 co_await state.parsing_ended(id);
                                 co_return true;
                               }(state(), id))))
        << id << " is being read for ever";
    return state().parsed_key(id).has_value();
  }
  std::string password_of(const std::string& id) {
    auto payload = state().host_credential(id, std::nullopt).value();
    return std::string(std::get<IdentityPayload>(*payload).password->view());
  }
  static std::vector<std::string> outcomes(const json::value& results) {
    std::vector<std::string> texts;
    for (auto& result : results.as_array()) {
      auto& error = result.at("error");
      EXPECT_EQ(result.at("success").as_bool(), error.is_null());
      EXPECT_EQ(result.as_object().contains("metadata"), error.is_null());
      texts.push_back(std::string(result.at("entryId").as_string()) +
                      (error.is_null() ? "" : ": " + std::string(error.as_string())));
    }
    return texts;
  }
};

TEST_F(Loading, ReplacesAnOpenEntryWhenItWasSealedAgain) {
  auto old_entry = identity("i", "old");
  load_identities({old_entry});
  load_identities({identity("i", "new")});
  EXPECT_EQ(password_of("i"), "new");

  auto first = ssh_key("k", new_key());
  load_keys({first});
  ASSERT_TRUE(has_parsed_key("k"));
  auto before = state().parsed_key("k")->public_key();
  load_keys({first});
  EXPECT_TRUE(state().parsed_key("k")) << "the same record costs the parsed key";
  call("vm_load_key_entry", {{"encryptedEntry", record::to_json(ssh_key("k", new_key()))}});
  EXPECT_FALSE(state().parsed_key("k")) << "the key of the old text is still there";
  load_keys({ssh_key("k", new_key())});
  ASSERT_TRUE(has_parsed_key("k"));
  EXPECT_FALSE(state().parsed_key("k")->public_key() == before);
}

TEST_F(Loading, KeepsANewerEntryWhenABulkLoadEndsLater) {
  std::vector entries(500, identity("others", "x"));  // many, so that opening them takes a while
  entries.push_back(identity("i", "old"));
  load_identities({entries.back()});
  std::optional<bridge::Answer> all;
  rt::spawn(context.get_executor(), [](auto& commands, auto arguments, auto& all) -> Task<> {
    all = co_await commands.call({"main"}, "vm_load_identity_entries", std::move(arguments));
  }(commands, json::object{{"encryptedEntries", record::to_json(entries)}}, all));
  call("vm_load_identity_entry", {{"encryptedEntry", record::to_json(identity("i", "new"))}});
  while (!all) context.run_one();
  EXPECT_EQ(password_of("i"), "new");
}

TEST_F(Loading, ReadsOtherKeysWhenOneCannotBeRead) {
  auto results = load_keys({ssh_key("wrong", new_key("secret"), "other"), ssh_key("good", new_key()),
                            ssh_key("nonsense", "no key")});
  EXPECT_THAT(outcomes(results), ElementsAre("wrong", "good", "nonsense"));
  EXPECT_TRUE(has_parsed_key("good"));
  EXPECT_FALSE(has_parsed_key("wrong"));
  EXPECT_FALSE(has_parsed_key("nonsense"));
}

TEST_F(Loading, ReadsTheKeyThatAConnectionWaitsForFirst) {
  std::vector<EncryptedEntry> entries;
  auto slow = new_key("secret");
  for (int i = 0; i < 24; ++i) entries.push_back(ssh_key(fmt::format("k{}", i), slow, "secret"));
  load_keys(entries);
  EXPECT_TRUE(has_parsed_key("k23"));
  EXPECT_FALSE(state().parsed_key("k22"));
}

TEST_F(Loading, ReportsAResultForEachEntry) {
  auto token = seal(
      "token",
      {{"label", "t"}, {"keyType", "sk-ed25519"}, {"publicKey", "p"}, {"keyHandle", "h"}, {"createdAt", 1}},
      "ssh-key");
  auto stranger = ssh_key("stranger", new_key(), "", "t1");
  stranger.teamId = "t2";
  auto misfiled = ssh_key("a", new_key());
  misfiled.id = "misfiled";
  EXPECT_THAT(outcomes(load_keys({ssh_key("a", new_key()), token, stranger,
                                  ssh_key("team", new_key(), "", "t1"), misfiled})),
              ElementsAre("stranger: Vault encryption operation failed.",
                          "misfiled: Vault encryption operation failed.", "token", "a", "team"));
  EXPECT_EQ(load_keys({}), json::array());

  EXPECT_THAT(outcomes(load_identities({identity("i1", "x"), stranger, identity("i2", "x")})),
              ElementsAre("i1", "stranger: Vault encryption operation failed.", "i2"));

  auto personal = identity("mine", "x");
  keys.end_session();
  EXPECT_THAT(outcomes(load_identities({personal})), ElementsAre("mine: Not logged in"));
  EXPECT_EQ(error_of("vm_load_identity_entry", {{"encryptedEntry", record::to_json(personal)}}),
            "Please log in first.");
}

TEST_F(Loading, KeepsNothingWhenTheAccountChanges) {
  auto entry = identity("i", "x");
  auto former = keys.scope();
  load_identities({entry});
  auto held = *state().entry("i");
  sign_in("u2");
  EXPECT_FALSE(state().entry("i"));
  EXPECT_EQ(former->get<VaultManagerState>().load_entry("i", held).error().text,
            "The signed-in account changed while this operation was running; its result was discarded");
  EXPECT_FALSE(state().entry("i"));
  former->get<VaultManagerState>().store_parsed_key("i", held.payload, wire::PrivateKey::generate_ed25519());
  EXPECT_FALSE(former->get<VaultManagerState>().parsed_key("i"));
}

TEST_F(Loading, GivesTeamHostsOnlyCredentialsOfTheirTeam) {
  teams().load("t2", {crypto::Key32::random(), 1}, people::Role::viewer);
  load_identities({identity("mine", "x"), identity("t1s", "x", "t1"), identity("t2s", "x", "t2")});
  auto refusal = [&](const std::string& id, std::optional<std::string> team) {
    auto credential = state().host_credential(id, team);
    return credential ? std::nullopt : std::optional(credential.error());
  };
  for (auto& id : {"mine", "t1s", "t2s"}) EXPECT_FALSE(refusal(id, {})) << id;
  EXPECT_FALSE(refusal("t1s", "t1"));
  EXPECT_EQ(refusal("mine", "t1"), HostCredentialError::OtherVault);
  EXPECT_EQ(refusal("t2s", "t1"), HostCredentialError::OtherVault);
  EXPECT_EQ(refusal("nobody's", "t1"), HostCredentialError::NotLoaded);
}

TEST_F(Loading, KeepsANewParsingWhenAnOlderOneEndsAfterClearing) {
  std::optional first = state().begin_parsing("k");
  EXPECT_FALSE(state().begin_parsing("k"));
  state().clear_all();
  std::optional second = state().begin_parsing("k");
  first.reset();
  EXPECT_TRUE(state().is_parsing("k")) << "ended by a load that the vault has forgotten";
  second.reset();
  EXPECT_FALSE(state().is_parsing("k"));
}

/// A PuTTY key whose header requires this much memory and this many passes.
std::string putty_key(uint64_t memory, uint64_t passes) {
  return fmt::format(
      "PuTTY-User-Key-File-3: ssh-ed25519\nEncryption: aes256-cbc\nArgon2-Memory: {}\nArgon2-Passes: {}\n",
      memory, passes);
}

TEST(KdfBudget, LimitsKeyDerivationForTeamKeys) {
  KdfBudget budget;
  auto now = KdfBudget::Clock::now();
  auto costs_512 = putty_key(1 << 20, 64);
  auto admitted = [&](KdfBudget::Load load) {
    int count = 0;
    while (load.admit(costs_512, "p")) ++count;
    EXPECT_TRUE(load.admit(costs_512, std::nullopt)) << "without passphrase nothing is derived";
    return count;
  };
  EXPECT_EQ(admitted(budget.begin_load(now)), 4);
  EXPECT_EQ(admitted(budget.begin_load(now)), 4);
  EXPECT_EQ(admitted(budget.begin_load(now)), 0);
  EXPECT_EQ(admitted(budget.begin_load(now + 601s)), 4);

  budget.record_failed_parse(costs_512, "p");
  EXPECT_FALSE(budget.begin_load(now + 1202s).admit(costs_512, "p"));
  EXPECT_TRUE(budget.begin_load(now + 1202s).admit(costs_512, "other"));
}

}  // namespace
}  // namespace vostel::vault
