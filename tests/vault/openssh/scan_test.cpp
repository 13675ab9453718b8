/*
 * Compares what `scan_config` finds in a configuration with what `ssh` makes of the same text.
 * `scan` writes the text into the temporary home folder and reads it back. For settings that `ssh
 * -G` resolves, the two `told` functions bring both answers into one form, so a difference shows
 * as unequal texts. Where `ssh -G` does not help, such as with tokens, reports and warnings, the
 * expected texts are written out or taken from a real run of `ssh`. Files that a configuration
 * refers to must be written before the scan.
 */
#include "vault/openssh/scan.h"

#include <fmt/ranges.h>
#include <gmock/gmock.h>
#include <pwd.h>

#include "config_folder.h"
#include "support/must.h"
#include "wire/keys/blob.h"
#include "wire/keys/private_key_parts.h"

namespace vostel::vault::openssh {
namespace {

using test::must;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// Each test gets its own home folder, so files written by one cannot change what another finds.
class Scans : public testing::Test, protected ConfigFolder {
 protected:
  // The last argument takes the place of /etc/ssh, so the computer's own settings have no
  // influence. Each call replaces the configuration of the previous one.
  ConfigScan scan(std::string_view text) {
    return must(scan_config(write(".ssh/config", text), home.path(), "me", home / "etc"));
  }
};

// The settings that `ssh -G` prints and a host of the vault can hold, as one text for each host.

std::string told(const ScannedHost& host) {
  // A forward from 8080 to port 80 of "db" becomes " 8080>[db]:80", with the brackets that `ssh
  // -G` also prints.
  std::string forwards;
  for (auto& forward : host.portForwards)
    forwards += fmt::format(" {}>[{}]:{}", forward.localPort, forward.targetHost, forward.targetPort);
  return fmt::format("{}@{}:{} via {} with {}{}", host.username, host.hostname, host.port,
                     fmt::join(host.jumpHosts, ","), fmt::join(host.keyPaths, ","), forwards);
}

// Takes the values as a copy, since it rewrites key paths and jump hosts to match the form of the
// scan.
std::string told(std::map<std::string, std::vector<std::string>> values, const std::string& home) {
  std::string forwards;
  for (auto& text : values["localforward"]) {
    auto from = text.substr(0, text.find(' '));
    forwards += fmt::format(" {}>{}", from.substr(from.rfind(':') + 1), text.substr(from.size() + 1));
  }
  std::vector<std::string> keys;
  for (auto& path : values["identityfile"]) {
    // `ssh -G` leaves "~" as it is, while the scan gives full paths.
    if (path.starts_with("~")) path.replace(0, 1, home);
    bool is_used = path != "none" && values["pubkeyauthentication"][0] != "false";
    // `ssh -G` also prints its default key files when a host names none. Those that do not exist
    // are dropped, or they would count as differences.
    if (is_used && std::filesystem::exists(path)) keys.push_back(path);
  }
  auto& jumps = values["proxyjump"];
  for (auto& way : jumps) way = way.substr(way.starts_with("ssh://") ? 6 : 0);
  return fmt::format("{}@{}:{} via {} with {}{}", values["user"][0], values["hostname"][0], values["port"][0],
                     jumps.empty() ? "" : jumps[0], fmt::join(keys, ","), forwards);
}

// Each text is a complete configuration, scanned on its own. No expected values are needed,
// because `ssh` provides them. A new entry may only use settings that the vault can import for all
// its hosts, as the test also requires that none is skipped.
constexpr std::string_view configurations[] = {
    // the first value counts, whichever block says it
    "Port 2200\nHost web\n Port 1\n User alice\nHost *\n User bob\n HostName %h.example.com\n",
    // patterns, negated ones, and several names in a line
    "Host web-1 web-2 !web-3\n User a\nHost web-? !web-2\n Port 5\nHost w*b*\n HostName x\n",
    // quotes, escapes, comments, "=" and other letters
    "host=a \"c\" # d\n  USER = \"john \\\"doe\\\" # x\" # y\n\tport=7\r\nHost e#f\n User 'it''s'\n",
    "Host web\n User CORP\\alice\n HostName 100%%\n",
    // Match, also with what is only known at its end
    "Host web\n HostName web.example.com\nMatch host *.example.com,!x originalhost WEB\n User u\n"
    "Match !host web.* user me\n Port 9\nMatch localuser you\n Port 10\nMatch host=web.example.com\n Port "
    "11\n",
    "Host web\n HostName Web.Example.com\nHost web.example.com\n User late\nMatch final host *.com\n Port "
    "77\n"
    "Match !final\n Port 78\n",
    "Match all\n Port 3\nHost web\n Port 4\n",
    // the host name is fixed before the final pass
    "Host web db\n User u\nHost db\n HostName d\nMatch final\n HostName late\n Port 5\nMatch host late\n "
    "User x\n",
    "Host web\n User u\nMatch canonical\n HostName late\nMatch final user u\n Port 6\n",
    // included files apply only where the block that includes them does
    "Host web\n Include part/*\n User after\nHost other\n Port 8\nInclude ~/none ~/one\n",
    // jump hosts
    "Host web\n ProxyJump gate,me@inner:2222\nHost gate\n User g\nHost inner\n Port 22\nHost *\n ProxyJump "
    "none\n",
    "Host web\n ProxyCommand none\n ProxyJump gate\nHost db\n ProxyJump ssh://x@gate:33,inner\n",
    // forwards
    "Host web\n LocalForward 8080 db:80\n LocalForward 127.0.0.1:8081 [::1]:81\n LocalForward localhost:8082 "
    "d:8\n"
    "Host *\n LocalForward 9090 late:90\n",
    // keys
    "Host web\n IdentityFile ~/.ssh/work\n IdentityFile ~/.ssh/work\nHost *\n IdentityFile \"~/.ssh/my "
    "key\"\n",
    "Host web\n IdentityFile none\nHost db\n User x\n",
    "Host web\n PubkeyAuthentication no\n IdentityFile ~/.ssh/work\nHost db\n PubkeyAuthentication yes\n",
};

// To cover another rule of `ssh`, add a text to `configurations`.
TEST_F(Scans, FindTheSameSettingsAsSsh) {
  write(".ssh/part/1", "User one\nHost other\n Port 6\nHost w*\n Port 7\n");
  write(".ssh/part/2", "HostName two\n");
  // Despite its value, it applies only to "other", whose block has the Include.
  write("one", "HostName always\n");
  // The scan keeps a key that a host names even if the file is missing, but `told` drops it from
  // the answer of `ssh`. The named keys must therefore exist for both to agree. "id_ed25519" is
  // one of the defaults.
  for (auto name : {"work", "my key", "id_ed25519"}) test::make_key(home / ".ssh" / name);
  for (auto text : configurations) {
    auto found = scan(text);
    // Without this, a scan that finds nothing would pass, as the loop below would have nothing to
    // compare.
    EXPECT_THAT(found.hosts, Not(IsEmpty()));
    EXPECT_THAT(found.skipped, IsEmpty());
    for (auto& host : found.hosts) {
      SCOPED_TRACE(fmt::format("{} in\n{}", host.name, text));
      // A jump host of the scan may be called "me@inner:2222", which `ssh` takes as an address.
      auto name = host.name.contains(':') ? "ssh://" + host.name : host.name;
      EXPECT_EQ(told(host), told(resolve(home / ".ssh/config", name), home.path()));
    }
  }
}

// `ssh -G` prints these values as they are written.
TEST_F(Scans, ExpandTokensAsSshDoesWhenItConnects) {
  // "~name" stands for the home folder in the real list of users, not for the temporary one.
  auto* me = getpwuid(geteuid());
  std::string computer(256, '\0');
  gethostname(computer.data(), computer.size());
  // Cuts the buffer at the end of the name. The zeros after it would otherwise become part of the
  // expected path.
  computer.resize(computer.find('\0'));
  // The two spaces after "via" enclose an empty list of jump hosts.
  auto keys = [&](std::string path) { return "u@a.b:7 via  with " + path; };
  struct Case {
    std::string line, expected;
  };
  // All lines go into a block with host name "a.b", user "u" and port 7. So "%r@%n-gate:%p"
  // becomes "u@web-gate:7": %n is the name as typed, %h the resolved one. A ProxyCommand is
  // imported as a jump host only if it is an `ssh` that forwards to this very host and port with
  // options the scan understands. %k is the alias of the host key or else the typed name, and %j
  // the last jump host without its user and port.
  for (auto& [line, expected] : std::initializer_list<Case>{
           {"ProxyJump %r@%n-gate:%p,gw.%h", "u@a.b:7 via u@web-gate:7,gw.a.b with "},
           {"ProxyCommand ssh -W %h:%p gate", "u@a.b:7 via gate with "},
           {"ProxyCommand /usr/bin/ssh -q gate -W [%h]:%p 2>/dev/null", "u@a.b:7 via gate with "},
           {"ProxyCommand ssh -o StrictHostKeyChecking=no -p 2222 -l bob -qW %h:%p gate",
            "u@a.b:7 via bob@gate:2222 with "},
           {"ProxyCommand ssh -i key -W %h:%p gate", "not imported"},
           {"ProxyCommand ssh gate nc %h %p", "not imported"},
           {"ProxyCommand ssh -W other:22 gate", "not imported"},
           {"ProxyCommand ssh -W %h:%p", "not imported"},
           {"IdentityFile /%n-%h-%p-%r-%u-%k-%i", keys(fmt::format("/web-a.b-7-u-me-web-{}", getuid()))},
           {"HostKeyAlias x\n IdentityFile /%k-%l-%L",
            keys("/x-" + computer + "-" + computer.substr(0, computer.find('.')))},
           {"ProxyJump first,me@gate:2222\n IdentityFile /%j", "u@a.b:7 via first,me@gate:2222 with /gate"},
           {fmt::format("IdentityFile ~{}/.ssh/key", me->pw_name),
            keys(fmt::format("{}/.ssh/key", me->pw_dir))},
       }) {
    auto found = scan("Host web\n HostName a.b\n User u\n Port 7\n " + line + "\n");
    // Searched by name, since jump hosts are in the list too. A host that could not be imported is
    // missing from it.
    auto web = std::ranges::find(found.hosts, "web", &ScannedHost::name);
    EXPECT_EQ(web == found.hosts.end() ? "not imported" : told(*web), expected) << line;
  }
}

// %C depends on the name of the computer, so no fixed text can be expected. The path is taken from
// the debug output of `ssh` instead.
TEST_F(Scans, ExpandTheHashOfAConnectionAsSshDoes) {
  std::string text = "Host web\n HostName a.b\n User u\n Port 7\n IdentityFile /%C\n";
  // The command `false` ends at once, so `ssh` reports its key file without reaching any host. The
  // configuration's path is passed as $0, which keeps the shell from interpreting it.
  auto used = test::run_program({"sh", "-c",
                                 "ssh -v -o ProxyCommand=false -F \"$0\" web 2>&1 |"
                                 " sed -n 's/.*identity file \\(.*\\) type.*/\\1/p' | head -n 1",
                                 write("ssh_config", text)});
  EXPECT_EQ(scan(text).hosts.at(0).keyPaths.at(0) + "\n", used);
}

// "Match final" makes `ssh` go through the configuration a second time. The user "u" shows that
// this pass took place. It meets the same LocalForward again, which must neither be added twice
// nor be reported as left out.
TEST_F(Scans, ImportAForwardOnceWhenTheConfigurationIsAppliedTwice) {
  auto found = scan("Host web\n LocalForward 82 db:1\nMatch final\n User u\n");
  EXPECT_EQ(found.hosts.at(0).username, "u");
  EXPECT_EQ(found.hosts.at(0).portForwards.size(), 1u);
  EXPECT_THAT(found.hosts.at(0).leftOut, IsEmpty());
}

TEST_F(Scans, ReportWhatIsNotImported) {
  // "web" and "Web" count as one host. Of its forwards, one is a socket, one listens on all
  // addresses and two want port 82, so a single one remains.
  auto found = scan(
      "Host web Web\n HostKeyAlias x\n remoteforward 1 a:1\n DynamicForward 1080\n ForwardAgent no\n"
      " LocalForward /run/x db:1\n LocalForward *:81 db:1\n LocalForward 82 db:1\n LocalForward 127.0.0.1:82 "
      "db:2\n"
      " ServerAliveInterval 5\n"
      "Host six\n ProxyJump far,[::1]:44\n"
      "Host old\n ProxyJump none\n ProxyCommand nc %h %p\n"
      "Host behind\n ProxyJump far,old\n"
      "Host loop\n ProxyJump Loop\n"
      "Host bad\n Port ssh\n"
      "Host *\nHost n* !nas\n User \"open\n"
      "Match host web exec \"touch ran\"\n User evil\nMatch version x\n User evil\nMatch host x\n User x\n");
  // Hosts with a block come first, in their order: "web" and "six". The jump hosts that "six"
  // needs follow.
  ASSERT_EQ(found.hosts.size(), 4u);
  EXPECT_EQ(found.hosts[0].name, "web");
  // Neither "User evil" may apply: their sections are skipped because the conditions cannot be
  // decided.
  EXPECT_EQ(found.hosts[0].username, "me");
  // Keywords appear as they were written and once each, although several forwards were left out.
  // "ForwardAgent no" asks for nothing and is not listed.
  EXPECT_THAT(found.hosts[0].leftOut,
              ElementsAre("HostKeyAlias", "remoteforward", "DynamicForward", "LocalForward"));
  ASSERT_EQ(found.hosts[0].portForwards.size(), 1u);
  EXPECT_EQ(found.hosts[2].name, "far");  // jump hosts without a block of their own
  EXPECT_EQ(found.hosts[3].name, "[::1]:44");
  EXPECT_EQ(found.hosts[3].hostname, "::1");
  EXPECT_EQ(found.hosts[3].port, 44);

  // "behind" comes last although it is written before "loop": that it cannot be imported only
  // follows from "old" being skipped.
  std::string skipped;
  for (auto& host : found.skipped) skipped += host.name + ": " + host.reason + "\n";
  EXPECT_EQ(skipped,
            "old: It needs ProxyCommand, which vostel does not support.\n"
            "loop: It is its own jump host.\n"
            "bad: Its port is not valid: ssh\n"
            "behind: Its jump host \"old\" cannot be imported.\n");
  EXPECT_THAT(found.patterns, ElementsAre("Host n* !nas"));
  std::string matches;
  for (auto& match : found.matches) matches += match.line + ": " + match.reason + "\n";
  EXPECT_EQ(matches,
            "Match host web exec \"touch ran\": vostel does not run programs from the configuration, so this "
            "section was skipped.\n"
            "Match version x: vostel does not support this condition, so this section was skipped.\n");
  // The quote is never closed. One unreadable line gives a warning with its number, and the rest
  // of the file still counts.
  EXPECT_THAT(found.warnings, ElementsAre(HasSubstr("config, line 24, could not be read: User \"open")));
}

TEST_F(Scans, WarnAboutWhatOnlySshReadsForTheseHosts) {
  write("etc/ssh_config", "Host web*\n ProxyJump gate\n User other\n SendEnv LANG\nHost db\n Port 5\n");
  // "db" sets its own port, which comes before the 5 of the system's file, so there is nothing to
  // warn about.
  EXPECT_THAT(scan("Host db\n Port 6\n").warnings, IsEmpty());

  write(".ssh/known_hosts", "@revoked web ssh-ed25519 AAAA\n");
  auto found = scan(
      "CanonicalizeHostname yes\nCanonicalDomains corp.example\n"
      "Host web db.example\n User u\nHost behind\n ProxyJump web\n");
  // Just ProxyJump is named, because "web" has its own user, and SendEnv is not something to warn
  // about. The warning shows the usual path, though the test reads the file from its home folder.
  EXPECT_THAT(
      found.warnings,
      ElementsAre("CanonicalizeHostname: \"ssh web\" may connect to web.corp.example, with the settings "
                  "for that name.",
                  "Settings in /etc/ssh/ssh_config, which \"ssh\" also uses for these hosts: ProxyJump.",
                  "Known host keys: vostel asks about the key of each host when it first connects, "
                  "also if that key is revoked."));
  // "web" is the one host here that the pattern "web*" of the system's file matches.
  std::vector<size_t> left_out;
  for (auto& host : found.hosts) left_out.push_back(host.leftOut.size());
  EXPECT_THAT(left_out, ElementsAre(1, 0, 0));
}

// Covers a key that is open, encrypted, missing or on a security key, and a path to a public key.
TEST_F(Scans, ReportTheStateOfKeyFiles) {
  test::make_key(home / ".ssh/open");
  test::run_program({"ssh-keygen", "-q", "-t", "ed25519", "-N", "secret", "-f", home / ".ssh/closed"});
  // Builds the public half of a security key by hand, since creating a real one needs the device.
  // The file gets a handle where other keys have their secret.
  Bytes on_device;
  wire::BlobWriter(on_device).string("sk-ssh-ed25519@openssh.com").string(Bytes(32, 1)).string("ssh:");
  auto touched = wire::PrivateKeyParts::join(must(wire::PublicKey::from_blob(on_device)),
                                             wire::SecurityKeyHandle{{1}, "ssh:", 1});
  write(".ssh/touch", touched.to_openssh("").view());
  auto found = scan(
      "Host a\n IdentityFile %d/.ssh/open\nHost b\n IdentityFile ~/.ssh/open.pub\n"
      "Host *\n IdentityFile ${HOME_OF_NOBODY}/x\n IdentityFile .ssh/closed\n"
      " IdentityFile ~/.ssh/touch\n");
  // Each line has the file's name, whether it exists, is encrypted and has a fingerprint, then its
  // hosts and any refusal. The order is that of first use: "open.pub" is last because only "b"
  // names it, after all keys of "a" are listed. "closed" has a fingerprint without its passphrase,
  // as the OpenSSH format keeps the public key readable.
  std::string keys;
  for (auto& key : found.keys)
    keys +=
        fmt::format("{} {} {} {} {}{}\n", fs::path(key.path).filename().string(), key.exists, key.encrypted,
                    key.fingerprint.has_value(), fmt::join(key.hosts, ","), key.refusal.value_or(""));
  EXPECT_EQ(keys,
            "open true false true a\nx false false false a,b\nclosed true true true a,b\n"
            "touch true false true a,bThis key is on a security key. Its file alone cannot sign in.\n"
            "open.pub false false false b\n");
}

// Each host has its own block. Comparing every host with every block took more than a minute.
TEST_F(Scans, HandleThousandsOfHostsQuickly) {
  std::string text;
  for (int i = 0; i < 5000; ++i) text += fmt::format("Host h{0}\n HostName {0}.example.com\n", i);
  auto begun = std::chrono::steady_clock::now();
  // The last block matches all 5000 hosts, so a shortcut that looks up blocks by exact name must
  // still apply patterns.
  auto found = scan(text + "Host *\n User u\n");
  EXPECT_LT(std::chrono::steady_clock::now() - begun, std::chrono::seconds(10));
  ASSERT_EQ(found.hosts.size(), 5000u);
  EXPECT_EQ(found.hosts.back().hostname, "4999.example.com");
  EXPECT_EQ(found.hosts.back().username, "u");
}

// Nothing that contains itself, nor a pipe that no one writes to, may block the scan.
TEST_F(Scans, EndWhenFilesOrJumpHostsAreEndless) {
  // The value contains its own name. Replacing until nothing is left would never end, so it may be
  // replaced just once, and the inner reference stays in the path.
  setenv("ENDLESS_NAME", "a${ENDLESS_NAME}", 1);
  auto key = scan("Host a\n IdentityFile ~/.ssh/${ENDLESS_NAME}\n").keys.at(0);
  EXPECT_EQ(fs::path(key.path).filename(), "a${ENDLESS_NAME}");
  // Opening a pipe to read waits until someone writes to it, so the scan must not open it like a
  // regular file.
  mkfifo((home / "pipe").c_str(), 0600);
  // The file includes itself twice, so each level doubles the work: 16 levels would already mean
  // 65536 files. A limit on depth alone is not enough, hence the warning about the number of
  // files.
  auto found = scan("Host a\n User u\nInclude config config\nInclude ~/pipe\n");
  EXPECT_EQ(found.hosts.size(), 1u);
  EXPECT_THAT(found.warnings, testing::Contains(HasSubstr("Too many files")));
  // Each jump host needs another one: "a" needs "gate.a", which needs "gate.gate.a", and so on.
  // The scan stops after ten of them, and with "a" itself that makes 11 skipped hosts.
  found = scan("Host a\nHost *\n ProxyJump gate.%h\n");
  EXPECT_THAT(found.hosts, IsEmpty());
  ASSERT_EQ(found.skipped.size(), 11u);
  EXPECT_EQ(found.skipped.front().reason, "It has too many jump hosts.");
  // A missing main configuration is an error, unlike a missing included file, which the
  // configurations above pass over silently.
  auto missing = scan_config(home / "absent", home.path(), "me");
  EXPECT_THAT(missing.error().text, testing::EndsWith("absent could not be read: No such file or directory"));
}

}  // namespace
}  // namespace vostel::vault::openssh
