/*
 * Connects to a host through chains of jump hosts and checks the route, the progress events and
 * which server an error names. The fixture starts a real server for each hop and answers the host
 * key questions, so a test can make one hop fail by changing its record, its key or its trust. The
 * last test calls resolve_jump_chain alone, on plain maps, to cover the order, loops, length and
 * team rules without any server.
 */
#include "connect/jump_chain.h"
#include "support/road.h"

namespace vostel::connect {
namespace {

/// Three jump hosts (a, b and c) before the host "box". Each is a server of its own.
class Routes : public Road {
 public:
  Routes() {
    for (auto* name : {"a", "b", "c", "box"}) {
      servers.emplace(name, test::SshdOptions{.authorized_keys = user_key()});
      auto server = host(name, servers.at(name).port());
      // The order of the list is the order of travel: a is reached first, and c opens the tunnel
      // to box.
      if (name == std::string("box")) server.jumpHostIds = {"a", "b", "c"};
      add(std::move(server));
    }
    // Makes every hop ask about its key, so that the answer below decides which of them is
    // trusted.
    must(run(settings_file.change({{"sshHostKeyPolicy", "always"}})));
    // Refuses just the host named in distrusted. While that is empty, every key is accepted.
    answer = [this](const json::object& question) {
      return question.at("hostId") != json::value(distrusted);
    };
  }
  // Errors name a server in this form. The ports differ between runs, so the expected texts are
  // built from it.
  std::string label(std::string name) { return fmt::format("alice@127.0.0.1:{}", servers.at(name).port()); }

  std::map<std::string, Sshd> servers;
  std::string distrusted;
};

TEST_F(Routes, ConnectThroughAllJumpHosts) {
  auto connected = must(run(connect(to("box"))));
  // The key proves that the session ends at box and not at one of the jump hosts.
  EXPECT_EQ(connected->ssh().host_key().line(), servers.at("box").host_key());
  std::string steps;
  for (auto& step : take("ssh-jump-progress")) {
    // Only jump hosts have a hop object. The target's events have none and are printed without a
    // position.
    auto* hop = step.at("hop").if_object();
    steps += fmt::format(
        "{}{} {}; ", std::string_view(step.at("hostName").as_string()),
        hop ? fmt::format(" {}/{}", hop->at("index").to_number<int>(), hop->at("count").to_number<int>())
            : "",
        std::string_view(step.at("stage").as_string()));
  }
  // Each hop is signed in before the next one is contacted, since its tunnel carries the next
  // connection. The target reports no "signedIn" step.
  EXPECT_EQ(
      steps,
      "a 1/3 connecting; a 1/3 verified; a 1/3 signedIn; b 2/3 connecting; b 2/3 verified; b 2/3 signedIn; "
      "c 3/3 connecting; c 3/3 verified; c 3/3 signedIn; box connecting; box verified; ");

  auto port = [&](std::string name) { return servers.at(name).port(); };
  EXPECT_EQ(connected->server().place(),
            fmt::format("127.0.0.1:{} via 127.0.0.1:{}, 127.0.0.1:{}, 127.0.0.1:{}", port("box"), port("a"),
                        port("b"), port("c")));
  EXPECT_TRUE(connector().is_current(*connected));
  // Behind other jump hosts, the same address is another server.
  auto moved = *hosts().find("box");
  moved.jumpHostIds = {"a", "b"};
  add(std::move(moved));
  EXPECT_FALSE(connector().is_current(*connected));
  must(run(connected->disconnect()));
}

TEST_F(Routes, NameTheJumpHostThatFailed) {
  distrusted = "b";
  EXPECT_EQ(error_of(to("box")),
            fmt::format("Failed to connect: Jump host 2/3 \"b\" ({}): Not connected: you did not "
                        "trust this host's key",
                        label("b")));
  EXPECT_THAT(servers.at("b").log(), testing::Not(HasSubstr("for alice")));  // no sign-in was tried
  // The route stopped at b, so c was never contacted.
  EXPECT_EQ(servers.at("c").log(), "");

  distrusted.clear();
  auto b = *hosts().find("b");
  // With an old fingerprint in the record and the known key forgotten, b looks like a server whose
  // key has changed. Accepting the new key must connect and report the update once.
  b.serverFingerprint = "SHA256:old";
  forget_host_key(b.host, b.port);
  add(b);
  EXPECT_EQ(error_of(to("box")), "");
  EXPECT_EQ(take("ssh-fingerprint-updated-b").size(), 1);

  // No server lists this key, so sign-in fails at whichever host uses it. The error names the key
  // by its fingerprint.
  test::make_key(folder / "other");
  auto refused = fmt::format("Authentication failed: The server refused the key {}. Offered: publickey",
                             must(wire::PublicKey::from_line(read_text(folder / "other.pub"))).fingerprint());
  add_key("other", folder / "other");
  b.sshKeyId = "other";
  add(b);
  EXPECT_EQ(error_of(to("box")),
            fmt::format("Failed to connect: Jump host 2/3 \"b\" ({}): {}", label("b"), refused));
  auto box = *hosts().find("box");
  // b still has the refused key, so the route goes around it and the failure moves to the target.
  // Its label then lists the route as well.
  box.jumpHostIds = {"a", "c"};
  box.sshKeyId = "other";
  add(box);
  EXPECT_EQ(error_of(to("box")),
            fmt::format("Failed to connect: Target \"box\" ({}, via a → c): {}", label("box"), refused));
}

/// A key derivation may take a second, so each key must be derived only once, even if several servers use it.
TEST_F(Routes, DeriveEachKeyOnlyOnce) {
  Sshd far({.authorized_keys = add_locked_key("locked", 1)});
  // A jump host of the first jump host.
  auto entrance = host("entrance", far.port());
  entrance.sshKeyId = "locked";
  add(entrance);
  auto a = *hosts().find("a");
  // This puts entrance in front of the whole route: entrance, a, b, c, box.
  a.jumpHostIds = {"entrance"};
  add(a);
  // The first connection derives the key once. The second finds it already parsed and derives
  // nothing.
  for (size_t derivations : {1, 0}) {
    EXPECT_EQ(error_of(to("box")), "");
    EXPECT_EQ(take("ssh-key-decrypt-start").size(), derivations);
  }
}

TEST_F(Routes, ReportWhyAJumpHostOpensNoTunnel) {
  // Sign-in works on this server, but it refuses to forward, so the error must blame a and name b
  // as the next stop.
  Sshd closed({.config = "AllowTcpForwarding no", .authorized_keys = user_key()});
  add(host("a", closed.port()));
  EXPECT_EQ(
      error_of(to("box")),
      fmt::format(
          "Failed to connect: Jump host 1/3 \"a\" (alice@127.0.0.1:{}) could not open a tunnel to \"b\" "
          "({}): forwarding is not allowed there (AllowTcpForwarding)",
          closed.port(), label("b")));
  // Nothing listens on port 1, so here a itself can't be reached.
  add(host("a", 1));
  EXPECT_THAT(
      error_of(to("box")),
      HasSubstr("\"a\" (alice@127.0.0.1:1): Failed to connect to SSH server: Connection refused. Is an "
                "SSH server listening on port 1?"));
}

TEST(JumpChain, BeginsWithTheJumpHostsOfTheFirstJumpHost) {
  using Map = std::map<std::string, std::pair<std::vector<std::string>, std::string>>;  // jump hosts and team
  // Returns the ids of the hops in order of travel, without the target, or the error text. An
  // empty team stands for a personal host.
  auto route = [](const Map& map, std::string target) {
    std::unordered_map<std::string, vault::SharedHost> hosts;
    for (auto& [id, way] : map)
      hosts[id] = std::make_shared<vault::SshHost>(
          vault::SshHost{.name = "<" + id + ">",
                         .jumpHostIds = way.first,
                         .teamId = way.second.empty() ? std::nullopt : std::optional(way.second)});
    auto hops = resolve_jump_chain(hosts, target);
    if (!hops) return hops.error().text;
    std::string ids;
    for (auto& hop : *hops) ids += hop.host_id;
    return ids;
  };
  Map chain;
  // Each host from a to i has the next letter as its jump host, and j has none. From b the route
  // has the eight hops c to j and is just allowed. From a it has nine.
  for (char id = 'a'; id < 'j'; ++id) chain[{id}] = {{std::string(1, char(id + 1))}, ""};
  chain["j"] = {};
  std::string
      self = "\"<t>\" would be connected through itself. Check its jump hosts.",
      twice =
          "The route would go through \"<a>\" twice. Check the jump hosts of this host and of its first "
          "jump host.",
      long_way = "The route has more than 8 jump hosts.",
      foreign =
          "Jump host \"<a>\" is not in the team of the host that names it. A team host can only be "
          "connected through hosts of the same team.";
  struct Case {
    Map map;
    std::string target, expected;
  };
  // In the second case t names a and b. The jump host of a comes first, which gives "cab", but d
  // is ignored because b is reached from a. The team rule works one way: a team host can't use a
  // personal jump host or one of another team, while a personal host can use a team's.
  for (auto& [map, target, expected] : std::initializer_list<Case>{
           {{{"t", {}}}, "t", ""},
           {{{"t", {{"a", "b"}, ""}}, {"a", {{"c"}, ""}}, {"b", {{"d"}, ""}}, {"c", {}}}, "t", "cab"},
           {{{"t", {{"t"}, ""}}}, "t", self},
           {{{"t", {{"a"}, ""}}, {"a", {{"t"}, ""}}}, "t", self},
           {{{"t", {{"a", "a"}, ""}}, {"a", {}}}, "t", twice},
           {{{"t", {{"a"}, ""}}, {"a", {{"b"}, ""}}, {"b", {{"a"}, ""}}}, "t", twice},
           {chain, "b", "jihgfedc"},
           {chain, "a", long_way},
           {{{"t", {{"a"}, "x"}}, {"a", {}}}, "t", foreign},
           {{{"t", {{"a"}, "x"}}, {"a", {{}, "y"}}}, "t", foreign},
           {{{"t", {{"a"}, ""}}, {"a", {{}, "y"}}}, "t", "a"},
       })
    EXPECT_EQ(route(map, target), expected);
  // A jump host that no longer exists is an error, with its id in brackets at the end.
  EXPECT_THAT(route({{"t", {{"gone"}, ""}}}, "t"),
              testing::EndsWith("Edit the host and choose its jump hosts again. [gone]"));
}

}  // namespace
}  // namespace vostel::connect
