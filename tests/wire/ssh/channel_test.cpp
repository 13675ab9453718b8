#include "wire/ssh/channel.h"
#include "rt/threads.h"

#include <unistd.h>

#include "connecting.h"
#include "wire/ssh/tcp_stream.h"

namespace vostel::wire::ssh {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

TEST(Channel, ReportsExitStatusOrSignal) {
  with_connection({}, [](Connection& connection, Sshd&) -> Task<> {
    Told told = co_await run_command(connection, "echo out; echo err >&2; exit 7");
    EXPECT_EQ(told.output, "out\n");
    EXPECT_EQ(told.error_output, "err\n");
    EXPECT_EQ(told.status, 7);
    told = co_await run_command(connection, "kill -TERM $$");
    EXPECT_EQ(told.status, std::nullopt);
    EXPECT_EQ(told.signal->name, "TERM");
  });
}

/// Reads until `text` has arrived.
Task<std::string> read_to(Channel& channel, std::string_view text) {
  std::string all;
  while (all.find(text) == all.npos) {
    auto event = must(co_await channel.next());
    if (auto* output = std::get_if<Output>(&event)) all += as_text(output->bytes);
  }
  co_return all;
}

// Mode 53 is ECHO.
TEST(Channel, AppliesTerminalModesSizeAndEnvironment) {
  // The server doesn't pass signals to programs of root.
  std::optional<uid_t> uid;
  if (geteuid() == 0) uid = 12345;
  with_connection({.config = "AcceptEnv COLOUR", .uid = uid}, [](Connection& connection, Sshd&) -> Task<> {
    auto shell = must(co_await connection.open_session());
    must(co_await shell->request_environment("COLOUR", "green"));
    must(co_await shell->request_pty({.terminal = "vt220", .columns = 100, .rows = 30, .modes = {{53, 0}}}));
    must(co_await shell->request_exec(
        "stty size; echo $TERM $COLOUR; trap 'stty size' WINCH; trap 'echo bye; exit' INT; "
        "echo ready; while :; do sleep 0.01; done"));
    must(co_await shell->answered());
    EXPECT_EQ(co_await read_to(*shell, "ready\r\n"), "30 100\r\nvt220 green\r\nready\r\n");
    must(co_await shell->resize(101, 31));
    EXPECT_EQ(co_await read_to(*shell, "\r\n"), "31 101\r\n");
    must(co_await shell->signal("INT"));
    EXPECT_THAT(co_await read_to(*shell, "bye"), HasSubstr("bye"));
  });
}

TEST(Channel, StaysOpenInOneDirectionWhenTheOtherEnds) {
  with_connection({}, [](Connection& connection, Sshd&) -> Task<> {
    auto sort = must(co_await connection.open_session());
    must(co_await sort->request_exec("sort"));
    must(co_await sort->write(as_bytes("b\na\n")));
    co_await sort->finish_writing();
    EXPECT_EQ((co_await listen(*sort)).output, "a\nb\n");
    EXPECT_FALSE(co_await sort->write(as_bytes("c")));

    auto reader = must(co_await connection.open_session());
    must(co_await reader->request_exec("exec >&- 2>&-; read line; exit $line"));
    EXPECT_TRUE(std::holds_alternative<EndOfOutput>(must(co_await reader->next())));
    must(co_await reader->write(as_bytes("5\n")));
    EXPECT_EQ((co_await listen(*reader)).status, 5);
  });
}

/// As when the program ends while a terminal is open.
TEST(Channel, PassesOverAReaderThatEndedWithItsLoop) {
  Sshd server;
  std::unique_ptr<Connection> connection;
  std::unique_ptr<Channel> channel;
  rt::run([&]() -> Task<> {
    connection = co_await connect_and_sign_in(server);
    channel = must(co_await connection->open_session());
    must(co_await channel->request_exec("cat"));
    must(co_await channel->answered());
    rt::spawn(co_await rt::asio::this_coro::executor,
              [](Channel& channel) -> Task<> { (void)co_await channel.next(); }(*channel));
    co_await rt::sleep_for(1ms);
  }());
  rt::run([&]() -> Task<> {
    must(co_await channel->write(as_bytes("hello\n")));
    co_await rt::sleep_for(100ms);  // the output arrives while no one reads
    EXPECT_EQ(co_await read_to(*channel, "\n"), "hello\n");
  }());
}

TEST(Channel, ReportsWhyTheServerRefusedARequestOrChannel) {
  with_connection({.config = "MaxSessions 1\nPermitOpen 127.0.0.1:1"},
                  [](Connection& connection, Sshd&) -> Task<> {
                    auto session = must(co_await connection.open_session());
                    must(co_await session->request_subsystem("nothing"));
                    EXPECT_EQ((co_await session->answered()).error().kind, Error::Kind::refused_request);
                    auto event = must(co_await session->next());
                    EXPECT_EQ(std::get<RequestRefused>(event).request, "subsystem");

                    auto second = co_await connection.open_session();
                    EXPECT_EQ(second.error().kind, Error::Kind::refused_channel);
                    struct {
                      uint16_t port;
                      uint32_t reason;
                      std::string text;
                    } cases[] = {{1, 2, "Connection refused"}, {2, 1, "open failed"}};
                    for (auto& [port, reason, text] : cases) {
                      auto refused = co_await connection.open_tcp("127.0.0.1", port);
                      EXPECT_EQ(refused.error().kind, Error::Kind::refused_channel);
                      EXPECT_EQ(refused.error().code, reason);
                      EXPECT_EQ(refused.error().peer_text, text);
                    }
                  });
}

Bytes pattern(size_t size, uint32_t seed) {
  Bytes bytes(size);
  for (auto& byte : bytes) byte = uint8_t((seed = seed * 1664525 + 1013904223) >> 24);
  return bytes;
}

/// Sends `size` bytes through a program that returns them, and compares.
Task<> echo(Connection& connection, size_t size, uint32_t seed) {
  auto channel = must(co_await connection.open_session());
  must(co_await channel->request_exec("cat"));
  Bytes sent = pattern(size, seed);
  rt::spawn(co_await rt::asio::this_coro::executor, [](Channel& channel, const Bytes& sent) -> Task<> {
    must(co_await channel.write(sent));
    co_await channel.finish_writing();
  }(*channel, sent));
  Bytes received(size + 1);
  size_t count = 0;
  for (size_t more = 1; more > 0; count += more)
    more = must(co_await channel->read_some(std::span(received).subspan(count)));
  received.resize(count);
  EXPECT_TRUE(received == sent) << count << " of " << size;
}

TEST(Channel, TransfersOnTenChannelsWhileKeysChange) {
  with_connection({.config = "RekeyLimit 1M\nMaxSessions 20"}, [](Connection& connection, Sshd&) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    int left = 10;
    for (int i = 0; i < 10; ++i)
      rt::spawn(executor, [](Connection& connection, uint32_t seed, int& left) -> Task<> {
        co_await echo(connection, 3'000'000 + seed, seed);
        --left;
      }(connection, i, left));
    while (left > 0) co_await rt::sleep_for(1ms);
  });
}

TEST(Channel, DoesntBlockOthersWhenItsReaderPauses) {
  with_connection({}, [](Connection& connection, Sshd&) -> Task<> {
    constexpr size_t size = 20'000'000;
    auto resting = must(co_await connection.open_session());
    must(co_await resting->request_exec(fmt::format("head -c {} /dev/zero; echo sent >&2", size)));
    co_await echo(connection, 5'000'000, 1);
    auto told = co_await listen(*resting);
    EXPECT_EQ(told.output.size(), size);
    EXPECT_EQ(told.error_output, "sent\n");
  });
}

TEST(Channel, LosesNoOutputWhenReadsAreCancelled) {
  with_connection({}, [](Connection& connection, Sshd&) -> Task<> {
    auto channel = must(co_await connection.open_session());
    must(co_await channel->request_exec("for i in $(seq 100); do echo $i; sleep 0.001; done"));
    std::string output, expected;
    int cancelled = 0;
    for (bool closed = false; !closed;) {
      auto event = co_await rt::within(100us, channel->next());
      if (!event) {
        ++cancelled;
        continue;
      }
      if (auto* some = std::get_if<Output>(&**event)) output += as_text(some->bytes);
      closed = std::holds_alternative<ChannelClosed>(**event);
    }
    for (int i = 1; i <= 100; ++i) expected += std::to_string(i) + "\n";
    EXPECT_EQ(output, expected);
    EXPECT_GT(cancelled, 10);
  });
}

TEST(Channel, ClosesTheProgramsInputWhenDropped) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    {
      auto channel = must(co_await connection.open_session());
      must(co_await channel->request_exec("cat; echo done >ended"));
      must(co_await channel->answered());
    }
    while (!std::filesystem::exists(server.home() / "ended")) co_await rt::sleep_for(1ms);
  });
}

TEST(Channel, CarriesConnectionsThroughNineJumpHosts) {
  with_connection({}, [](Connection& connection, Sshd& server) -> Task<> {
    std::vector<std::unique_ptr<Connection>> route;
    Connection* last = &connection;
    for (int i = 0; i < 9; ++i) {
      auto channel = must(co_await last->open_tcp("127.0.0.1", server.port()));
      route.push_back(must(co_await Connection::over(std::move(channel))));
      last = route.back().get();
      EXPECT_TRUE(must(co_await last->sign_in(Sshd::user, Key{read_key(server.key())})).signed_in);
    }
    co_await echo(*last, 1'000'000, 1);

    // When a connection in the middle ends, all connections through it end.
    route[3]->close();
    co_await last->ended();
    EXPECT_FALSE(route[4]->is_open());
    EXPECT_TRUE(route[2]->is_open());
  });
}

}  // namespace
}  // namespace vostel::wire::ssh
