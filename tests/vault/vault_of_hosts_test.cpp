#include <gtest/gtest.h>

#include "support/backend.h"

/// A vault with hosts in folders, as pages use it from one start to the next.
namespace vostel {
namespace {

struct VaultOfHosts : testing::Test {
  test::Backend backend;
  std::string user_id{
      backend.call("km_local_vault_create", {{"input", {{"password", ""}}}}).at("userId").as_string()};

  json::value host(const std::string& id) {
    return backend.seal(user_id, id,
                        {{"name", id},
                         {"host", id + ".example"},
                         {"port", 22},
                         {"username", "root"},
                         {"authType", "password"},
                         {"password", "hunter2"},
                         {"serverFingerprint", "SHA256:x"},
                         {"createdAt", 1}});
  }
  json::value load(const json::value& entry) { return backend.call("host_load", {{"encryptedHost", entry}}); }
};

TEST_F(VaultOfHosts, KeepsAllChangesAfterARestart) {
  json::array folders{backend.seal(user_id, "f1", {{"name", "Work"}, {"createdAt", 1}}),
                      backend.seal(user_id, "f2", {{"name", "Home"}, {"createdAt", 2}, {"icon", "house"}})};
  json::array hosts{host("web"), host("db"), host("nas")};
  auto open_all = [&] {
    auto opened = backend.call("folder_decrypt_batch", {{"encryptedEntries", folders}});
    EXPECT_EQ(opened.at(0).at("name"), "Work");
    EXPECT_EQ(opened.at(1).at("icon"), "house");
    for (auto& entry : hosts) EXPECT_EQ(load(entry).at("passwordLength"), 7);
    EXPECT_EQ(backend.call("host_list_cached").as_array().size(), hosts.size());
  };
  open_all();

  hosts[0] = backend.call(
      "host_update_and_encrypt",
      {{"hostId", "web"},
       {"updatesJson", R"({"name":"Web server","jumpHostIds":["nas"]})"},
       {"personalWorkspaceId", user_id},
       {"keepWrap", {{"encryptedCek", hosts[0].at("encryptedCek")}, {"cekNonce", hosts[0].at("cekNonce")}}}});
  backend.restart();
  EXPECT_EQ(backend.error_of("host_load", {{"encryptedHost", hosts[0]}}), "Please log in first.");
  backend.call("km_local_vault_unlock", {{"input", {{"userId", user_id}, {"password", ""}}}});
  open_all();
  auto web = backend.call("host_get_data", {{"hostId", "web"}, {"includePassword", true}});
  EXPECT_EQ(web.at("password"), "hunter2");
  EXPECT_EQ(web.at("metadata").at("name"), "Web server");
  EXPECT_EQ(web.at("metadata").at("jumpHostIds"), json::array{"nas"});

  EXPECT_EQ(backend.call("host_forget_host_key", {{"hostname", "NAS.example"}, {"port", 22}}),
            json::array{"nas"});

  backend.call("km_logout");
  EXPECT_EQ(backend.call("host_list_cached"), json::array());
  EXPECT_EQ(backend.error_of("host_get_data", {{"hostId", "web"}, {"includePassword", true}}),
            "Host not loaded: web");
}

}  // namespace
}  // namespace vostel
