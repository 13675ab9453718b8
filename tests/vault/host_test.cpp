#include "vault/host.h"

#include <gmock/gmock.h>

#include "support/must.h"
#include "vault/host_info.h"
#include "vault/host_text.h"
#include "vault/host_update.h"

namespace vostel::vault {
namespace {

using test::must;

json::object least() {
  return {{"name", "Box"},      {"host", "box-7"},        {"port", 22},
          {"username", "root"}, {"authType", "password"}, {"createdAt", -5}};
}
json::object with(json::object payload, std::string_view key, json::value value) {
  payload[key] = std::move(value);
  return payload;
}
Result<SshHost, vault::VaultError> read(const json::value& payload) {
  return parse_ssh_host_payload(as_bytes(json::serialize(payload)));
}
json::object rewritten(const SshHost& host) {
  return json::parse(serialize_ssh_host(host).view()).as_object();
}

TEST(HostPayload, KeepsUnknownMembersAndUnreadableValues) {
  // Members in ascending order, big integers, nested unknown members, and values that only other versions can
  // read.
  std::string_view text =
      R"({"authType":"publicKey","color":{"a":[1.5E0,null],"b":true},"createdAt":9007199254740993,)"
      R"("fido2KeyId":null,"host":"::1","icon":"UPPER","id":"h","identityId":null,"jumpHostIds":["a","b"],)"
      R"("name":"Größe","newest":18446744073709551615,"notes":"n","os":{"id":"no id"},)"
      R"("password":"päss","port":65535,"portForwards":[{"kind":"local","port":1}],"schemaVersion":3,)"
      R"("serverFingerprint":"SHA256:x","sshKeyId":"k","tags":["t"," u "],"username":""})";
  EXPECT_EQ(serialize_ssh_host(must(parse_ssh_host_payload(as_bytes(text)))).view(), text);

  auto small = rewritten(must(read(with(least(), "passwordLength", 8))));
  auto expected = least();
  expected["schemaVersion"] = 1;
  for (auto key : {"password", "sshKeyId", "identityId", "fido2KeyId", "tags", "notes", "serverFingerprint"})
    expected[key] = nullptr;
  EXPECT_EQ(small, expected);
}

TEST(HostPayload, RejectsMissingOrInvalidRequiredFields) {
  for (auto& [key, value] : std::vector<std::pair<std::string, json::value>>{{"name", nullptr},
                                                                             {"host", 1},
                                                                             {"port", 70000},
                                                                             {"port", -1},
                                                                             {"port", 22.0},
                                                                             {"port", "22"},
                                                                             {"username", nullptr},
                                                                             {"createdAt", 1.5}}) {
    auto host = read(with(least(), key, value));
    ASSERT_FALSE(host) << key << " " << value;
    EXPECT_EQ(static_cast<Error>(host.error()).text, "Required field '" + key + "' is missing.");
  }
  for (auto auth_type : {json::value("PublicKey"), json::value(nullptr), json::value({{"identity", 1}})})
    EXPECT_EQ(read(with(least(), "authType", auth_type)).error().kind,
              vault::VaultError::Kind::InvalidPayload);
  EXPECT_EQ(must(read(with(least(), "authType", {{"identity", nullptr}}))).authType,
            SshHostAuthType::identity);
  EXPECT_FALSE(read(json::array()));
  EXPECT_FALSE(parse_ssh_host_payload(as_bytes("{")));
}

TEST(HostPayload, SkipsUnusableItemsInLists) {
  auto host = must(read(with(least(), "jumpHostIds", {" a ", "a", "", 5, "b "})));
  EXPECT_THAT(host.jumpHostIds, testing::ElementsAre("a", "b"));
  host = must(read(with(least(), "tags", {" a ", 5})));
  EXPECT_THAT(*host.tags, testing::ElementsAre(" a "));
  host = must(read(with(least(), "portForwards", {1, {{"x", 1}}})));
  EXPECT_EQ(host.portForwards.size(), 1u);
}

TEST(HostPayload, CountsThePasswordsLengthInCharacters) {
  EXPECT_EQ(build_host_summary(must(read(with(least(), "password", "pässwörd"))), "h").passwordLength, 8u);
  EXPECT_EQ(record::to_text(build_host_summary(must(read(least())), "h")),
            R"({"id":"h","name":"Box","host":"box-7","port":22,"username":"root","authType":"password",)"
            R"("createdAt":-5})");
}

TEST(HostUpdates, ForgetTheHostKeyWhenTheEndpointChanges) {
  json::object old = least();
  old["host"] = "box-7";
  old["port"] = 22;
  old["serverFingerprint"] = "f";
  for (auto& [updates, keeps] :
       std::vector<std::pair<json::object, bool>>{{{{"name", "new"}, {"host", "BOX-7"}}, true},
                                                  {{{"host", "box-8"}}, false},
                                                  {{{"port", 2222}}, false}}) {
    auto host = must(read(old));
    apply_host_updates(host, updates);
    EXPECT_EQ(host.serverFingerprint.has_value(), keeps) << updates;
  }
}

TEST(HostUpdates, ChangeOnlyNamedMembersWithUsableValues) {
  json::object old = least();
  for (auto& [key, value] : json::object{{"password", "old"},
                                         {"sshKeyId", "k"},
                                         {"tags", {"t"}},
                                         {"notes", "n"},
                                         {"jumpHostIds", {"j"}},
                                         {"portForwards", {{{"x", 1}}}},
                                         {"icon", "old"},
                                         {"os", {{"id", "debian"}}},
                                         {"serverFingerprint", "f"},
                                         {"schemaVersion", 1}})
    old[key] = value;
  const json::value removed = json::object{{"removed", true}}, kept = json::object{{"kept", true}};
  struct Case {
    std::string key;
    json::value update, result;
  };
  for (auto& [key, update, result] : std::vector<Case>{
           {"name", "", ""},
           {"name", nullptr, kept},
           {"port", 2222, 2222},
           {"port", 70000, kept},
           {"port", -1, kept},
           {"port", "22", kept},
           {"authType", "fido2Key", "fido2Key"},
           {"authType", "none", kept},
           {"authType", 1, kept},
           {"password", "new", "new"},
           {"password", "", nullptr},
           {"password", nullptr, nullptr},
           {"password", 1, kept},
           {"sshKeyId", "", ""},
           {"sshKeyId", 1, nullptr},
           {"tags", json::array{"a", 1, " b "}, json::array{"a", " b "}},
           {"tags", json::array{}, nullptr},
           {"tags", "a", kept},
           {"notes", "  ", nullptr},
           {"notes", " a", " a"},
           {"notes", 1, kept},
           {"jumpHostIds", json::array{" b ", "b", ""}, json::array{"b"}},
           {"jumpHostIds", nullptr, removed},
           {"jumpHostIds", "b", kept},
           {"sshKeyIds", json::array{"a", "b"}, json::array{"a", "b"}},
           {"portForwards", nullptr, removed},
           {"portForwards", 1, kept},
           {"icon", "srv-1.a", "srv-1.a"},
           {"icon", "", removed},
           {"icon", "A", kept},
           {"os", nullptr, removed},
           {"os", "debian", kept},
           {"serverFingerprint", "other", kept},
           {"createdAt", 7, kept},
           {"id", "other", removed},
       }) {
    auto host = must(read(old));
    apply_host_updates(host, {{key, update}});
    auto changed = rewritten(host);
    auto expected = result == kept ? old.at(key) : result;
    if (result == removed)
      EXPECT_FALSE(changed.contains(key)) << key << " " << update;
    else
      EXPECT_EQ(changed.at(key), expected) << key << " " << update;
  }
}

TEST(HostUpdates, ReplaceValuesThatCouldNotBeRead) {
  for (auto key : {"icon", "os", "portForwards"}) {
    auto host = must(read(with(least(), key, "UNREADABLE")));
    EXPECT_EQ(rewritten(host).at(key), "UNREADABLE");
    apply_host_updates(host, {{key, nullptr}});
    EXPECT_FALSE(rewritten(host).contains(key)) << key;
  }
}

TEST(OsInfo, RemovesUnsafeCharactersAndLimitsLengths) {
  auto os = os_info_from_json({{"id", " Ubuntu "},
                               {"prettyName", "Ubuntu\x1b\u0085 24 "},
                               {"name", std::string(95, 'a') + "äöü"},
                               {"version", " \n"},
                               {"idLike", 1}});
  EXPECT_EQ(os, (OsInfo{"ubuntu", {}, std::string(95, 'a') + "ä", {}, "Ubuntu 24"}));
  for (auto& id : {json::value("a b"), json::value(""), json::value(std::string(33, 'a')), json::value()})
    EXPECT_FALSE(os_info_from_json({{"id", id}})) << id;
  EXPECT_FALSE(os_info_from_json("ubuntu"));
}

TEST(Endpoint, IgnoresCaseAndOuterWhiteSpace) { EXPECT_EQ(host_port_key(" BOX-7\u00a0", 22), "box-7:22"); }

}  // namespace
}  // namespace vostel::vault
