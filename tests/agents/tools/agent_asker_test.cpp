/*
 * Puts one state of the server's key at a time into the known hosts and asks an AgentAsker whether
 * an agent may connect with it. refusal() resets the pin, builds the asker and its target, and
 * turns the outcome into a text, so that each line of the test reads as a state and a policy that
 * lead to a message. It also checks that asking leaves the pins unchanged.
 */
#include "agents/tools/agent_asker.h"

#include "support/road.h"

namespace vostel::agents {
namespace {

using settings::HostKeyPolicy;
using testing::HasSubstr;
using testing::StartsWith;

/// What this device knows of the server's key.
enum class Known { nothing, another, seen, confirmed };

class AgentAskerTest : public connect::Road {
 protected:
  const wire::PublicKey key =
      test::must(wire::parse_private_key(connect::read_text(folder / "user"))).public_key();

  /// Why an agent may not connect; empty when it may.
  std::string refusal(Known known, HostKeyPolicy policy, bool password = false, std::string identity = {}) {
    forget_host_key("127.0.0.1", 22);
    // For `another` the false fingerprint is pinned as merely seen, so the asker meets a pin that
    // doesn't match and not a missing one.
    auto fingerprint = known == Known::another ? "SHA256:other" : key.fingerprint();
    if (known != Known::nothing)
      test::must(run(known_hosts().change([=](connect::KnownHosts& hosts) {
        return known == Known::confirmed ? hosts.pin_confirmed("127.0.0.1", 22, fingerprint)
                                         : hosts.pin_seen("127.0.0.1", 22, fingerprint);
      })));
    auto input = to("box");
    if (!identity.empty()) input.overrideIdentityId = identity;
    AgentAsker asker(back_end, known_hosts(), policy, input);
    connect::HostKeyTarget target{
        {}, "box", std::make_shared<vault::SshHost>(host("box", 22)), "alice", password};
    auto before = run(known_hosts().load())->pins;
    auto trusted = run(asker.trust(target, key));
    EXPECT_EQ(run(known_hosts().load())->pins, before);  // nothing is learned
    // The user name is available only after trust() has succeeded; after a refusal it must be
    // empty.
    EXPECT_EQ(asker.username(), trusted ? "alice" : "");
    return trusted ? "" : trusted.error().text;
  }
};

TEST_F(AgentAskerTest, TrustsOnlyWhatIsKnown) {
  using enum HostKeyPolicy;
  EXPECT_THAT(refusal(Known::nothing, refuse), HasSubstr("Its fingerprint is " + key.fingerprint()));
  EXPECT_THAT(refusal(Known::nothing, password),
              StartsWith("vostel has not seen the host key of \"box\" yet."));
  EXPECT_THAT(refusal(Known::another, password), StartsWith("\"box\" presents another host key"));
  EXPECT_EQ(refusal(Known::seen, password), "");
  EXPECT_THAT(refusal(Known::seen, always), StartsWith("vostel connects to \"box\" only once"));
  EXPECT_THAT(refusal(Known::seen, password, true), StartsWith("A password goes to \"box\" only once"));
  EXPECT_EQ(refusal(Known::confirmed, always, true), "");
  EXPECT_THAT(refusal(Known::confirmed, always, false, "me"),
              StartsWith("Your identity for \"box\" is not approved"));
}

}  // namespace
}  // namespace vostel::agents
