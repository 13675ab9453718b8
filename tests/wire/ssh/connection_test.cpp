/*
 * Checks how a client connection fails to start and how it ends: by its own disconnect message,
 * the server's, a dropped or frozen peer, cancellation or destruction. Each test runs a coroutine
 * to its end with rt::run, most of them against an Sshd, while SilentPort plays a peer that never
 * answers. After the end, the tests look at the same event from several sides: the connection's
 * end_reason, the pending or next call on a channel, and the server's log. Channels are therefore
 * opened before the end is provoked, so that there is something to be ended.
 */
#include "wire/ssh/connection.h"
#include "rt/threads.h"

#include <netinet/in.h>
#include <sys/socket.h>

#include "connecting.h"

namespace vostel::wire::ssh {
namespace {

using testing::HasSubstr;

/// A listening port that accepts connections but never sends anything.
class SilentPort {
 public:
  SilentPort() {
    // Port 0 lets the kernel pick a free port, which getsockname then reads back into the same
    // structure.
    sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}};
    socklen_t size = sizeof address;
    EXPECT_EQ(bind(listener_, reinterpret_cast<sockaddr*>(&address), size), 0);
    EXPECT_EQ(::listen(listener_, 1), 0);
    getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
    port = ntohs(address.sin_port);
  }
  ~SilentPort() { ::close(listener_); }

  /// Accepts the connection and waits until the client has closed it.
  bool hung_up() {
    // The kernel completes connections to a listening socket by itself, so a client may have
    // connected and given up long before this call takes the connection from the queue.
    int peer = accept(listener_, nullptr, nullptr);
    char byte;
    // What the client sent is read and dropped until recv returns 0 for a closed connection or a
    // negative value for an error. A client that kept its socket open would make the test hang
    // here instead of failing.
    while (recv(peer, &byte, 1, 0) > 0) {
    }
    ::close(peer);
    return true;
  }

  uint16_t port;

 private:
  int listener_ = socket(AF_INET, SOCK_STREAM, 0);
};

TEST(Connection, ReportsWhyItCantConnect) {
  uint16_t nobody;
  {
    // The temporary dies at the end of this statement and closes its listener, so the port number
    // is one on which nobody listens any more.
    nobody = SilentPort().port;
  }
  SilentPort silent;
  struct {
    std::string host;
    uint16_t port;
    Error::Kind kind;
  } cases[] = {{"127.0.0.1", nobody, Error::Kind::refused},
               {"nowhere.invalid", 22, Error::Kind::name_not_found},
               {"127.0.0.1", silent.port, Error::Kind::timed_out}};
  for (auto& [host, port, kind] : cases) {
    // The limit of one second matters for the silent port, which accepts the connection but never
    // sends an identification line.
    auto connection = rt::run(
        Connection::connect(host, port, {.transport = {.identification_limit = std::chrono::seconds(1)}}));
    ASSERT_FALSE(connection);
    EXPECT_EQ(connection.error().kind, kind) << host << ": " << connection.error().with_causes();
  }
}

TEST(Connection, ClosesItsSocketWhenConnectingIsCancelled) {
  SilentPort silent;
  rt::run([](uint16_t port) -> Task<> {
    // Nothing arrives from the silent port, so the attempt is still waiting when the 50 ms have
    // passed and is cancelled in the middle.
    EXPECT_FALSE(co_await rt::within(50ms, Connection::connect("127.0.0.1", port)));
  }(silent.port));
  EXPECT_TRUE(silent.hung_up());
}

TEST(Connection, SendsADisconnectMessage) {
  Sshd server;
  rt::run([](Sshd& server) -> Task<> {
    auto connection = co_await connect_and_sign_in(server);
    auto channel = must(co_await connection->open_session());
    must(co_await connection->disconnect("see you", "en"));
    // An end that the client itself asked for counts as cancelled, and the calls below must then
    // fail at once instead of waiting for a server.
    EXPECT_EQ(connection->end_reason()->kind, Error::Kind::cancelled);
    EXPECT_FALSE(co_await channel->next());
    EXPECT_FALSE(co_await connection->open_session());
    EXPECT_FALSE(co_await connection->disconnect());
    while (server.connections() > 0) co_await rt::sleep_for(1ms);
  }(server));
  // The log is read after the loop has seen the server's connections fall to zero, not right after
  // disconnect returns.
  EXPECT_THAT(server.log(), HasSubstr("11: see you"));
}

TEST(Connection, KeepsTheServersDisconnectMessage) {
  Sshd server({.config = "MaxAuthTries 1"});
  rt::run([](Sshd& server) -> Task<> {
    auto connection = co_await connect(server.port());
    auto answer = co_await connection->sign_in("nobody-here", Key{PrivateKey::generate_ed25519()});
    // The server may answer the first failure normally or hang up on it already. The second
    // attempt is made just in the former case, so that answer ends up holding the error of the
    // disconnect either way.
    if (answer) answer = co_await connection->sign_in("nobody-here", Key{PrivateKey::generate_ed25519()});
    EXPECT_EQ(answer.error().kind, Error::Kind::disconnected);
    EXPECT_EQ(connection->end_reason()->code, 2);
    EXPECT_EQ(connection->end_reason()->peer_text, "Too many authentication failures");
  }(server));
}

TEST(Connection, EndsPendingCallsWhenTheServerDropsIt) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    auto channel = must(co_await connection.open_session());
    must(co_await channel->request_exec("cat"));
    // Waiting for the answer makes sure that the command has been accepted before the connection
    // is dropped; the failure then hits an idle, working channel.
    must(co_await channel->answered());
    server.drop_connections();
    auto event = co_await channel->next();
    // Whether the client sees an orderly end or a reset depends on how the dropped socket goes
    // down, so both are accepted, but channel and connection must agree on one.
    EXPECT_THAT(event.error().kind, testing::AnyOf(Error::Kind::closed, Error::Kind::reset));
    EXPECT_EQ(connection.end_reason()->kind, event.error().kind);
    EXPECT_FALSE(co_await channel->write(as_bytes("too late")));
  });
}

TEST(Connection, TimesOutOnlyWhenTheServerStopsResponding) {
  Sshd server;
  rt::run([](Sshd& server) -> Task<> {
    auto connection = co_await connect_and_sign_in(server, {.keep_alive = std::chrono::seconds(1)});
    auto channel = must(co_await connection->open_session());
    // Five seconds of silence span several keep-alive intervals of one second. A server that still
    // answers them must not be taken for dead.
    co_await rt::sleep_for(5s);
    EXPECT_TRUE(connection->is_open());
    server.freeze();
    // The ten seconds are a bound for the test itself. The outer value tells whether the event
    // came in time, the inner one is the channel's own result.
    auto event = co_await rt::within(10s, channel->next());
    EXPECT_EQ((*event).error().kind, Error::Kind::timed_out);
  }(server));
}

TEST(Connection, WaitsAtMostFiveSecondsToSendADisconnectMessage) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    std::vector<std::unique_ptr<Channel>> channels;
    for (int i = 0; i < 9; ++i) {
      channels.push_back(must(co_await connection.open_session()));
      must(co_await channels.back()->request_exec("cat >/dev/null"));
      must(co_await channels.back()->answered());
    }
    server.freeze();
    // Together, the windows of all channels fill every buffer between the two sides.
    const Bytes much(4 << 20);
    // Each write must still be unfinished after 100 ms. Nine channels offer 9 × 4 MiB = 36 MiB to
    // a server that no longer reads, which leaves no room for the disconnect message.
    for (auto& channel : channels) EXPECT_FALSE(co_await rt::within(100ms, channel->write(much)));
    auto begin = std::chrono::steady_clock::now();
    auto goodbye = co_await connection.disconnect();
    // Three seconds of slack on top of the five allow for a slow machine.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, 8s);
    // A disconnect that unexpectedly succeeds has no error to read, so it is compared as "taken"
    // and fails the test with a readable text.
    EXPECT_EQ(goodbye ? "taken" : goodbye.error().text,
              "The server did not accept the disconnect message in time");
    EXPECT_FALSE(connection.is_open());
  });
}

TEST(Connection, EndsItsChannelsWhenDestroyed) {
  Sshd server;
  rt::run([](Sshd& server) -> Task<> {
    auto connection = co_await connect_and_sign_in(server);
    auto channel = must(co_await connection->open_session());
    // The channel outlives its connection here: it must report the end rather than wait for events
    // that can no longer come.
    connection = nullptr;
    EXPECT_EQ((co_await channel->next()).error().kind, Error::Kind::cancelled);
    while (server.connections() > 0) co_await rt::sleep_for(1ms);
  }(server));
}

}  // namespace
}  // namespace vostel::wire::ssh
