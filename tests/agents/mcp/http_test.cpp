/*
 * Exercises an HTTP server over real loopback connections, then two checks of request headers that
 * need no network. A server test listens on a port, connects raw sockets, writes the request's
 * bytes itself and compares what comes back, so it can also send unfinished or oversized requests.
 * The shared handler echo counts its slow requests in a static member, through which tests see
 * whether one is in progress. A request left running would therefore disturb later tests.
 */
#include <gmock/gmock.h>
#include <sys/fsuid.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <latch>

#include "agents/mcp/client_account.h"
#include "agents/mcp/http_server.h"
#include "agents/mcp/request_check.h"
#include "rt/race.h"
#include "rt/threads.h"
#include "support/must.h"
#include "support/reserved_port.h"

namespace vostel::agents {
namespace {

using namespace std::chrono_literals;
using rt::asio::ip::tcp;
using test::must;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// Makes an operation return its error code instead of throwing, so a connection closed by the
// server is an ordinary outcome.
constexpr auto waited = rt::asio::as_tuple(rt::asio::use_awaitable);

Task<tcp::socket> connect(uint16_t port, std::string address = "127.0.0.1") {
  tcp::socket socket(co_await rt::asio::this_coro::executor);
  co_await socket.async_connect({rt::asio::ip::make_address(address), port}, rt::asio::use_awaitable);
  co_return socket;
}

// Ignores errors, since a server that refuses a request may close the connection before all of it
// is written.
Task<> send(tcp::socket& socket, std::string_view text) {
  co_await rt::asio::async_write(socket, rt::asio::buffer(text), waited);
}

/// Returns all data up to the text `end`, or until the server closes the connection.
Task<std::string> read(tcp::socket& socket, std::string_view end = "never sent") {
  std::string text;
  auto to_end = [&]() -> Task<bool> {
    co_await rt::asio::async_read_until(socket, rt::asio::dynamic_buffer(text), end, waited);
    co_return true;
  };
  // Makes a comparison with an empty text fail if the server merely stays silent: an empty result
  // means that it closed the connection without a word.
  if (!co_await rt::within(20s, to_end())) text += " (still open)";
  co_return text;
}

/// Counts the requests to "/slow" that are in progress.
struct Slow {
  static inline int served = 0;
  Slow() { ++served; }
  ~Slow() { --served; }
};

/// Responds with the request's body. Rejects requests without the header "please" before reading the body.
Task<HttpAnswer> echo(HttpRequest request) {
  // Lives in the coroutine's frame, so the count falls both when the handler returns and when it
  // is destroyed while sleeping.
  std::optional<Slow> slow;
  if (request.head.target == "/slow") slow.emplace();
  if (request.head.target == "/slow") co_await rt::sleep_for(10s);
  if (!request.head.find("Please")) co_return plain_text_answer(403, "No.");
  auto body = co_await request.read_body();
  co_return plain_text_answer(200, body ? request.head.method + " " + *body : "too much");
}

Task<HttpServer> serve(HttpLimits limits = {}) {
  co_return must(HttpServer::listen(co_await rt::asio::this_coro::executor, 0, echo, limits));
}

TEST(HttpServer, KeepsAConnectionForManyRequests) {
  rt::run([]() -> Task<> {
    auto server = co_await serve();
    auto client = co_await connect(server.port());
    // Both requests come in one write, so the server must keep what it has read beyond the end of
    // the first.
    co_await send(client,
                  "POST / HTTP/1.1\r\nplease: 1\r\nContent-Length: 2\r\n\r\nhi"
                  "POST / HTTP/1.1\r\nPlease: 1\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nyou\r\n0\r\n\r\n");
    auto answers = co_await read(client, "you");
    EXPECT_THAT(answers, HasSubstr("POST hi"));
    EXPECT_THAT(answers, HasSubstr("POST you"));
  }());
}

TEST(HttpServer, ServesOnlyTheUserAndRoot) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can connect as another account";
  rt::run([]() -> Task<> {
    auto server = co_await serve();
    for (std::string address : {"127.0.0.1", "::ffff:127.0.0.1"})
      for (uid_t account : {65534, 0}) {
        setfsuid(account);  // sockets belong to it
        auto client = co_await connect(server.port(), address);
        setfsuid(0);
        co_await send(client, "GET / HTTP/1.1\r\n\r\n");
        // Root's request reaches echo, which answers "No." as the header is missing. The other
        // account must get the server's own refusal, though the request is the same.
        EXPECT_THAT(co_await read(client, "No."), HasSubstr(account ? "who runs it." : "No.")) << address;
      }
  }());
}

TEST(HttpServer, FindsAClientsAccountAlsoInTheSystemsLists) {
  rt::run([]() -> Task<> {
    tcp::acceptor acceptor(co_await rt::asio::this_coro::executor, {rt::asio::ip::address_v4::loopback(), 0});
    // The second form makes the client an IPv6 socket with an IPv4 connection: the system lists it
    // among the IPv6 ones, while the accepting side sees plain IPv4 addresses.
    for (std::string address : {"127.0.0.1", "::ffff:127.0.0.1"}) {
      auto client = co_await connect(acceptor.local_endpoint().port(), address);
      auto accepted = acceptor.accept();
      auto end = accepted.remote_endpoint();
      for (auto find : {account_of_client, account_in_lists}) {
        EXPECT_EQ(find(end, accepted.local_endpoint()), geteuid()) << address;
        EXPECT_EQ(find(end, {end.address(), 1}), std::nullopt);
      }
      // The accepted side stays open, but no process owns the client's end any more. The result
      // must be none rather than account 0, which is root.
      client.close();
      for (auto find : {account_of_client, account_in_lists})
        EXPECT_EQ(find(end, accepted.local_endpoint()), std::nullopt) << address;
    }
  }());
}

TEST(HttpServer, TakesNoClientForTheNextOneOnItsPort) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can connect as another account";
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    std::vector<std::string> served;
    auto server = must(HttpServer::listen(executor, 0, [&](HttpRequest request) -> Task<HttpAnswer> {
      served.push_back(request.head.target);
      co_return plain_text_answer(200, "hi");
    }));
    test::ReservedPort port;
    auto connect_as = [&](uid_t account) {
      setfsuid(account);
      // A socket gets its owner when it is opened, so the account is changed only around this
      // line.
      tcp::socket socket(executor, tcp::v4());
      setfsuid(0);
      socket.set_option(tcp::socket::reuse_address(true));
      socket.set_option(tcp::socket::linger(true, 0));  // frees the port at once
      socket.bind({rt::asio::ip::address_v4::loopback(), port});
      socket.connect({rt::asio::ip::address_v4::loopback(), server.port()});
      return socket;
    };
    // The server can't look up the first client's account before the second one has connected.
    auto both_came = std::make_shared<std::latch>(1);
    // Each job holds one thread for blocking work until the latch opens. The jobs share ownership
    // of the latch, since they may outlast this coroutine.
    for (int threads = 0; threads < 64; ++threads)
      rt::spawn(executor, rt::run_blocking([=] { both_came->wait(); }));
    auto thief = connect_as(65534);
    co_await send(thief, "GET /thief HTTP/1.1\r\n\r\n");
    // Gives the server time to accept the connection and read the request before the port passes
    // to the second client.
    co_await rt::sleep_for(100ms);
    thief.close();
    auto own = connect_as(0);
    both_came->count_down();
    co_await send(own, "GET /own HTTP/1.1\r\n\r\n");
    EXPECT_THAT(co_await read(own, "hi"), HasSubstr("hi"));
    // Both clients came from the same address and port. By the time of the lookup that pair
    // belongs to root's connection, so an account found by it alone would have let "/thief"
    // through.
    EXPECT_THAT(served, ElementsAre("/own"));
  }());
}

TEST(HttpServer, CancelsARequestWhenItsClientHangsUp) {
  rt::run([]() -> Task<> {
    auto server = co_await serve();
    // In the second round another request lies in front of the connection's end, so the hang-up
    // must be noticed although there is still data to read.
    for (std::string_view more : {"", "GET / HTTP/1.1\r\n\r\n"}) {
      auto client = co_await connect(server.port());
      co_await send(client, "GET /slow HTTP/1.1\r\n\r\n");
      while (!Slow::served) co_await rt::sleep_for(1ms);
      co_await send(client, more);
      client.close();
      for (int i = 0; i < 3000 && Slow::served; ++i) co_await rt::sleep_for(1ms);
      EXPECT_EQ(Slow::served, 0) << more;
    }
  }());
}

TEST(HttpServer, ReportsWhenAResponseWasSent) {
  rt::run([]() -> Task<> {
    int sent = 0;
    auto serve = [&](HttpRequest) -> Task<HttpAnswer> {
      auto answer = plain_text_answer(200, "hello");
      answer.sent = [&] { ++sent; };
      co_return answer;
    };
    auto server = must(HttpServer::listen(co_await rt::asio::this_coro::executor, 0, serve));
    auto client = co_await connect(server.port());
    co_await send(client, "GET / HTTP/1.1\r\n\r\n");
    EXPECT_THAT(co_await read(client, "hello"), HasSubstr("hello"));
    while (!sent) co_await rt::sleep_for(1ms);
    EXPECT_EQ(sent, 1);
  }());
}

// Any program on this computer can connect.
TEST(HttpServer, LimitsTimeSizeAndNumberOfConnections) {
  rt::run([]() -> Task<> {
    auto impatient = co_await serve({.request = 100ms});
    auto begun = co_await connect(impatient.port());
    co_await send(begun, "POST / HT");
    EXPECT_EQ(co_await read(begun), "") << "a head that never ends is given up";

    auto server = co_await serve({.connections = 3, .head = 1000, .body = 1000});
    auto large = co_await connect(server.port());
    co_await send(large, "POST / HTTP/1.1\r\nX: " + std::string(2000, 'x'));
    EXPECT_EQ(co_await read(large), "");

    auto body = co_await connect(server.port());
    // One byte above the limit. The head is accepted, so echo runs and learns from read_body that
    // the body is too large, whereas a head above its own limit gets no response at all.
    co_await send(body,
                  "POST / HTTP/1.1\r\nPlease: 1\r\nContent-Length: 1001\r\n\r\n" + std::string(1001, 'x'));
    EXPECT_THAT(co_await read(body, "too much"), HasSubstr("too much"));

    // A client whose request is rejected by its head must get that response, even if it is still sending.
    auto refused = co_await connect(server.port());
    co_await send(refused, "POST / HTTP/1.1\r\nContent-Length: 900\r\n\r\n" + std::string(900, 'x'));
    EXPECT_THAT(co_await read(refused, "No."), StartsWith("HTTP/1.1 403"));

    auto waiting = co_await connect(server.port());
    co_await send(waiting, "GET /slow HTTP/1.1\r\n\r\n");
    auto idle = co_await connect(server.port());
    auto another = co_await connect(server.port());
    while (!Slow::served) co_await rt::sleep_for(1ms);
    // The fourth connection at a limit of 3. Room must be made by closing one that has no request
    // in progress: idle goes, while waiting stays although it is older.
    auto last = co_await connect(server.port());
    EXPECT_EQ(co_await read(idle), "");
    co_await send(last, "GET / HTTP/1.1\r\n\r\n");
    EXPECT_THAT(co_await read(last, "No."), StartsWith("HTTP/1.1 403"));
    EXPECT_EQ(Slow::served, 1) << "its client still waits";
  }());
}

// Data between the chunks of a body isn't limited by the HTTP library.
TEST(HttpServer, LimitsDataBetweenTheChunksOfABody) {
  rt::run([]() -> Task<> {
    auto server = co_await serve({.head = 1000});
    // The first opens a chunk's extension, the second the trailer after the last chunk. Neither
    // adds to the body's length, yet 100,000 characters there must make read_body give up.
    for (std::string_view begin : {"1;", "0\r\nX: "}) {
      auto client = co_await connect(server.port());
      co_await send(client, "POST / HTTP/1.1\r\nPlease: 1\r\nTransfer-Encoding: chunked\r\n\r\n");
      co_await send(client, std::string(begin) + std::string(100'000, 'x'));
      EXPECT_THAT(co_await read(client, "too much"), HasSubstr("too much"));
    }
  }());
}

TEST(HttpServer, FreesItsPortWhenDestroyed) {
  rt::run([]() -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    std::optional<HttpServer> server(co_await serve());
    uint16_t port = server->port();
    EXPECT_FALSE(HttpServer::listen(executor, port, echo));
    auto waiting = co_await connect(port);
    co_await send(waiting, "GET /slow HTTP/1.1\r\n\r\n");
    // Time for the request to begin, so that the server is destroyed with a connection in use. The
    // port must be free right after that.
    co_await rt::sleep_for(5ms);
    server.reset();
    EXPECT_TRUE(HttpServer::listen(executor, port, echo));
    EXPECT_EQ(co_await read(waiting), "");
  }());
}

TEST(RequestCheck, RejectsWebPagesAndUnexpectedHostNames) {
  struct Case {
    std::string target;
    std::vector<std::pair<std::string, std::string>> fields;
    unsigned status;
  };
  const std::pair<std::string, std::string> here{"Host", "127.0.0.1:47823"};
  // The path is compared exactly, apart from a query, and before the other fields: "/other" with
  // an Origin gives 404, not 403. An Origin field is refused even if empty. The host must match in
  // case and port, and a correct Host field doesn't make up for a wrong one beside it.
  for (auto& [target, fields, status] : std::vector<Case>{
           {"/mcp", {here}, 0},
           {"/mcp?x=1", {{"host", "localhost:47823"}}, 0},
           {"/mcp/", {here}, 404},
           {"/MCP", {here}, 404},
           {"/", {here}, 404},
           {"/other", {here, {"Origin", "http://x"}}, 404},
           {"/mcp", {here, {"Origin", "http://x"}}, 403},
           {"/mcp", {here, {"origin", ""}}, 403},
           {"/mcp", {}, 403},
           {"/mcp", {{"Host", "LOCALHOST:47823"}}, 403},
           {"/mcp", {{"Host", "127.0.0.1"}}, 403},
           {"/mcp", {{"Host", "127.0.0.1:47824"}}, 403},
           {"/mcp", {{"Host", "[::1]:47823"}}, 403},
           {"/mcp", {{"Host", "localhost.:47823"}}, 403},
           {"/mcp", {{"Host", "rebound.example:47823"}, here}, 403},
       }) {
    auto refused = check_request({"POST", target, fields}, 47823);
    EXPECT_EQ(refused ? refused->status : 0, status) << target << testing::PrintToString(fields);
  }
}

TEST(RequestCheck, ReadsTheAccessKeyFromTheHeader) {
  struct Case {
    std::string field, key;
  };
  // The scheme's name may be in mixed case and spaces around the key are dropped, but a tab
  // doesn't separate the two, and a byte outside ASCII voids the key.
  for (auto& [field, key] : std::vector<Case>{
           {"Bearer k", "k"},
           {"  bEARER    k \t", "k"},
           {"Bearer", ""},
           {"Bearer ", ""},
           {"Bearer\tk", ""},
           {"Basic k", ""},
           {"k", ""},
           {"Bearer k\x80", ""},
       })
    EXPECT_EQ(read_bearer_token({"POST", "/mcp", {{"authorization", field}}}).value_or(""), key) << field;
  EXPECT_EQ(read_bearer_token({}), std::nullopt);
}

}  // namespace
}  // namespace vostel::agents
