/*
 * Tests the SSH transport against real servers and against a ScriptedServer that sends exactly the
 * messages a test needs, in the order it needs them. The real ones show that each algorithm works
 * with another implementation and that keys can change under load. For the scripted ones,
 * converse() joins a client and a script by a pair of connected streams, runs both at once and
 * returns the client's result, by which most of these tests judge. The last tests leave the
 * transport aside and check how connect_tcp() reports failures.
 */
#include "wire/ssh/transport.h"

#include <gmock/gmock.h>

#include <boost/asio/experimental/awaitable_operators.hpp>

#include "base/random.h"
#include "connecting.h"
#include "rt/threads.h"
#include "scripted_server.h"
#include "support/process_stream.h"
#include "support/silent_name.h"
#include "wire/ssh/tcp_stream.h"
#include "wire/ssh/transport_state.h"

namespace vostel::wire::ssh {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

/// Requests the sign-in service, which every server has: the response shows that the keys of both directions
/// work.
Task<Bytes> ask_for_service(Transport& transport) {
  transport.send([](BlobWriter& out) { write(out, ServiceRequest{"ssh-userauth"}); });
  co_return to_bytes(must(co_await transport.receive()));
}

// The member pointer tells which list of Algorithms the name came from, so that one loop can
// narrow any of the five lists.
struct Choice {
  std::vector<std::string> Algorithms::* list;
  std::string name;
};

// The names come from a default Algorithms object, so a name added to its defaults is tested
// without a change here. If neither server below supports it, the test fails until it is routed or
// skipped.
std::vector<Choice> every_algorithm() {
  std::vector<Choice> choices;
  for (auto list : {&Algorithms::key_exchanges, &Algorithms::host_keys, &Algorithms::ciphers,
                    &Algorithms::macs, &Algorithms::compressions})
    for (const std::string& name : Algorithms().*list) choices.push_back({list, name});
  return choices;
}

/// A server with algorithms that OpenSSH's server lacks.
test::Inetd start_asyncssh() {
  // The program takes its connection from file descriptor 0, its standard input, as programs
  // started by inetd do. It makes a new host key at each start, serves this one connection and
  // ends when that closes.
  constexpr auto program = R"(
import asyncio, asyncssh, socket
async def serve():
    loop = asyncio.get_running_loop()
    key = asyncssh.generate_private_key('ssh-ed25519')
    options = asyncssh.SSHServerConnectionOptions(server_factory=asyncssh.SSHServer, server_host_keys=[key],
        kex_algs=['diffie-hellman-group15-sha512', 'diffie-hellman-group17-sha512', 'curve25519-sha256'],
        compression_algs=['none', 'zlib', 'zlib@openssh.com'])
    connection = asyncssh.connection.SSHServerConnection(loop, options)
    await loop.connect_accepted_socket(lambda: connection, socket.socket(fileno=0))
    await connection.wait_closed()
asyncio.run(serve())
)";
  return test::Inetd({"/usr/bin/python3", "-W", "ignore", "-c", program});
}

TEST(Transport, SupportsEveryAlgorithmWithOtherServers) {
  // The plus sign appends ssh-rsa to OpenSSH's default list instead of replacing it. A server can
  // offer a host key algorithm only if it has a key of that type, hence one key for each type and
  // curve.
  Sshd server({.config = "HostKeyAlgorithms +ssh-rsa\nCompression yes",
               .host_keys = {"ed25519", "rsa-3072", "ecdsa-256", "ecdsa-384", "ecdsa-521"}});
  test::Inetd asyncssh = start_asyncssh();
  // These names go to asyncssh, all others to OpenSSH.
  const std::set<std::string> not_in_openssh = {"diffie-hellman-group15-sha512",
                                                "diffie-hellman-group17-sha512", "zlib"};
  for (const auto& [list, name] : every_algorithm()) {
    if (name == "mlkem768x25519-sha256") continue;  // no server here supports it: tested below
    SCOPED_TRACE(name);
    bool openssh = !not_in_openssh.contains(name);
    TransportOptions options;
    // Only the list under test shrinks to one name. The others keep their defaults, so if the two
    // sides find nothing in common, this name is the cause.
    options.algorithms.*list = {name};
    // Ciphers such as chacha20-poly1305 and AES-GCM authenticate packets themselves and leave the
    // negotiated MAC unused. AES-CTR needs one, so the MAC under test is really applied.
    if (list == &Algorithms::macs) options.algorithms.ciphers = {"aes256-ctr"};
    // The lambda captures nothing: a coroutine's parameters are kept in its frame, whereas
    // captures stay in the closure object. The other tests pass their values in the same way.
    rt::run([](uint16_t port, TransportOptions options, bool openssh) -> Task<> {
      auto transport =
          must(co_await Transport::open(must(co_await connect_tcp("127.0.0.1", port)), std::move(options)));
      Bytes answer = co_await ask_for_service(*transport);
      // The first byte of an SSH message is its number. at() throws if the answer is empty.
      EXPECT_EQ(answer.at(0), ServiceAccept::number);
      if (openssh) EXPECT_THAT(transport->server_signature_algorithms(), testing::Contains("rsa-sha2-512"));
      if (openssh) EXPECT_THAT(transport->server_identification(), HasSubstr("OpenSSH"));
    }(openssh ? server.port() : asyncssh.port(), options, openssh));
  }
}

TEST(Transport, ReturnsTheServersHostKey) {
  Sshd server;
  rt::run([](const Sshd& server) -> Task<> {
    // The name localhost, unlike the address used above, also takes connect_tcp() through a name
    // lookup.
    auto transport = must(co_await Transport::open(must(co_await connect_tcp("localhost", server.port()))));
    EXPECT_EQ(transport->host_key().line(), server.host_key());
  }(server));
}

// Both directions carry data while each side starts key exchanges again and again.
TEST(Transport, ExchangesKeysUnderLoad) {
  // Two ciphers that authenticate packets themselves, and one that works with a separate MAC.
  for (std::string cipher : {"chacha20-poly1305@openssh.com", "aes256-gcm@openssh.com", "aes256-ctr"}) {
    Sshd server({.config = "RekeyLimit 700K"});
    rt::run([](const Sshd& server, std::string cipher) -> Task<> {
      ConnectionOptions options;
      options.transport.algorithms.ciphers = {cipher};
      // The two sides have different limits, 500'000 bytes here and 700K at the server. The 4 MiB
      // sent each way exceed both several times over.
      options.transport.rekey_bytes = 500'000;
      auto connection = co_await connect_and_sign_in(server, options);
      auto channel = must(co_await connection->open_session());
      must(co_await channel->request_exec("cat"));
      Bytes sent = random_bytes(4 << 20), back;
      using namespace rt::asio::experimental::awaitable_operators;
      // Writing and reading must overlap. cat sends everything back, so if nobody read until all 4
      // MiB were written, the flow control windows could fill up and both sides would wait
      // forever. finish_writing() lets cat see the end of its input and exit, which in turn ends
      // the reading.
      co_await ([](Channel& channel, const Bytes& sent) -> Task<> {
        must(co_await channel.write(sent));
        co_await channel.finish_writing();
      }(*channel, sent) && [](Channel& channel, Bytes& back) -> Task<> {
        Bytes buffer(100'000);
        // A count of zero means the end of the channel's output and ends the loop.
        while (size_t count = must(co_await channel.read_some(buffer)))
          append(back, ByteView(buffer).first(count));
      }(*channel, back));
      // EXPECT_EQ would print both 4 MiB buffers on failure.
      EXPECT_TRUE(sent == back);
    }(server, cipher));
  }
}

// Tests with a scripted server

using Script = std::function<Task<>(ScriptedServer&)>;

/// Connects a client to the script, and then runs `then` on its transport.
Result<> converse(Script script, std::function<Task<Result<>>(Transport&)> then,
                  TransportOptions options = {}) {
  auto [client, server] = test::connected_streams();
  // After its script the server goes on reading, so that it neither closes the stream early nor
  // leaves the client's messages unread. The loop ends only by an exception. Catching it here
  // makes the end of the stream a normal end of this side, and lets a script hang up by throwing.
  auto serve = [](std::unique_ptr<ByteStream> stream, Script script) -> Task<> {
    ScriptedServer server(std::move(stream));
    try {
      co_await script(server);
      for (;;) co_await server.receive();
    } catch (const std::runtime_error&) {  // one side has closed the stream
    }
  };
  // The transport lives in this coroutine and is destroyed when `then` has finished. That closes
  // the client's stream, which ends the server's loop above.
  auto connect = [](std::unique_ptr<ByteStream> stream, TransportOptions options,
                    auto then) -> Task<Result<>> {
    auto transport = CO_TRY(co_await Transport::open(std::move(stream), std::move(options)));
    co_return co_await then(*transport);
  };
  using namespace rt::asio::experimental::awaitable_operators;
  // && waits for both sides. serve() returns no value, so the combined result is the client's
  // alone.
  return rt::run(connect(std::move(client), std::move(options), then) && serve(std::move(server), script));
}

// Drops the message itself and keeps only whether one arrived, or the error.
Task<Result<>> receive_one(Transport& transport) {
  CO_TRY(co_await transport.receive());
  co_return Result<>();
}

TEST(Transport, ExchangesKeysWithMlKem) {
  auto script = [](ScriptedServer& server) -> Task<> {
    co_await server.open();
    // The first byte is the message number, here 0x5a, which is 90; the answer has 0x5b, or 91.
    // Take care when changing such texts: a hex escape takes in all hex digits that follow it, so
    // the next character must not be one of 0-9 or a-f.
    EXPECT_EQ(as_text(co_await server.receive()), "\x5ahello");
    co_await server.send(as_bytes("\x5bworld"));
  };
  auto result = converse(script, [](Transport& transport) -> Task<Result<>> {
    // The message is given in two parts, a writer and a further piece of bytes. The server must
    // receive them joined as one message, "he" and "llo" as "hello".
    transport.send([](BlobWriter& out) { out.bytes(as_bytes("\x5ahe")); }, as_bytes("llo"));
    EXPECT_EQ(as_text(CO_TRY(co_await transport.receive())), "\x5bworld");
    co_return Result<>();
  });
  // The text after << is evaluated only if the check fails, so error() is not called on a success.
  EXPECT_TRUE(result) << result.error().with_causes();
}

TEST(Transport, HoldsMessagesBackDuringAKeyExchange) {
  constexpr int count = 100;
  auto script = [](ScriptedServer& server) -> Task<> {
    co_await server.open();
    for (int i = 0; i < count; ++i) {
      // Comparing each number also shows that no message is lost, repeated or overtaken by
      // another.
      EXPECT_EQ(as_text(co_await server.receive()), fmt::format("\x5a{}", i));
      // The server answers the key exchange just once, right after message 0. Messages 1 to 99 may
      // arrive only when it is complete.
      if (i > 0) continue;
      co_await server.send_init();
      co_await server.exchange_keys();  // fails if any other message arrives
    }
    co_await server.send(as_bytes("\x5b"));
  };
  auto send_all = [](Transport& transport) -> Task<Result<>> {
    // send() is not awaited, so the client hands over all its messages without waiting for the key
    // exchange to end.
    for (int i = 0; i < count; ++i)
      transport.send([&](BlobWriter& out) { out.bytes(as_bytes(fmt::format("\x5a{}", i))); });
    return receive_one(transport);
  };
  auto result = converse(script, send_all, {.rekey_bytes = 0});  // exchanges keys after the first message
  EXPECT_TRUE(result) << result.error().with_causes();
}

// The server sends a message at three points: after it has announced the exchange, just before it
// changes its keys, and after the change. The client must return all three, in this order.
TEST(Transport, ReturnsWhatTheServerSendsDuringALaterKeyExchange) {
  auto script = [](ScriptedServer& server) -> Task<> {
    co_await server.open();
    co_await server.send_init();
    co_await server.send(Bytes{91, 1});
    // This must be set before exchange_keys(), which sends it on the way.
    server.before_new_keys = {91, 2};
    co_await server.exchange_keys();
    co_await server.send(Bytes{91, 3});
  };
  auto result = converse(script, [](Transport& transport) -> Task<Result<>> {
    for (uint8_t i = 1; i <= 3; ++i)
      EXPECT_EQ(to_bytes(CO_TRY(co_await transport.receive())), (Bytes{91, i}));
    co_return Result<>();
  });
  EXPECT_TRUE(result) << result.error().with_causes();
}

TEST(Transport, CompressesOnceEvenIfTheServerConfirmsTheSignInTwice) {
  auto script = [](ScriptedServer& server) -> Task<> {
    co_await server.open();
    co_await server.confirm_sign_in();
    co_await server.send(Bytes{SignInSuccess::number});
    co_await server.send(as_bytes("\x5b still compressed"));
  };
  auto receive_all = [](Transport& transport) -> Task<Result<>> {
    for (int i = 0; i < 2; ++i)
      EXPECT_EQ(to_bytes(CO_TRY(co_await transport.receive())), Bytes{SignInSuccess::number});
    EXPECT_EQ(as_text(CO_TRY(co_await transport.receive())), "\x5b still compressed");
    co_return Result<>();
  };
  TransportOptions options;
  options.algorithms.compressions = {"zlib@openssh.com"};
  auto result = converse(script, receive_all, options);
  EXPECT_TRUE(result) << result.error().with_causes();
}

// A way for the server to misbehave, and the kind of error that the client must report for it.
struct Fault {
  const char* what;
  Script script;
  Error::Kind kind;
};

const Fault faults[] = {
    {"says nothing", [](ScriptedServer& server) { return server.stay_silent(); }, Error::Kind::timed_out},
    {"speaks an old version",
     [](ScriptedServer& server) { return server.send_raw(as_bytes("SSH-1.5-old\n")); },
     Error::Kind::protocol},
    {"is a mail server",
     [](ScriptedServer& server) -> Task<> {
       co_await server.send_raw(as_bytes("220 mail.example ESMTP\r\n"));
       // The connection stays open after the greeting, yet the client must report a breach of the
       // protocol and not a timeout.
       co_await server.stay_silent();
     },
     Error::Kind::protocol},
    {"greets without an end",
     [](ScriptedServer& server) -> Task<> { co_await server.send_raw(Bytes(20'000, 'x')); },
     Error::Kind::protocol},
    {"sends a packet of 4 GiB",
     [](ScriptedServer& server) -> Task<> {
       co_await server.greet();
       // The first four bytes are read as the packet's length, 0xffffffff or 4'294'967'295 bytes.
       // The client must refuse that number instead of waiting for so much data.
       co_await server.send_raw(Bytes(64, 0xff));
     },
     Error::Kind::protocol},
    {"sends something before a strict key exchange",
     [](ScriptedServer& server) -> Task<> {
       co_await server.greet();
       // A complete message to be ignored: its number, then the length of an empty text in four
       // bytes. A strict key exchange demands that the server's first packet is its list of
       // algorithms, so even this is an error.
       co_await server.send(Bytes{ignore_number, 0, 0, 0, 0});
       co_await server.send_init();
       co_await server.exchange_keys();
     },
     Error::Kind::protocol},
    {"sends something within a strict key exchange",
     [](ScriptedServer& server) -> Task<> {
       co_await server.greet();
       co_await server.send_init();
       // Now the list of algorithms does come first, but a strict exchange allows no unrelated
       // message until it is complete.
       co_await server.send(Bytes{ignore_number, 0, 0, 0, 0});
       co_await server.exchange_keys();
     },
     Error::Kind::protocol},
    {"sends something between a strict key exchange and its keys",
     [](ScriptedServer& server) -> Task<> {
       // open() runs the whole first exchange, so the extra message must be in place before it.
       server.before_new_keys = Bytes{ignore_number, 0, 0, 0, 0};
       co_await server.open();
     },
     Error::Kind::protocol},
    {"signs wrongly",
     [](ScriptedServer& server) -> Task<> {
       server.signs_wrongly = true;
       co_await server.open();
     },
     Error::Kind::bad_signature},
    {"leaves after the key exchange",
     [](ScriptedServer& server) -> Task<> {
       co_await server.open();
       // converse() catches this and drops the server's stream. As the first exchange is complete,
       // the client finds out while it waits for a message.
       throw std::runtime_error("leave");
     },
     Error::Kind::closed},
    {"sends a damaged packet",
     [](ScriptedServer& server) -> Task<> {
       co_await server.open();
       // The content begins with 90, a number that other tests send successfully, so only the
       // damage can cause the error.
       co_await server.send_damaged(Bytes(100, 90));
     },
     Error::Kind::protocol},
    {"sends data while the first keys are exchanged",
     [](ScriptedServer& server) -> Task<> {
       // Without strict mode, messages to be ignored would be allowed here. Data must still be
       // refused, since no keys protect the connection yet.
       server.strict = false;
       co_await server.greet();
       co_await server.send_init();
       co_await server.send(Bytes(100, 94));
     },
     Error::Kind::protocol},
    {"shows another host key later",
     [](ScriptedServer& server) -> Task<> {
       co_await server.open();
       // The first exchange has shown the client the old key. The new one signs correctly, so only
       // a comparison with the first key can reveal the change.
       server.host_key = PrivateKey::generate_ed25519();
       co_await server.send_init();
       co_await server.exchange_keys();
     },
     Error::Kind::host_key_changed},
};

TEST(Transport, EndsWhenTheServerBreaksTheProtocol) {
  for (const Fault& fault : faults) {
    SCOPED_TRACE(fault.what);
    // The short first limit lets the silent server fail after a second. The longer one leaves time
    // for the exchanges that take place.
    auto result =
        converse(fault.script, receive_one, {.identification_limit = 1s, .key_exchange_limit = 10s});
    // An assertion, because error() below needs a failed result. It ends the test, so the faults
    // after it are not tried.
    ASSERT_FALSE(result);
    EXPECT_EQ(result.error().kind, fault.kind) << result.error().with_causes();
  }
}

TEST(Transport, TimesOutWhenTheServerIgnoresAKeyExchange) {
  auto send_and_receive = [](Transport& transport) -> Task<Result<>> {
    transport.send([](BlobWriter& out) { out.u8(90); });
    return receive_one(transport);
  };
  // The script ends after the first exchange, and converse() then merely reads what arrives. With
  // a limit of 0 bytes, the client's first message makes it start another exchange, which gets no
  // answer.
  auto result = converse([](ScriptedServer& server) { return server.open(); }, send_and_receive,
                         {.key_exchange_limit = 2s, .rekey_bytes = 0});
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().kind, Error::Kind::timed_out) << result.error().with_causes();
}

// The counterpart of the faults above: without strict mode, the same message before and after the
// server's list of algorithms must do no harm, nor reach the caller.
TEST(Transport, IgnoresMeaninglessMessagesInANonStrictKeyExchange) {
  auto script = [](ScriptedServer& server) -> Task<> {
    server.strict = false;
    co_await server.greet();
    co_await server.send(Bytes{ignore_number, 0, 0, 0, 0});
    co_await server.send_init();
    co_await server.send(Bytes{ignore_number, 0, 0, 0, 0});
    co_await server.exchange_keys();
    co_await server.send(as_bytes("\x5b"));
  };
  auto result = converse(script, receive_one);
  EXPECT_TRUE(result) << result.error().with_causes();
}

TEST(Transport, ReportsTheServersReasonToDisconnect) {
  auto script = [](ScriptedServer& server) -> Task<> {
    co_await server.open();
    Bytes message;
    // The message's number 1, the reason 2, a description and its language. The description holds
    // an escape sequence that would colour a terminal.
    BlobWriter(message).u8(1).u32(2).string("Too many\x1b[31m failures").string("en");
    co_await server.send(message);
  };
  auto result = converse(script, receive_one);
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().kind, Error::Kind::disconnected);
  EXPECT_EQ(result.error().code, 2u);
  // peer_text keeps the server's words unchanged, while in the text for display a question mark
  // replaces the escape character.
  EXPECT_EQ(result.error().peer_text, "Too many\x1b[31m failures");
  EXPECT_THAT(result.error().text, HasSubstr("Too many?[31m failures"));
}

TEST(Transport, NamesTheServersAlgorithmsWhenNoneIsInCommon) {
  struct {
    std::string config, text;
  } cases[] = {
      {"Ciphers aes128-gcm@openssh.com", "cipher in common; the server offers aes128-gcm@openssh.com"},
      {"KexAlgorithms diffie-hellman-group14-sha1,diffie-hellman-group1-sha1",
       "key exchange in common; the server offers only outdated ones: diffie-hellman-group14-sha1, "
       "diffie-hellman-group1-sha1"},
  };
  for (auto& [config, text] : cases) {
    Sshd server({.config = config});
    rt::run([](uint16_t port, const std::string& text) -> Task<> {
      // must() wraps only the TCP connection, which has to succeed. Opening the transport has to
      // fail, so its result is kept for the checks.
      auto transport = co_await Transport::open(must(co_await connect_tcp("127.0.0.1", port)));
      EXPECT_EQ(transport.error().kind, Error::Kind::no_common_algorithm);
      EXPECT_THAT(transport.error().text, testing::EndsWith(text));
    }(server.port(), text));
  }
}

TEST(Transport, RejectsUnknownAlgorithmsBeforeItSendsAnything) {
  TransportOptions options;
  options.algorithms.ciphers = {"rot13"};
  // The script ends without a greeting, so a client that waited for the server before it checked
  // its own options would report a timeout instead.
  auto result = converse([](ScriptedServer&) -> Task<> { co_return; }, receive_one, options);
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().kind, Error::Kind::invalid);
}

TEST(TcpStream, ReportsWhyItCantConnect) {
  rt::run([]() -> Task<> {
    // Normally nothing listens on port 1 of the local machine, so the connection is refused at
    // once. The domain .invalid below is reserved and never has an address.
    auto refused = co_await connect_tcp("127.0.0.1", 1);
    EXPECT_EQ(refused.error().kind, StreamError::Kind::refused);
    auto unknown = co_await connect_tcp("no-such-host.invalid", 22);
    EXPECT_EQ(unknown.error().kind, StreamError::Kind::name_not_found);
  }());
}

TEST(TcpStream, LooksUpNamesWhileAnotherNameServerIsSilent) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    // These five lookups are still waiting when the one for localhost begins, so it must not have
    // to queue behind them.
    for (int other = 0; other < 5; ++other)
      rt::spawn(executor, []() -> Task<> { (void)co_await connect_tcp(test::silent_name, 22); }());
    auto begun = std::chrono::steady_clock::now();
    auto found = co_await connect_tcp("localhost", 1);
    EXPECT_EQ(found.error().kind, StreamError::Kind::refused);
    auto silent = co_await connect_tcp(test::silent_name, 22, 1s);
    EXPECT_EQ(silent.error().kind, StreamError::Kind::timed_out);
    // The time covers both lookups, of which the second alone may take its full limit of one
    // second.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 4900ms);
  }());
}

}  // namespace
}  // namespace vostel::wire::ssh
