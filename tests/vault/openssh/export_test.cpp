/*
 * Lets `ssh` itself judge the exported configurations. The `Exports` tests load keys, identities
 * and hosts straight into the vault's state with `add`, export the chosen ones with `all`, and ask
 * `resolve` what `ssh -G` makes of the file written on the way. The order matters: a host or key
 * must be added before `all`, and `all` must run before `resolve`. Hosts that must not be exported
 * are checked through the result alone. The last test takes the longer path through backend calls,
 * from scanning a configuration to exporting it again.
 */
#include "vault/openssh/export.h"

#include <fmt/ranges.h>
#include "config_folder.h"
#include "support/backend.h"
#include "vault/vault.h"

namespace vostel::vault::openssh {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Joins an open vault with a home folder of its own, so that whatever is exported from the one can
// be read by `ssh` in the other.
class Exports : public Vault, protected ConfigFolder {
 protected:
  /// Its id is its name.
  void add(SshHost host) {
    // Copied first, because the next line moves the host, and its name with it.
    auto id = host.name;
    must(hosts().load_host(id, std::move(host)));
  }
  // Loads an entry that holds just its decrypted payload. The vault has nothing to decrypt here,
  // so a test can refer to the entry by any id it likes.
  void add(std::string id, DecryptedPayload payload) {
    must(state().load_entry(id, {{}, std::make_shared<DecryptedPayload>(std::move(payload)), {}}));
  }
  // Also writes the text to `exported` in the home folder, replacing the previous export there.
  // `resolve` reads that file, so it sees the latest call.
  ConfigExport all(std::vector<ExportHostRef> chosen) {
    auto result = export_ssh_config(hosts(), state(), "My work", chosen);
    write("exported", result.text);
    return result;
  }
};

// The names and values are chosen to break a careless export: spaces, quotes, backslashes, "#", a
// leading "-" or "=", an IPv6 address with a zone, and two names that differ only in case.
TEST_F(Exports, ResolveToTheSameSettingsInSsh) {
  add("key", SshKeyPayload{.label = "my key", .private_key = SecureString("x")});
  add("token", SshKeyPayload{.label = "token"});
  add("me", IdentityPayload{.username = "john \"doe\" \\ #", .ssh_key_id = "key"});
  // Its second forward has an id but no ports, so `ssh` must list just the first one.
  add({.name = "10.0.0.1:22 (old)",
       .host = "fe80::1%eth0",
       .port = 2200,
       .username = "CORP\\al",
       .authType = SshHostAuthType::publicKey,
       .sshKeyId = "key",
       .portForwards = {{{"id", "a"}, {"localPort", 81}, {"targetHost", "::1"}, {"targetPort", 80}},
                        {{"id", "b"}}}});
  // The identity supplies the user here, so "unused" must not appear in the export.
  add({.name = "-web",
       .host = "web",
       .port = 22,
       .username = "unused",
       .authType = SshHostAuthType::identity,
       .identityId = "me",
       .jumpHostIds = {"10.0.0.1:22 (old)", "Gate"}});
  // Without a user name, `ssh` falls back to the local user, "me".
  add({.name = "gate",
       .host = "g1",
       .port = 22,
       .authType = SshHostAuthType::fido2Key,
       .fido2KeyId = "token"});
  // No entry "closed" was added, so the export has to report this key as unreadable and leave
  // `ssh` to its default keys.
  add({.name = "Gate",
       .host = "g2",
       .port = 22,
       .username = "=g",
       .authType = SshHostAuthType::publicKey,
       .sshKeyId = "closed"});

  // "gate" and "-web" are the 2 exported hosts that were chosen. "nobody" does not exist and is
  // not counted. The two jump hosts of "-web" were not chosen, but it cannot connect without them,
  // so they are exported too and listed separately.
  auto result =
      all({{"gate", {}}, {"-web", std::vector<std::string>{"Servers", "a\nHost *"}}, {"nobody", {}}});
  EXPECT_EQ(result.suggestedFileName, "My_work.conf");
  EXPECT_EQ(result.hosts, 2u);
  EXPECT_EQ(result.unreadable, 1u);
  EXPECT_THAT(result.outsideJumpHosts, ElementsAre("10.0.0.1:22 (old)", "Gate"));
  // The line break in the folder's name must disappear. Otherwise "Host *" would begin a line of
  // its own and apply to every host.
  EXPECT_THAT(result.text, HasSubstr("\n# Servers / aHost *\n\nHost _web\n"));
  EXPECT_THAT(result.text, HasSubstr("  # This host's key is on a security key. "));
  EXPECT_THAT(result.text, HasSubstr("  # vostel could not read this host's key. "));

  // Puts what `ssh` understood into one text. A keyword that `ssh` does not print gives an empty
  // list and joins to nothing, which is why some expected texts end in spaces.
  auto told = [&](std::string alias) {
    auto values = resolve(home / "exported", alias);
    return fmt::format("{}@{}:{} {} {} {}", values["user"][0], values["hostname"][0], values["port"][0],
                       values["identityfile"][0], fmt::join(values["proxyjump"], ""),
                       fmt::join(values["localforward"], ""));
  };
  // "Gate" became "Gate-2" because "gate" was already taken, and the jump list has to use the new
  // name as well.
  EXPECT_EQ(told("_web"), "john \"doe\" \\ #@web:22 ~/.ssh/my_key 10.0.0.1_22__old_,Gate-2 ");
  EXPECT_EQ(told("10.0.0.1_22__old_"), "CORP\\al@fe80::1%eth0:2200 ~/.ssh/my_key  81 [::1]:80");
  EXPECT_EQ(told("Gate-2"), "=g@g2:22 ~/.ssh/id_rsa  ");
  EXPECT_EQ(told("gate"), "me@g1:22 ~/.ssh/id_rsa  ");
}

// Keys with the same content share one file, while different keys need different names. "work" and
// "Work" would be the same file where case does not count, so the second becomes "Work-2".
TEST_F(Exports, UseOneFileForEachDistinctKey) {
  auto key = [](std::string label, std::string secret) {
    return SshKeyPayload{
        .label = label, .fingerprint = "SHA256:" + secret, .private_key = SecureString(std::move(secret))};
  };
  add("old", key("work", "a"));
  add("copy of old", key("work", "a"));
  add("new", key("Work", "b"));
  for (auto id : {"old", "copy of old", "new"}) {
    SshHost host{.name = id, .host = "h", .port = 22, .authType = SshHostAuthType::publicKey, .sshKeyId = id};
    // A host can list several keys. They must all be exported, in this order, since `ssh` tries
    // them in turn.
    if (host.sshKeyId == "new") host.extra["sshKeyIds"] = {"new", "old"};
    add(std::move(host));
  }
  auto result = all({{"old", {}}, {"copy of old", {}}, {"new", {}}});
  EXPECT_EQ(resolve(home / "exported", "old")["identityfile"], std::vector<std::string>{"~/.ssh/work"});
  EXPECT_EQ(resolve(home / "exported", "copy_of_old")["identityfile"],
            std::vector<std::string>{"~/.ssh/work"});
  EXPECT_THAT(resolve(home / "exported", "new")["identityfile"], ElementsAre("~/.ssh/Work-2", "~/.ssh/work"));
  EXPECT_THAT(result.text,
              HasSubstr("This file is for the key \"Work\" SHA256:b\n  IdentityFile ~/.ssh/Work-2"));
  // "copy of old" is absent, because its key is already in the file "work" under the id "old".
  std::string files;
  for (auto& [id, name] : result.keys) files += id + ": " + name + "\n";
  EXPECT_EQ(files, "old: work\nnew: Work-2\n");
}

// Any member of a team can write arbitrary text into a host, and `ssh` passes the address to a shell.
TEST_F(Exports, LeaveOutHostsThatSshWouldMisinterpret) {
  auto host = [](std::string name, std::string address, std::vector<std::string> jumps = {}) {
    return SshHost{.name = name, .host = address, .port = 22, .username = "u", .jumpHostIds = jumps};
  };
  add(host("shell", "a'`touch x`'"));
  add(host("option", "-oProxyCommand=x"));
  add(host("behind", "b", {"shell"}));
  add(host("loop", "c", {"pool"}));
  add(host("pool", "d", {"loop"}));
  add(host("lost", "e", {"gone"}));
  // Written out as it is, this name would add a ProxyCommand line, and `ssh` would run that
  // program.
  auto user = host("lines", "f");
  user.username = "u\nProxyCommand x";
  add(std::move(user));

  // "pool" is not chosen. It is reached only as the jump host of "loop".
  auto result =
      all({{"shell", {}}, {"option", {}}, {"behind", {}}, {"loop", {}}, {"lost", {}}, {"lines", {}}});
  // A reason carries those of the jump hosts behind it. "loop" needs "pool", which needs "loop"
  // again, so its text names both before it tells of the loop.
  std::string left_out;
  for (auto& [name, reason] : result.leftOut) left_out += name + ": " + reason + "\n";
  EXPECT_EQ(left_out,
            "shell: ssh does not accept its address.\n"
            "option: ssh does not accept its address.\n"
            "behind: Its jump host \"shell\" was not exported. ssh does not accept its address.\n"
            "loop: Its jump host \"pool\" was not exported. Its jump host \"loop\" was not exported. Its "
            "jump hosts form a loop.\n"
            "lost: One of its jump hosts is not available.\n"
            "lines: Its user name contains a line break or another control character.\n");
  EXPECT_EQ(result.hosts, 0u);
  EXPECT_THAT(result.text, testing::Not(HasSubstr("Host ")));
}

// Imports a configuration as a page does, and exports it again.
TEST(TakenOverHosts, ResolveToTheSameSettingsWhenExportedAgain) {
  ConfigFolder folder;
  auto& home = folder.home;
  test::Backend backend;
  auto user_id =
      backend.call("km_local_vault_create", {{"input", {{"password", ""}}}}).at("userId").as_string();
  test::make_key(home / ".ssh/work");
  auto config =
      folder.write(".ssh/config",
                   "Host web\n HostName web.example.com\n ProxyJump gate,inner\n LocalForward 8080 db:80\n"
                   "Host gate inner\n User ops\nHost inner\n Port 2222\n"
                   "Host *\n User me2\n IdentityFile " +
                       (home / ".ssh/work").string() + "\n");
  // The second scan must find the same, so reading a configuration may not change the outcome of
  // the next scan.
  auto found = backend.call("ssh_config_scan", {{"path", config.string()}});
  EXPECT_EQ(found, backend.call("ssh_config_scan", {{"path", config.string()}}));

  // The key's path is taken from the scan, as the page only knows the files that were reported to
  // it.
  json::object input{{"expectedUserId", user_id},
                     {"path", found.at("keys").at(0).at("path")},
                     {"label", "work"},
                     {"personalWorkspaceId", user_id},
                     {"schemaVersion", 1}};
  auto key = backend.call("ssh_config_seal_key", {{"input", input}});
  EXPECT_EQ(key.at("keyType"), "ed25519");
  backend.call("vm_load_key_entry", {{"encryptedEntry", key.at("entry")}});

  json::array chosen;
  // Each host is sealed under its name as id. The scan lists jump hosts by name, so those lists
  // serve as `jumpHostIds` without translation.
  for (auto& host : found.at("hosts").as_array()) {
    std::string name(host.at("name").as_string());
    json::value payload{{"name", name},
                        {"host", host.at("hostname")},
                        {"port", host.at("port")},
                        {"username", host.at("username")},
                        {"authType", "publicKey"},
                        {"sshKeyId", key.at("entry").at("id")},
                        {"jumpHostIds", host.at("jumpHosts")},
                        {"portForwards", host.at("portForwards")},
                        {"createdAt", 1}};
    backend.call("host_load", {{"encryptedHost", backend.seal(std::string(user_id), name, payload)}});
    chosen.push_back({{"id", name}});
  }
  input = {{"expectedUserId", user_id}, {"workspaceName", "Work"}, {"hosts", chosen}};
  auto exported = backend.call("ssh_config_export", {{"input", input}});
  EXPECT_EQ(exported.at("hosts"), 3);

  // The first value counts in both files: "gate" and "inner" keep the user "ops", while "web" gets
  // "me2" from the last block.
  auto again = folder.write("exported", exported.at("text").as_string());
  for (auto name : {"web", "gate", "inner"}) {
    auto before = folder.resolve(config, name), after = folder.resolve(again, name);
    for (auto keyword : {"hostname", "port", "user", "proxyjump", "localforward"})
      EXPECT_EQ(before[keyword], after[keyword]) << name << " " << keyword;
    // Not compared with the original, which has the full path of the key. The export names the
    // file after the key's label instead.
    EXPECT_THAT(after["identityfile"], ElementsAre("~/.ssh/work"));
  }
  // An export requested for another account than the open one must fail, and the error names that
  // account.
  input["expectedUserId"] = "somebody";
  EXPECT_THAT(backend.error_of("ssh_config_export", {{"input", input}}), HasSubstr("somebody"));
}

}  // namespace
}  // namespace vostel::vault::openssh
