#include "vault/command_groups.h"

#include "vault/host_manager.h"
#include "vault/vault.h"

/// The commands with account u1 signed in, who belongs to team t1.
namespace vostel::vault {
namespace {

using test::must;
using testing::ElementsAre;
using testing::EndsWith;
using vault::EncryptedEntry;

struct Hosts : vault::Vault {
  Hosts() {
    sign_in("u2");
    sign_in("u1");
  }

  EncryptedEntry host(std::string id, json::object changes = {}, record::Nullable<std::string> team = {}) {
    json::object payload{{"name", id},         {"host", "box-7"},        {"port", 22},
                         {"username", "root"}, {"authType", "password"}, {"password", "hunter2"},
                         {"createdAt", 7}};
    for (auto& [key, value] : changes) payload[key] = value;
    return seal(std::move(id), payload, "unknown", team);
  }
  json::value load(const EncryptedEntry& entry) {
    return call("host_load", {{"encryptedHost", record::to_json(entry)}});
  }
  std::string load_error(const EncryptedEntry& entry) {
    return error_of("host_load", {{"encryptedHost", record::to_json(entry)}});
  }
  EncryptedEntry encrypted(const json::value& answer) {
    return must(record::from_json<EncryptedEntry>(answer));
  }
};

TEST_F(Hosts, AreSealedOnlyForTheirOwnerAndWorkspace) {
  load(host("mine"));
  load(host("t1s", {}, "t1"));
  auto where = [](std::string id, json::value team, json::value workspace) -> json::object {
    return {{"hostId", id}, {"teamId", team}, {"personalWorkspaceId", workspace}};
  };
  auto mine = encrypted(call("host_get_encrypted", where("mine", nullptr, "ws-1")));
  EXPECT_EQ(mine.payloadAad, "mine:ssh-host|personal_workspace_id:ws-1");
  load(mine);
  auto of_team = encrypted(call("host_get_encrypted", where("t1s", "t1", "")));
  EXPECT_EQ(of_team.payloadAad, "team_id:t1|entry_id:t1s|type:unknown|version:1");
  load(of_team);

  struct Case {
    json::object arguments;
    std::string error;
  };
  for (auto& [arguments, error] : std::vector<Case>{
           {where("nobody", nullptr, "w"), "Host not found in cache: nobody"},
           {where("mine", "t1", "w"), "Host is not in the requested team"},
           {where("t1s", "", "w"), "Host is not in the requested team"},
           {where("t1s", "t1", "w"), "A team host is not in a personal workspace"},
           {where("mine", "", ""), "A personal host names its personal workspace"},
           {where("mine", nullptr, "a.b"), "Invalid personal workspace id"},
       })
    EXPECT_EQ(error_of("host_get_encrypted", arguments), error);
  teams().close();
  EXPECT_EQ(error_of("host_get_encrypted", where("t1s", "t1", "")), "Team key not loaded: t1");
}

TEST_F(Hosts, KeepTheirEntryKeyWhenAsked) {
  auto entry = host("h");
  load(entry);
  auto seal_keeping = [&](std::string key, std::string nonce) -> json::object {
    return {{"hostId", "h"},
            {"personalWorkspaceId", "u1"},
            {"keepWrap", {{"encryptedCek", key}, {"cekNonce", nonce}}}};
  };
  auto sealed = encrypted(call("host_get_encrypted", seal_keeping(entry.encryptedCek, entry.cekNonce)));
  EXPECT_EQ(sealed.encryptedCek, entry.encryptedCek);
  EXPECT_EQ(sealed.cekNonce, entry.cekNonce);
  EXPECT_NE(sealed.payloadNonce, entry.payloadNonce);
  load(sealed);

  EXPECT_EQ(error_of("host_get_encrypted", seal_keeping("?", entry.cekNonce)), "Invalid kept CEK");
  EXPECT_EQ(error_of("host_get_encrypted", seal_keeping(entry.encryptedCek, "AAAA")),
            "Invalid kept CEK nonce");
  auto other = host("other");
  EXPECT_EQ(error_of("host_get_encrypted", seal_keeping(other.encryptedCek, other.cekNonce)),
            "Failed to open the host's key: Decryption failed: Authentication tag invalid or wrong key");
}

TEST_F(Hosts, KeepMembersFromOtherVersionsWhenUpdated) {
  load(host("h", {{"color", {{"hue", 7}}}}));
  auto sealed = encrypted(call(
      "host_update_and_encrypt",
      {{"hostId", "h"}, {"personalWorkspaceId", "u1"}, {"updatesJson", R"({"name":"new","color":"x"})"}}));
  auto payload = json::parse(open(sealed, vault::EntryKind::host));
  EXPECT_EQ(payload.at("name"), "new");
  EXPECT_EQ(payload.at("color"), (json::value{{"hue", 7}}));
}

TEST_F(Hosts, KeepAnUpdateWhenSealingFails) {
  load(host("h", {{"jumpHostIds", {"h", "j"}}}));
  auto update = [](json::value updates) -> json::object {
    return {{"hostId", "h"}, {"updatesJson", json::serialize(updates)}};
  };
  EXPECT_EQ(error_of("host_update_and_encrypt", update({{"name", "new"}})),
            "A personal host names its personal workspace");
  auto shown = call("host_get_data", {{"hostId", "h"}, {"includePassword", false}});
  EXPECT_EQ(shown.at("metadata").at("name"), "new");
  EXPECT_EQ(shown.at("metadata").at("jumpHostIds"), json::array{"j"}) << "a host is no way to itself";
  EXPECT_THAT(error_of("host_update_and_encrypt", {{"hostId", "h"}, {"updatesJson", "{} x"}}),
              testing::StartsWith("Failed to parse updates JSON: "));
}

TEST_F(Hosts, OpenOnlyForTheirRecordAndAccount) {
  auto moved = host("a");
  moved.id = "b";
  EXPECT_EQ(load_error(moved), "Vault encryption operation failed.");
  EXPECT_EQ(load_error(host("h", {{"username", nullptr}})), "Required field 'username' is missing.");
  auto mine = host("mine"), of_team = host("t1s", {}, "t1");
  auto late = must(decrypt_host_entry(mine, vault::EntryCipher(keys, teams())));
  auto former = keys.scope();
  load(mine);
  sign_in("u3");
  EXPECT_EQ(call("host_list_cached"), json::array());
  EXPECT_FALSE(former->get<HostManagerState>().load_host("mine", late)) << "kept for the next account";
  EXPECT_EQ(load_error(of_team), "Vault encryption operation failed.");
  keys.end_session();
  EXPECT_EQ(load_error(mine), "Please log in first.");
}

/// A call that waits for the key manager while the account changes must not seal with the next account's
/// keys.
TEST_F(Hosts, AreNotSealedWhenTheAccountChangesMeanwhile) {
  load(host("h"));
  auto lock = std::make_unique<rt::Mutex::Lock>(run(keys.lock()));
  std::optional<bridge::Answer> answer;
  rt::spawn(context.get_executor(), [](bridge::Commands& commands, auto& answer) -> Task<> {
    answer = co_await commands.call({"main"}, "host_get_encrypted",
                                    {{"hostId", "h"}, {"personalWorkspaceId", "w"}});
  }(commands, answer));
  context.poll();  // has begun, and waits for the lock
  sign_in("u2");
  lock.reset();
  while (!answer) context.run_one();
  EXPECT_EQ(answer->error().text,
            "The signed-in account changed while this operation was running; its result was discarded");
}

struct Folders : Hosts {
  json::object batch(std::vector<EncryptedEntry> entries) {
    return {{"encryptedEntries", record::to_json(entries)}};
  }
};

TEST_F(Folders, FailToOpenTogetherWhenOneIsDamaged) {
  auto work = seal("f1", {{"name", "Work"}, {"createdAt", 5}, {"icon", 7}, {"color", "red"}}, "unknown");
  auto team = seal("f2", {{"name", "Team"}, {"createdAt", 6}, {"icon", ":"}}, "unknown", "t1");
  EXPECT_EQ(call("folder_decrypt_batch", batch({work, team})),
            json::parse(R"([{"id":"f1","name":"Work","createdAt":5},
                            {"id":"f2","name":"Team","createdAt":6,"icon":":"}])"));
  EXPECT_EQ(call("folder_decrypt", {{"encryptedEntry", record::to_json(work)}}).at("name"), "Work");
  auto list = seal("f3", {"Listed", 7, 1, "linux"}, "unknown");
  EXPECT_EQ(call("folder_decrypt", {{"encryptedEntry", record::to_json(list)}}),
            json::parse(R"({"id":"f3","name":"Listed","createdAt":7,"icon":"linux"})"));

  auto damaged = work;
  damaged.payloadNonce = damaged.cekNonce;
  EXPECT_EQ(error_of("folder_decrypt_batch", batch({work, damaged, team})),
            "Failed to decrypt vault entry. The password may be incorrect.");
  auto nobodys = work;
  nobodys.teamId = "";
  EXPECT_EQ(error_of("folder_decrypt_batch", batch({nobodys})), "Vault encryption operation failed.");
  EXPECT_EQ(error_of("folder_decrypt_batch", batch({seal("f", {{"name", "x"}}, "unknown")})),
            "Invalid vault data format.");

  keys.end_session();
  EXPECT_EQ(call("folder_decrypt_batch", batch({})), json::array());
  EXPECT_EQ(error_of("folder_decrypt_batch", batch({work})), "Please log in first.");
}

struct Fingerprints : Hosts {
  static json::object details(std::string hostname = "box-7") {
    return {{"hostname", hostname},  {"port", 22},      {"fingerprint", "SHA256:x"},
            {"algorithm", "sha256"}, {"firstSeen", -1}, {"lastSeen", 2},
            {"seenCount", 3}};
  }
  json::value encrypt(std::string id, json::object input = details()) {
    input["id"] = id;
    input["userId"] = "u1";
    return call("fingerprint_encrypt", {{"input", input}});
  }
  void load(const json::value& record) { call("fingerprint_load", {{"record", record}}); }
  json::value get(std::string hostname, json::value team = nullptr) {
    return call("fingerprint_get", {{"hostname", hostname}, {"port", 22}, {"teamId", team}});
  }
  /// A record as pages write it for a team.
  json::value of_team(std::string id) {
    auto entry = record::to_json(seal(id, details(), "unknown", "t1")).as_object();
    entry["expectedUserId"] = "u1";
    entry["hostnameHash"] = call("fingerprint_team_write_hostname_hash", entry);
    for (auto version : {"cekVersion", "dekVersion", "schemaVersion"}) entry[version] = 1;
    return entry;
  }
};

TEST_F(Fingerprints, AreFoundByEndpointAndTeam) {
  auto record = encrypt("f1");
  EXPECT_EQ(record.at("payloadAad"), "f1");
  EXPECT_EQ(record.at("hostnameHash"), call("fingerprint_hostname_hash",
                                            {{"hostname", "box-7"}, {"port", 22}, {"expectedUserId", "u1"}}));
  load(record);
  load(of_team("f2"));
  auto expected = details();
  expected["id"] = "f1";
  EXPECT_EQ(get("box-7", ""), expected);
  expected["id"] = "f2";
  expected["teamId"] = "t1";
  EXPECT_EQ(get("box-7", "t1"), expected);
  EXPECT_EQ(get("BOX-7"), nullptr);
  json::array list{"f1",    "u1",    nullptr, "a", 22, "SHA256:x", "sha256",
                   nullptr, nullptr, nullptr, 1,   2,  3,          nullptr};
  EXPECT_THAT(error_of("fingerprint_encrypt", {{"input", list}}),
              EndsWith("invalid length 14, expected struct FingerprintEncryptInput with 15 elements"));
  EXPECT_EQ(error_of("fingerprint_get", {{"hostname", "box-7"}, {"port", 22}, {"teamId", "t2"}}),
            "Team key not loaded for team t2");

  auto misfiled = encrypt("f3", details("other"));
  misfiled.as_object()["hostnameHash"] = record.at("hostnameHash");
  load(misfiled);
  EXPECT_EQ(get("box-7"), nullptr) << "a record passes for that of another server";
}

TEST_F(Fingerprints, ReplaceThoseWithTheSameIdOrEndpoint) {
  auto ids = [&] {
    std::vector<std::string> found;
    for (auto& each : call("fingerprint_list_all").as_array())
      found.push_back(std::string(each.at("id").as_string()) + " " +
                      std::string(each.at("hostname").as_string()));
    std::ranges::sort(found);
    return found;
  };
  load(encrypt("f1", details("a")));
  load(encrypt("f2", details("b")));
  auto damaged = encrypt("f3", details("c"));
  damaged.as_object()["payloadNonce"] = damaged.at("cekNonce");
  load(damaged);
  EXPECT_THAT(ids(), ElementsAre("f1 a", "f2 b"));
  load(encrypt("f1", details("d")));
  EXPECT_THAT(ids(), ElementsAre("f1 d", "f2 b"));
  load(encrypt("f4", details("b")));
  EXPECT_THAT(ids(), ElementsAre("f1 d", "f4 b"));
  call("fingerprint_remove", {{"id", "f2"}});
  EXPECT_THAT(ids(), ElementsAre("f1 d", "f4 b"));
  call("fingerprint_remove", {{"id", "f1"}});
  EXPECT_THAT(ids(), ElementsAre("f4 b"));
  call("fingerprint_clear_all");
  EXPECT_THAT(ids(), ElementsAre());
}

TEST_F(Fingerprints, RejectMalformedRecords) {
  auto record = encrypt("f").as_object();
  for (auto hash : {std::string(63, 'a'), std::string(64, 'A')}) {
    record["hostnameHash"] = hash;
    EXPECT_EQ(error_of("fingerprint_load", {{"record", record}}),
              "Fingerprint f has a malformed hostname hash");
  }
  auto input = details();
  input["id"] = input["userId"] = "x";
  input["history"] = nullptr;
  EXPECT_THAT(error_of("fingerprint_encrypt", {{"input", input}}), testing::HasSubstr("expected a sequence"));
  input["history"] = json::array();
  input["teamId"] = "t1";
  EXPECT_EQ(error_of("fingerprint_encrypt", {{"input", input}}),
            "Team key manager not provided for team fingerprint (team: t1)");

  auto entry = record::to_json(seal("f", details(), "unknown", "t1")).as_object();
  entry["expectedUserId"] = "u1";
  auto error_with = [&](std::string key, std::string value) {
    auto changed = entry;
    changed[key] = value;
    return error_of("fingerprint_team_write_hostname_hash", changed);
  };
  EXPECT_EQ(error_with("cekNonce", "AAAA"), "Invalid CEK nonce length");
  EXPECT_EQ(error_with("teamId", "t2"), "Key 'Team key not loaded: t2' is not loaded. Please log in first.");
  EXPECT_EQ(error_with("payloadAad", "x"), "Decryption failed. The password may be incorrect.");
  EXPECT_EQ(error_with("expectedUserId", "u9"),
            "Account mismatch: the request is for user u9 but user u1 is signed in");
}

TEST_F(Fingerprints, KeepTheirHistory) {
  auto input = details();
  input["history"] = {
      {{"fingerprint", "old"}, {"firstSeen", 1}, {"lastSeen", 2}, {"seenCount", 3}, {"replacedAt", 4}}};
  load(encrypt("f", input));
  EXPECT_EQ(get("box-7").at("history"), input.at("history"));
}

TEST_F(Hosts, HideSecretsInKeptCopies) {
  auto inspect = [&](std::string type, const EncryptedEntry& entry) {
    return call(
        "inspect_parked_payload",
        {{"entityType", type}, {"entityId", entry.id}, {"payload", json::serialize(record::to_json(entry))}});
  };
  auto shown = inspect("host", host("h", {{"notes", "secret"}}, "t1"));
  EXPECT_EQ(shown.at("data").at("metadata").at("passwordLength"), 7);
  EXPECT_EQ(shown.at("data").at("withheld"),
            json::parse(R"([{"label":"Password","reason":"not shown here","length":7},
                            {"label":"Notes","reason":"Kept, but not shown here"}])"));
  auto text = json::serialize(shown);
  EXPECT_FALSE(text.contains("hunter2") || text.contains("secret")) << text;
  EXPECT_EQ(
      inspect("folder", seal("f", {{"name", "Work"}, {"createdAt", 5}}, "unknown")),
      json::parse(
          R"({"kind":"folder","data":{"metadata":{"id":"f","name":"Work","createdAt":5},"withheld":[]}})"));
  auto fingerprint = seal("p", Fingerprints::details(), "unknown", "t1");
  EXPECT_EQ(inspect("fingerprint", fingerprint).at("data").at("metadata").at("hostname"), "box-7");
}

}  // namespace
}  // namespace vostel::vault
