/*
 * Checks the HTTPS client against a small TLS server that runs as a coroutine on the same
 * executor. The server works through a list of prepared answers, across connections, so a test
 * decides by their order when a connection is kept, closed or left silent. Its count of
 * connections shows whether the client used one again. The last test covers the response headers
 * that are removed for pages.
 */
#include "platform/https_client.h"

#include <gtest/gtest.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ssl.hpp>

#include "rt/threads.h"
#include "support/server_tls.h"

namespace vostel::platform {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using namespace std::chrono_literals;

/// A server that reads a request and sends the next of its answers; an empty one closes the connection, "..."
/// says nothing at all.
class Server {
 public:
  // Port 0 lets the system choose a free port, which url() reads back from the acceptor.
  Server(const rt::Executor& executor, std::vector<std::string> answers)
      : answers_(std::move(answers)),
        acceptor_(executor, tcp::endpoint(asio::ip::address_v4::loopback(), 0)) {}

  // The outer loop takes one connection at a time and the inner one serves requests on it until it
  // ends. next_ belongs to the server and not to the connection, so a new connection goes on with
  // the next answer.
  Task<> serve() {
    while (next_ < answers_.size()) {
      asio::ssl::stream<tcp::socket> stream(co_await acceptor_.async_accept(asio::use_awaitable),
                                            tls_.context);
      // Counted before the handshake, so a client that refuses the certificate is counted as well.
      ++connections;
      // Errors come back as values and not as exceptions. A failed handshake or a client that
      // hangs up then ends that connection, and the server goes on to the next.
      constexpr auto waited = asio::as_tuple(asio::use_awaitable);
      if (auto [error] = co_await stream.async_handshake(asio::ssl::stream_base::server, waited); error)
        continue;
      for (std::string request;;) {
        auto [error, size] =
            co_await asio::async_read_until(stream, asio::dynamic_buffer(request), "\r\n\r\n", waited);
        if (error || next_ == answers_.size()) break;
        // Removes just the request that was read, because async_read_until may have taken in bytes
        // beyond the blank line.
        request.erase(0, size);
        auto& answer = answers_[next_++];
        // Leaving the loop destroys the stream and closes the socket. The empty answer is used up
        // by then, so the next request gets the one after it.
        if (answer.empty()) break;
        // An hour is far beyond the client's limit in these tests, so the client is the one to
        // give up.
        if (answer == "...") co_await rt::sleep_for(1h);
        co_await asio::async_write(stream, asio::buffer(answer), asio::use_awaitable);
      }
    }
  }

  std::string url() const {
    return "https://localhost:" + std::to_string(acceptor_.local_endpoint().port()) + "/a?b=c";
  }
  const std::string& trusted() const { return tls_.certificate; }
  int connections = 0;

 private:
  std::vector<std::string> answers_;
  size_t next_ = 0;
  test::ServerTls tls_;
  tcp::acceptor acceptor_;
};

// Content-Length tells the client where the body ends, without which it could not keep the
// connection. The head may carry more headers after the status, as the redirect does with
// Location.
std::string answer(std::string_view head, std::string_view body) {
  return fmt::format("HTTP/1.1 {}\r\nContent-Length: {}\r\n\r\n{}", head, body.size(), body);
}

TEST(HttpsClient, KeepsConnectionsAndShowsRedirects) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    Server server(executor, {answer("200 OK", "one"), answer("302 Found\r\nLocation: https://other/", ""), "",
                             answer("200 OK", "two")});
    rt::spawn(executor, server.serve());
    HttpsClient client({.trusted_certificate = server.trusted()});
    auto get = [&] { return client.send({.url = server.url()}); };
    auto first = co_await get();
    EXPECT_EQ(first ? as_text(first->body) : first.error().detail, "one");
    auto redirect = co_await get();
    // The redirect is handed to the caller and not followed: the address in Location is not
    // contacted.
    EXPECT_EQ(redirect->status, 302u);
    EXPECT_EQ(redirect->headers[http::field::location], "https://other/");
    // Both requests so far went over the same connection.
    EXPECT_EQ(server.connections, 1);
    // Here the server closes the resting connection as we use it.
    auto second = co_await get();
    // The third request uses up the empty answer on the first connection, is sent again over a
    // second one and gets "two" there, without the caller noticing.
    EXPECT_EQ(second ? as_text(second->body) : second.error().detail, "two");
    EXPECT_EQ(server.connections, 2);
  }());
}

TEST(HttpsClient, RefusesStrangersSilenceAndTooMuch) {
  rt::run([]() -> Task<> {
    auto executor = co_await asio::this_coro::executor;
    Server server(executor, {answer("200 OK", "0123456789"), "..."});
    rt::spawn(executor, server.serve());
    HttpsClient unaware;
    // This client was not given the server's certificate, so it fails in the handshake. No request
    // is read and the first answer is left for the next client.
    EXPECT_FALSE(co_await unaware.send({.url = server.url()}));
    HttpsClient client({.silence_limit = 1s, .trusted_certificate = server.trusted()});
    // The body has 10 bytes, one more than allowed.
    auto large = co_await client.send({.url = server.url(), .largest_answer = 9});
    EXPECT_EQ(large.error().text, "The server's answer is too large.");
    auto silent = co_await client.send({.url = server.url()});
    EXPECT_EQ(silent.error().text, "The server did not answer in time.");
    EXPECT_FALSE(co_await client.send({.url = "http://localhost/"}));
  }());
}

TEST(ProxyHeaders, LoseWhatPagesMayNotSee) {
  // The names differ in case on purpose, since header names have to match whatever their case.
  std::map<std::string, std::string> headers{
      {"Location", "a"}, {"SET-cookie", "b"}, {"set-auth-token", "c"}, {"etag", "d"}};
  strip_proxy_response_headers(headers);
  EXPECT_EQ(headers, (std::map<std::string, std::string>{{"etag", "d"}}));
}

}  // namespace
}  // namespace vostel::platform
