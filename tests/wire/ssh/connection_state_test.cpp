#include "connecting.h"
#include "rt/threads.h"
#include "scripted_server.h"
#include "support/process_stream.h"
#include "wire/ssh/messages.h"

// Connections to a server that misbehaves.
namespace vostel::wire::ssh {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

template <class Message>
Bytes bytes_of(const Message& message) {
  Bytes bytes;
  BlobWriter out(bytes);
  write(out, message);
  return bytes;
}

using Script = std::function<Task<>(ScriptedServer&)>;
using Client = std::function<Task<>(Connection&)>;

/// Accepts any sign-in, runs the script, and then receives until the client has disconnected.
Task<> serve(std::unique_ptr<ByteStream> stream, Script script) {
  ScriptedServer server(std::move(stream));
  co_await server.open();
  co_await server.receive();
  co_await server.send(bytes_of(ServiceAccept{"ssh-userauth"}));
  co_await server.receive();
  co_await server.send(bytes_of(SignInSuccess{}));
  co_await script(server);
  try {
    for (;;) co_await server.receive();
  } catch (const std::runtime_error&) {  // the client has disconnected
  }
}

void converse(Script script, Client client, ConnectionOptions options = {}) {
  rt::run([](Script script, Client client, ConnectionOptions options) -> Task<> {
    auto [near, far] = test::connected_streams();
    bool served = false;
    rt::spawn(co_await rt::asio::this_coro::executor, [](auto stream, Script script, bool& served) -> Task<> {
      co_await serve(std::move(stream), std::move(script));
      served = true;
    }(std::move(far), std::move(script), served));
    {
      auto connection = must(co_await Connection::over(std::move(near), std::move(options)));
      EXPECT_TRUE(must(co_await connection->sign_in("alice", NoProof{})).signed_in);
      co_await client(*connection);
      (void)co_await connection->disconnect();  // waits until everything has been sent
    }
    while (!served) co_await rt::sleep_for(1ms);
  }(std::move(script), std::move(client), std::move(options)));
}

Task<> open_a_channel(ScriptedServer& server) {
  co_await server.receive();
  co_await server.send(bytes_of(ChannelOpenConfirmation{0, 7, 1000, 100}));
}

TEST(ConnectionState, EndsTheConnectionWhenTheServerBreaksTheProtocol) {
  const Bytes packet(32 * 1024);
  struct {
    std::string what;
    Bytes message;
    int times = 1;
  } cases[] = {
      {"data for no channel", bytes_of(ChannelData{1, packet})},
      {"more data than the window", bytes_of(ChannelData{0, packet}), 65},
      {"half a message", Bytes{ChannelData::number, 0, 0}},
      {"an answer without a request", bytes_of(ChannelSuccess{0})},
      {"a channel opened twice", bytes_of(ChannelOpenConfirmation{0, 8, 1, 1})},
      {"a verdict that nobody waits for", bytes_of(SignInSuccess{})},
      {"questions without an end whose answers it doesn't read", bytes_of(ChannelOpen{"x", 1, 1, 1}), 60'000},
  };
  for (auto& [what, message, times] : cases)
    converse(
        [&](ScriptedServer& server) -> Task<> {
          co_await open_a_channel(server);
          try {
            for (int i = 0; i < times; ++i) co_await server.send(message);
          } catch (const std::runtime_error&) {  // the client disconnected before all of them were sent
          }
        },
        [&](Connection& connection) -> Task<> {
          auto channel = co_await connection.open_session();
          co_await connection.ended();
          EXPECT_EQ(connection.end_reason()->kind, Error::Kind::protocol) << what;
        });
}

TEST(ConnectionState, RefusesTheServersRequests) {
  converse(
      [](ScriptedServer& server) -> Task<> {
        co_await open_a_channel(server);
        co_await server.send(bytes_of(GlobalRequest{"hostkeys-00@openssh.com", false}));
        co_await server.send(bytes_of(GlobalRequest{"keepalive@openssh.com", true}));
        EXPECT_EQ(co_await server.receive(), bytes_of(RequestFailure{}));
        co_await server.send(bytes_of(ChannelRequest{0, "keepalive@openssh.com", true}));
        EXPECT_EQ(co_await server.receive(), bytes_of(ChannelFailure{7}));
        co_await server.send(bytes_of(ChannelOpen{"forwarded-tcpip", 3, 1000, 1000}));
        EXPECT_EQ(co_await server.receive(), bytes_of(ChannelOpenFailure{3, 3, "not offered", ""}));
        co_await server.send(Bytes{200});
        EXPECT_EQ((co_await server.receive())[0], 3);  // unimplemented
        co_await server.send(bytes_of(ChannelClose{0}));
        EXPECT_EQ(co_await server.receive(), bytes_of(ChannelClose{7}));
      },
      [](Connection& connection) -> Task<> {
        auto channel = must(co_await connection.open_session());
        EXPECT_TRUE(std::holds_alternative<ChannelClosed>(must(co_await channel->next())));
      });
}

TEST(ConnectionState, RespectsTheServersWindowAndPacketSize) {
  converse(
      [](ScriptedServer& server) -> Task<> {
        co_await open_a_channel(server);
        size_t count = 0;
        while (count < 1000) {
          Bytes message = co_await server.receive();
          EXPECT_EQ(message.size(), 9 + 100);
          count += message.size() - 9;
        }
        co_await server.send(bytes_of(ChannelWindowAdjust{0, 50}));
        EXPECT_EQ((co_await server.receive()).size(), 9 + 50);
        EXPECT_EQ(co_await server.receive(), bytes_of(ChannelEof{7}));
      },
      [](Connection& connection) -> Task<> {
        auto channel = must(co_await connection.open_session());
        must(co_await channel->write(Bytes(1050)));
        co_await channel->finish_writing();
      });
}

TEST(ConnectionState, ClosesAChannelThatOpensAfterTheTimeout) {
  converse(
      [](ScriptedServer& server) -> Task<> {
        co_await server.receive();
        co_await rt::sleep_for(1500ms);
        co_await server.send(bytes_of(ChannelOpenConfirmation{0, 7, 1000, 100}));
        EXPECT_EQ(co_await server.receive(), bytes_of(ChannelClose{7}));
        co_await server.send(bytes_of(GlobalRequest{"done", true}));
      },
      [](Connection& connection) -> Task<> {
        EXPECT_EQ((co_await connection.open_session()).error().kind, Error::Kind::timed_out);
        EXPECT_TRUE(connection.is_open());
        co_await rt::sleep_for(1s);
      },
      {.channel_limit = std::chrono::seconds(1)});
}

TEST(ConnectionState, RejectsSignInSuccessBeforeAnyProofWasSent) {
  rt::run([]() -> Task<> {
    auto [near, far] = test::connected_streams();
    bool served = false;
    rt::spawn(co_await rt::asio::this_coro::executor, [](auto stream, bool& served) -> Task<> {
      ScriptedServer server(std::move(stream));
      co_await server.open();
      EXPECT_EQ(co_await server.receive(), bytes_of(ServiceRequest{"ssh-userauth"}));
      co_await server.send(bytes_of(SignInSuccess{}));
      EXPECT_THROW(co_await server.receive(), std::runtime_error);  // the client doesn't send the password
      served = true;
    }(std::move(far), served));
    {
      auto connection = must(co_await Connection::over(std::move(near)));
      auto answer = co_await connection->sign_in("alice", Password{SecureString("secret")});
      EXPECT_EQ(answer.error().kind, Error::Kind::protocol);
    }
    while (!served) co_await rt::sleep_for(1ms);
  }());
}

TEST(ConnectionState, EndsTheConnectionWhenSignInTimesOut) {
  converse([](ScriptedServer&) -> Task<> { co_return; },
           [](Connection& connection) -> Task<> {
             EXPECT_EQ((co_await connection.sign_in("alice", NoProof{})).error().kind,
                       Error::Kind::timed_out);
             EXPECT_EQ(connection.end_reason()->kind, Error::Kind::timed_out);
           },
           {.sign_in_limit = std::chrono::seconds(1)});
}

}  // namespace
}  // namespace vostel::wire::ssh
