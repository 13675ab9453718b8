#include "vault/vault.h"

#include "base/file.h"
#include "rt/threads.h"
#include "support/sshd.h"
#include "support/temp_folder.h"
#include "vault/key_bundle.h"

/// What pages see of entries.
namespace vostel::vault {
namespace {

struct Showing : Vault {
  void load(const char* command, const EncryptedEntry& entry) {
    call(command, {{"encryptedEntry", record::to_json(entry)}});
  }
  json::value data(const std::string& id, bool sensitive) {
    return call("vm_get_entry_data", {{"entryId", id}, {"includeSensitive", sensitive}});
  }
};

TEST_F(Showing, IncludesSecretsOnlyWhenAskedFor) {
  load("vm_load_identity_entry", identity("i", "hunter2"));
  EXPECT_FALSE(json::serialize(data("i", false)).contains("hunter2"));
  EXPECT_EQ(data("i", true).at("password"), "hunter2");

  load("vm_load_key_entry", ssh_key("k", "PRIVATE", "hunter2"));
  auto shown = json::serialize(data("k", false));
  EXPECT_FALSE(shown.contains("PRIVATE") || shown.contains("hunter2") || shown.contains("verifyRequired"))
      << shown;
  EXPECT_EQ(data("k", true).at("privateKey"), "PRIVATE");

  call("vm_unload_entry", {{"entryId", "k"}});
  for (auto command : {"vm_unload_entry", "vm_get_entry_data", "vm_export_key_bundle"})
    EXPECT_EQ(error_of(command, {{"entryId", "k"}, {"includeSensitive", true}}),
              "Entry 'k' is not loaded. Please load it first.");
  EXPECT_EQ(error_of("vm_export_key_bundle", {{"entryId", "i"}}), "Entry is not an SSH key");
}

TEST_F(Showing, OmitsTheExpiryOfACertificateWithoutEnd) {
  test::TempFolder folder;
  test::make_key(folder / "authority");
  test::make_key(folder / "key");
  auto load = [&](std::string_view certificate) {
    auto entry = seal("k",
                      {{"label", "k"},
                       {"keyType", "ed25519"},
                       {"publicKey", "p"},
                       {"privateKey", "k"},
                       {"createdAt", 1},
                       {"certificate", certificate}},
                      "ssh-key");
    return call("vm_load_key_entry", {{"encryptedEntry", record::to_json(entry)}});
  };
  auto summary = [&](const std::string& validity) {
    test::run_program(
        {"ssh-keygen", "-q", "-s", folder / "authority", "-I", "id", "-V", validity, folder / "key.pub"});
    return load(as_text(must(read_file(folder / "key-cert.pub"))));
  };
  EXPECT_EQ(summary("always:20300101000000Z").at("certValidBefore"), 1893456000);
  auto endless = summary("always:forever");
  EXPECT_EQ(endless.at("hasCertificate"), true);
  EXPECT_FALSE(endless.as_object().contains("certValidBefore"));
  EXPECT_EQ(data("k", false).at("certificateMetadata").at("keyId"), "id");
  EXPECT_FALSE(load("").as_object().contains("hasCertificate")) << "an empty text is none";
}

TEST_F(Showing, HidesSecretsInKeptCopies) {
  auto inspect = [&](const EncryptedEntry& entry, std::string type, json::value team = nullptr) {
    return json::object{{"entityType", type},
                        {"entityId", entry.id},
                        {"teamId", team},
                        {"payload", json::serialize(record::to_json(entry))}};
  };
  auto shown = call("inspect_parked_payload", inspect(identity("i", "hunter2"), "identity"));
  EXPECT_EQ(shown, json::parse(R"({"kind":"vaultEntry","data":{
      "metadata":{"entryId":"i","entryType":"identity","label":"i","username":"root","hasPassword":true,"createdAt":7},
      "withheld":[{"label":"Password","reason":"Kept, but not shown here"}]}})"));
  auto of_team = ssh_key("k", "PRIVATE", "", "t1");
  of_team.teamId.reset();
  EXPECT_EQ(call("inspect_parked_payload", inspect(of_team, "vault_key", "t1")).at("kind"), "vaultEntry");

  EXPECT_EQ(error_of("inspect_parked_payload", inspect(of_team, "vault_key", "t2")),
            "The key for team 't2' is not loaded, so this copy cannot be read.");
  EXPECT_EQ(error_of("inspect_parked_payload", inspect(of_team, "Identity")),
            "There is no parked copy to read for entry type 'Identity'.");
  for (auto [payload, text] : {std::pair{"[1", "This kept copy is damaged and cannot be read."},
                               {"[1]", "This kept copy is damaged and cannot be read."},
                               {"{}", "This kept copy contains no encrypted entry to show."}})
    EXPECT_EQ(error_of("inspect_parked_payload",
                       {{"entityType", "identity"}, {"entityId", "i"}, {"payload", payload}}),
              text);
}

TEST(KeyFiles, AreNamedAfterTheKeysLabel) {
  for (auto [label, name] : {std::pair{"My key (work)", "My_key__work_"},
                             {"Clé-serveur²", "Clé-serveur²"},
                             {"a.b/../c", "a_b____c"},
                             {"", "key"}})
    EXPECT_EQ(key_file_base_name(label), name);
}

}  // namespace
}  // namespace vostel::vault
