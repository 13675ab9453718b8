/*
 * Breaks the connection under a running tunnel in several ways and checks whether it reconnects,
 * keeps programs waiting or gives up. The fixture puts a relay in front of an SSH server and
 * forwards a local port through both to a service that echoes lines. An answer from ask() thus
 * proves that the whole path works, while state() and wait_for() show what the tunnel reports
 * about itself. Tests cut the relay, drop connections at the server or change the saved host, and
 * often schedule the repair with later() because the question that waits for it runs on the same
 * loop.
 */
#include <fcntl.h>
#include <net/if.h>
#include <sched.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/read_until.hpp>
#include <boost/asio/write.hpp>
#include <cstring>

#include "sessions/forwards/tunnels.h"
#include "support/relay.h"
#include "support/reserved_port.h"
#include "support/road.h"

namespace vostel::sessions {
namespace {

using namespace connect;
using rt::asio::ip::tcp;
using testing::StartsWith;

/// Tunnels whose connections break, with shorter waits.
class Comebacks : public Road {
 public:
  // The hook is set before sign_in(), so that the session's tunnels are made with the short waits.
  // The host entry leads to the relay's port instead of the server's, which lets a test cut the
  // connection while the server keeps running.
  Comebacks() {
    make_more_states = [this](account::Scope& scope) {
      auto& sessions = scope.make<Sessions>(scope);
      scope.make<Tunnels>(
          Tunnels::States{events,
                          sessions,
                          scope.get<ConnectionManager>(),
                          {scope, settings::Settings(settings_file), scope.get<vault::HostManagerState>(),
                           scope.get<KnownHostsStore>(), scope.get<Connector>(), *watch}},
          LastingConnection::Pace{.first_wait = 50ms, .silence = 100ms, .silence_when_wanted = 100ms});
    };
    sign_in("u2");
    add_key("user", folder / "user");
    auto box = host("box", network.port());
    add(box);
    TunnelStartInput input;
    input.hostEntryId = "box";
    input.forwards = std::vector<vault::ForwardSpec>{{"a", {}, port, "127.0.0.1", echo.port()}};
    must(run(start(input)));
  }
  void TearDown() override {
    // The tunnels were given the watch, so the session ends before the watch does.
    keys.end_session();
    watch.reset();  // the loop runs until nothing is left to wait for
    Road::TearDown();
  }

  Task<Result<TunnelStartResult>> start(TunnelStartInput input) {
    // Starting needs a turn, which is awaited before start() is called.
    co_return co_await tunnels().start(std::move(input), co_await tunnels().turn());
  }
  Tunnels& tunnels() { return keys.scope()->get<Tunnels>(); }
  // Describes the first tunnel, the only one the fixture starts. Both parts are JSON, so a tunnel
  // without an error gives "open" in quotes, followed by null.
  std::string state() {
    auto list = tunnels().list();
    return list.empty()
               ? "none"
               : fmt::format("{} {}", record::to_text(list[0].state), record::to_text(list[0].error));
  }
  // Tries up to 500 times, 10 ms apart, so for about 5 seconds, and then returns whatever the
  // state is. A timeout therefore shows up in the caller's comparison. The lambda gets its values
  // as parameters because a coroutine keeps those, but not the captures of a temporary lambda.
  std::string wait_for(TunnelState wanted) {
    return run([](Comebacks& test, TunnelState wanted) -> Task<std::string> {
      for (int tries = 0; tries < 500 && test.tunnels().list()[0].state != wanted; ++tries)
        co_await rt::sleep_for(10ms);
      co_return test.state();
    }(*this, wanted));
  }

  /// Breaks the connection. The next sign-in takes seconds, and is rejected then.
  void sign_in_slowly() {
    test::make_key(folder / "unknown");
    add_key("unknown", folder / "unknown");
    auto changed = *hosts().find("box");
    changed.sshKeyId = "unknown";
    add(std::move(changed));
    server.drop_connections();
    wait_for(TunnelState::reconnecting);
    run([]() -> Task<bool> {
      // The first wait before reconnecting is 50 ms, so after half a second the sign-in with the
      // unknown key is under way and hangs in the server's 5-second command.
      co_await rt::sleep_for(500ms);
      co_return true;
    }());
  }

  /// Opens a program's connection to the forward's port. Child processes must not inherit it, as they would
  /// keep it open.
  Task<tcp::socket> connect_program() {
    // The socket is opened before it is connected, so that the flag can be set in time.
    tcp::socket socket(back_end, tcp::v4());
    ::fcntl(socket.native_handle(), F_SETFD, FD_CLOEXEC);
    co_await socket.async_connect({rt::asio::ip::address_v4::loopback(), port},
                                  rt::asio::as_tuple(rt::asio::use_awaitable));
    co_return socket;
  }

  /// Connects to the forward's port, sends a line and returns the response.
  Task<std::string> ask(std::string text) {
    // Errors are returned instead of thrown, so a connection that is refused or closed without a
    // response gives an empty string.
    constexpr auto as_result = rt::asio::as_tuple(rt::asio::use_awaitable);
    auto socket = co_await connect_program();
    std::string answer;
    co_await rt::asio::async_write(socket, rt::asio::buffer(text += "\n"), as_result);
    co_await rt::asio::async_read_until(socket, rt::asio::dynamic_buffer(answer), '\n', as_result);
    co_return answer;
  }

  // Returns at once; `act` runs on the loop while the test waits for something else. What it
  // refers to must still exist then.
  void later(std::chrono::milliseconds pause, std::function<void()> act) {
    rt::spawn(back_end, [](auto pause, auto act) -> Task<> {
      co_await rt::sleep_for(pause);
      act();
    }(pause, std::move(act)));
  }

  // Makes the server respond slowly to unknown keys.
  Sshd server{
      {.config = fmt::format("AuthorizedKeysCommand /bin/sleep 5\nAuthorizedKeysCommandUser {}", Sshd::user),
       .authorized_keys = user_key()}};
  // Comes after the server because it needs its port.
  test::Relay network{server.port()};
  // Optional, so that TearDown() can end it early and a test can replace it with one on another
  // network.
  std::optional<platform::NetworkWatch> watch{std::in_place, back_end};
  test::Inetd echo{{"/bin/cat"}};
  test::ReservedPort port;
};

TEST_F(Comebacks, ReconnectWhenTheServerIsBack) {
  EXPECT_EQ(run(ask("1")), "1\n");
  network.stop();
  EXPECT_THAT(wait_for(TunnelState::reconnecting), StartsWith("\"reconnecting\""));
  // A program that connects now waits, and is served as soon as the server is back.
  later(300ms, [&] { network.start(); });
  EXPECT_EQ(run(ask("2")), "2\n");
  EXPECT_EQ(state(), "\"open\" null");
}

/// Even after a long outage with many connections that weren't served.
TEST_F(Comebacks, ServeAWaitingProgramAfterManyFailedAttempts) {
  network.stop();
  wait_for(TunnelState::reconnecting);
  auto answer = run([](Comebacks& test) -> Task<std::string> {
    // Keeps the sockets open until the end, so the 12 programs are all still waiting when the last
    // one asks.
    std::vector<tcp::socket> programs;
    for (int i = 0; i < 12; ++i) {
      co_await programs.emplace_back(test.back_end)
          .async_connect({rt::asio::ip::address_v4::loopback(), test.port}, rt::asio::use_awaitable);
      // The 12 pauses add up to 240 ms, well beyond the first wait of 50 ms, so the tunnel has
      // time to fail repeatedly.
      co_await rt::sleep_for(20ms);
    }
    test.later(200ms, [&] { test.network.start(); });
    co_return co_await test.ask("1");
  }(*this));
  EXPECT_EQ(answer, "1\n");
}

TEST_F(Comebacks, AbandonASignInThatHangs) {
  sign_in_slowly();
  // Brings back the key that the server accepts. The tunnel has to drop the hanging sign-in and
  // begin a new one with this entry.
  add(host("box", network.port()));
  EXPECT_EQ(run(ask("1")), "1\n");
}

TEST_F(Comebacks, AbandonASignInAtAnAddressThatHasChanged) {
  test::Relay other(server.port());
  auto moved = host("box", other.port());
  // Only the port is to differ. Both relays lead to the same server, so its fingerprint stays
  // valid.
  moved.serverFingerprint = hosts().find("box")->serverFingerprint;
  sign_in_slowly();
  add(std::move(moved));
  EXPECT_EQ(wait_for(TunnelState::open), "\"open\" null");
}

TEST_F(Comebacks, ReplaceASilentConnection) {
  network.pull();
  // The interruption lasts 500 ms, longer than the 100 ms of silence after which a connection may
  // be replaced.
  later(500ms, [&] { network.plug(); });
  EXPECT_EQ(run(ask("1")), "1\n");
}

TEST_F(Comebacks, UseANewConnectionForNewProgramsWhileTheServerStalls) {
  EXPECT_EQ(run(ask("0")), "0\n");  // so that the server has just responded
  auto answers = run([](Comebacks& test) -> Task<std::string> {
    // This program stays connected through the old connection during the whole test.
    auto running = co_await test.connect_program();
    auto say = [&](std::string text) -> Task<std::string> {
      co_await rt::asio::async_write(running, rt::asio::buffer(text), rt::asio::use_awaitable);
      std::string answer;
      auto [error, size] = co_await rt::asio::async_read_until(
          running, rt::asio::dynamic_buffer(answer), '\n', rt::asio::as_tuple(rt::asio::use_awaitable));
      co_return error ? error.message() : answer;
    };
    auto answers = co_await say("before\n");
    test.network.pull();
    test.later(500ms, [&] { test.network.plug(); });
    answers += co_await test.ask("newcomer");
    // The old connection must have survived the stall: a new one for the newcomer is no reason to
    // cut off a program that still uses the old one.
    co_return answers += co_await say("after\n");
  }(*this));
  EXPECT_EQ(answers, "before\nnewcomer\nafter\n");
  // The old connection closes with the last program that uses it.
  EXPECT_EQ(run([](Sshd& server) -> Task<size_t> {
              // `running` was closed when the coroutine above ended, so the old connection has no
              // user left and the count has to fall to 1.
              for (int tries = 0; tries < 500 && server.connections() > 1; ++tries)
                co_await rt::sleep_for(10ms);
              co_return server.connections();
            }(server)),
            1);
}

TEST_F(Comebacks, SignInWithTheIdentityOfTheLastStart) {
  add_identity("me", {.username = Sshd::user, .ssh_key_id = "user"});
  TunnelStartInput input;
  input.hostEntryId = "box";
  input.overrideIdentityId = "me";
  input.connectionId = "c1";
  // Refuses every question, so this start fails. The tunnel must then reconnect with the identity
  // of the start that succeeded.
  answer = [](auto&) { return false; };
  EXPECT_FALSE(run(start(input)));
  server.drop_connections();
  EXPECT_EQ(run(ask("as before")), "as before\n");

  answer = [](auto& question) { return question.at("kind") == "credential"; };
  EXPECT_TRUE(must(run(start(input))).opened);
  // The second start with the same identity finds the tunnel already running and opens nothing.
  EXPECT_FALSE(must(run(start(input))).opened);
  server.drop_connections();
  EXPECT_EQ(run(ask("as me")), "as me\n");
}

/// Reconnecting must stop after these errors. Sending a rejected password again and again, for example, could
/// lock the account.
TEST_F(Comebacks, StopWhenOnlyTheUserCanHelp) {
  struct Case {
    std::function<void(vault::SshHost&)> change;
    std::string expected;
  };
  for (
      auto& [change, expected] : {
          Case{[](auto& host) { host.username = "nobody"; },
               "\"lost\" \"Failed to connect: Authentication failed: "},
          {[](auto& host) { host.serverFingerprint = "SHA256:another"; },
           R"("lost" "Failed to connect: \"box\" presents another host key than the one vostel trusts.)"},
          {[](auto& host) { host.authType = SshHostAuthType::fido2Key; },
           R"("lost" "\"box\" signs in with a security key, which needs a touch. Start the tunnel again to )"},
          {[](auto& host) { host.sshKeyId = "gone"; }, R"("lost" "vostel has to load this host again.)"},
      }) {
    // The log grows over all cases, so only the part after this point counts for the current one.
    size_t before = server.log().size();
    auto changed = *hosts().find("box");
    change(changed);
    add(std::move(changed));
    // The server's key is also remembered by address. It is removed there, so that the fingerprint
    // in the host entry decides.
    if (expected.contains("another host key")) forget_host_key("127.0.0.1", network.port());
    server.drop_connections();
    EXPECT_THAT(wait_for(TunnelState::lost), StartsWith(expected));
    // A program that connects to a lost tunnel is turned away without a response instead of being
    // kept waiting.
    EXPECT_EQ(run(ask("x")), "");
    auto log = server.log().substr(before);
    size_t refusals = 0;
    for (size_t at = 0; (at = log.find("Invalid user nobody", at)) != log.npos; ++at) ++refusals;
    // Exactly one refused sign-in in the first case: neither the tunnel nor the program that
    // connected afterwards caused another attempt.
    EXPECT_EQ(refusals, expected.contains("Authentication") ? 1u : 0u);

    // The user starts it again.
    add(host("box", network.port()));
    TunnelStartInput input;
    input.hostEntryId = "box";
    EXPECT_TRUE(must(run(start(input))).opened);
    EXPECT_EQ(run(ask("y")), "y\n");
  }
}

/// On a café's network, a host's name may lead to another machine.
TEST_F(Comebacks, TryAgainOnAnotherNetworkAfterAnotherHostKey) {
  // The watch gets a network of its own, whose link can be brought up.
  int ours = ::open("/proc/thread-self/ns/net", O_RDONLY | O_CLOEXEC);
  if (::unshare(CLONE_NEWNET) != 0) GTEST_SKIP() << "requires root, to create networks";
  // A socket stays in the network in which it was created. Through this one, the test can still
  // reach the new network after the thread has returned to its own.
  int other = ::socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
  watch.emplace(back_end);
  // Lets the watch do its pending work while the thread is still in the new network.
  context.poll();
  ::setns(ours, CLONE_NEWNET);

  auto box = *hosts().find("box"), elsewhere = box;
  elsewhere.serverFingerprint = "SHA256:another";
  add(std::move(elsewhere));
  forget_host_key("127.0.0.1", network.port());
  server.drop_connections();
  EXPECT_THAT(wait_for(TunnelState::lost), testing::HasSubstr("presents another host key"));

  add(std::move(box));
  ifreq link{};
  std::strcpy(link.ifr_name, "lo");
  // The loopback link of a new network starts out down. Bringing it up is the change that the
  // watch can notice, while the tunnel's own network stays as it was.
  link.ifr_flags = IFF_UP;
  ::ioctl(other, SIOCSIFFLAGS, &link);
  EXPECT_EQ(wait_for(TunnelState::open), "\"open\" null");
  for (int opened : {ours, other}) ::close(opened);
}

}  // namespace
}  // namespace vostel::sessions
