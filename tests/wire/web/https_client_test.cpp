/*
 * Tests HttpsClient against a small TLS server that runs on the same executor and gives out
 * prepared answers in order, one for each complete request. The server counts connections and
 * notes request methods, which shows whether the client has reused a connection or repeated a
 * request. A test spawns serve() before its first request to the server, and passes the server's
 * certificate to each client that is meant to trust it.
 */
#include "wire/web/https_client.h"

#include <gtest/gtest.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast.hpp>
#include <boost/beast/ssl.hpp>

#include "rt/threads.h"
#include "support/server_tls.h"
#include "support/silent_name.h"

namespace vostel::wire::web {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;

/// A server that reads a request and sends the next of its answers. An empty answer closes the connection,
/// and "..." sends nothing.
class Server {
 public:
  // Port 0 lets the system choose a free port, which url() then reads from the acceptor.
  Server(const rt::Executor& executor, std::vector<std::string> answers)
      : answers_(std::move(answers)),
        acceptor_(executor, tcp::endpoint(asio::ip::address_v4::loopback(), 0)) {}

  // Serves one connection at a time, and ends when all answers are used up. The position in the
  // answers outlasts a connection, so a request that the client repeats on a new connection gets
  // the next answer.
  Task<> serve() {
    while (next_ < answers_.size()) {
      beast::ssl_stream<tcp::socket> stream(co_await acceptor_.async_accept(asio::use_awaitable),
                                            tls_.context);
      // A limited buffer keeps the system from taking in much of a large upload ahead of the
      // slowed reads below.
      stream.next_layer().set_option(asio::socket_base::receive_buffer_size(256 << 10));
      // Counted before the handshake, so a connection that the client rejects counts too.
      ++connections;
      constexpr auto waited = asio::as_tuple(asio::use_awaitable);
      // A client that doesn't trust the certificate fails here. That uses up no answer.
      if (auto [error] = co_await stream.async_handshake(asio::ssl::stream_base::server, waited); error)
        continue;
      beast::flat_buffer buffer;
      buffer.reserve(16 << 10);
      for (;;) {
        http::request_parser<http::string_body> request;
        // Beast by default refuses request bodies of more than 1 MiB, and one test uploads 8 MiB.
        request.body_limit(boost::none);
        error_code error;
        while (!request.is_done() && !error) {
          co_await rt::sleep_for(pace);
          std::tie(error, std::ignore) = co_await http::async_read_some(stream, buffer, request, waited);
        }
        if (error || next_ == answers_.size()) break;
        // Noted before the answer is chosen, so requests that are never answered appear as well.
        requests += std::string(request.get().method_string()) + " ";
        // An empty answer is used up too, so the connection after it continues with the next one.
        auto& answer = answers_[next_++];
        if (answer.empty()) break;
        // An hour exceeds all limits in these tests, so the client has to give up first.
        if (answer == "...") co_await rt::sleep_for(1h);
        co_await asio::async_write(stream, asio::buffer(answer), asio::use_awaitable);
      }
    }
  }

  std::string url() const {
    return "https://localhost:" + std::to_string(acceptor_.local_endpoint().port()) + "/a?b=c";
  }
  const std::string& trusted() const { return tls_.certificate; }

  std::chrono::milliseconds pace{0};  ///< before reading each piece of a request
  int connections = 0;
  std::string requests;  ///< the methods of all complete requests

 private:
  std::vector<std::string> answers_;
  size_t next_ = 0;
  test::ServerTls tls_;
  tcp::acceptor acceptor_;
};

// The head may hold more header lines after the status, as the redirect below does. The length
// tells the client where the body ends, so the connection can stay open for another request.
std::string answer(std::string_view head, std::string_view body) {
  return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n\r\n{}", head, body.size(), body);
}

TEST(HttpsClient, ReusesConnectionsAndReturnsRedirects) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    Server server(executor, {answer("200 OK", "one"), answer("302 Found\r\nLocation: https://other/", ""), "",
                             answer("200 OK", "two")});
    rt::spawn(executor, server.serve());
    HttpsClient client({.trusted_certificate = server.trusted()});
    auto get = [&] { return client.send({.url = server.url()}); };
    auto first = co_await get();
    // If the request fails, the comparison prints the error's detail instead of a body.
    EXPECT_EQ(first ? as_text(first->body) : first.error().detail, "one");
    auto redirect = co_await get();
    // The client returns the redirect as it is and doesn't follow it to the other server.
    EXPECT_EQ(redirect->status, 302u);
    EXPECT_EQ(redirect->headers[http::field::location], "https://other/");
    EXPECT_EQ(server.connections, 1);
    // Here the server closes the idle connection when we use it again.
    auto second = co_await get();
    EXPECT_EQ(second ? as_text(second->body) : second.error().detail, "two");
    EXPECT_EQ(server.connections, 2);
  }());
}

TEST(HttpsClient, ReturnsToEachRequestItsOwnAnswer) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    // An interim answer comes before "one" and must be skipped. "two" arrives with a surplus
    // answer behind it, which the third request would take for its own if it used the same
    // connection. So the client has to open a second one, which gives "three".
    Server server(executor, {"HTTP/1.1 103 Early Hints\r\nLink: </x>\r\n\r\n" + answer("200 OK", "one"),
                             answer("200 OK", "two") + answer("200 OK", "stale"), answer("200 OK", "three")});
    rt::spawn(executor, server.serve());
    HttpsClient client({.trusted_certificate = server.trusted()});
    for (auto* expected : {"one", "two", "three"}) {
      auto response = co_await client.send({.url = server.url()});
      EXPECT_EQ(response ? as_text(response->body) : response.error().detail, expected);
    }
    EXPECT_EQ(server.connections, 2);
  }());
}

TEST(HttpsClient, RepeatsLostRequestsOnlyWhenThatIsSafe) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    // The empty second answer loses the first POST, which must not be repeated, so "two" is left
    // for the second POST. The empty fourth one loses the PUT. Repeating a PUT has the same effect
    // as sending it once, so the client does so and gets the last answer.
    Server server(executor, {answer("200 OK", "one"), "", answer("200 OK", "two"), "", answer("200 OK", "")});
    rt::spawn(executor, server.serve());
    HttpsClient client({.trusted_certificate = server.trusted()});
    auto send = [&](http::verb method) { return client.send({.method = method, .url = server.url()}); };
    EXPECT_TRUE(co_await send(http::verb::get));
    auto lost = co_await send(http::verb::post);  // the server may have processed the request
    EXPECT_EQ(lost ? "answered" : lost.error().text, "The server could not be reached.");
    EXPECT_TRUE(co_await send(http::verb::post));
    EXPECT_TRUE(co_await send(http::verb::put));
    EXPECT_EQ(server.requests, "GET POST POST PUT PUT ");
  }());
}

TEST(HttpsClient, DoesntTimeOutDuringASlowUpload) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    Server server(executor, {answer("200 OK", "")});
    // A TLS record holds at most 16 KiB, so 8 MiB take at least 512 reads. With 4 ms before each,
    // the upload lasts about 2 s or more, twice the limit on silence.
    server.pace = 4ms;
    rt::spawn(executor, server.serve());
    HttpsClient client({.silence_limit = 1s, .trusted_certificate = server.trusted()});
    auto begun = std::chrono::steady_clock::now();
    auto answer =
        co_await client.send({.method = http::verb::post, .url = server.url(), .body = Bytes(8 << 20)});
    EXPECT_TRUE(answer) << answer.error().detail;
    // Without this check the test would also pass if the upload were too quick to reach the limit.
    EXPECT_GT(std::chrono::steady_clock::now() - begun, 1s);
  }());
}

TEST(HttpsClient, TimesOutOnASilentNameServerWithoutDelayingOthers) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    Server server(executor, {answer("200 OK", "")});
    rt::spawn(executor, server.serve());
    HttpsClient client({.connect_limit = 2s, .trusted_certificate = server.trusted()});
    auto begun = std::chrono::steady_clock::now();
    auto unknown = co_await client.send({.url = "https://" + std::string(test::silent_name)});
    EXPECT_EQ(unknown.error().text, "The server did not answer in time.");
    EXPECT_TRUE(co_await client.send({.url = server.url()}));
    // The first request may use up its 2 s, and the second must then get through without waiting
    // for the unfinished lookup.
    EXPECT_LT(std::chrono::steady_clock::now() - begun, 4900ms);
  }());
}

TEST(HttpsClient, FailsOnUntrustedSilentOrOversizedAnswers) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    Server server(executor, {answer("200 OK", "0123456789"), "..."});
    rt::spawn(executor, server.serve());
    HttpsClient unaware;
    // This client doesn't know the certificate. It fails in the handshake, so both answers remain
    // for the next client.
    EXPECT_FALSE(co_await unaware.send({.url = server.url()}));
    HttpsClient client({.silence_limit = 3s, .trusted_certificate = server.trusted()});
    // The body has ten bytes, one more than allowed.
    auto large = co_await client.send({.url = server.url(), .largest_answer = 9});
    EXPECT_EQ(large.error().text, "The server's answer is too large.");
    auto silent = co_await client.send({.url = server.url()});
    EXPECT_EQ(silent.error().text, "The server did not answer in time.");
    // The flag tells a server that was reached but stayed silent from one that was never reached,
    // as on port 1 below.
    EXPECT_TRUE(silent.error().connected);
    EXPECT_FALSE((co_await client.send({.url = "https://localhost:1/"})).error().connected);
    EXPECT_FALSE(co_await client.send({.url = "http://localhost/"}));
  }());
}

}  // namespace
}  // namespace vostel::wire::web
