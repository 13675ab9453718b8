/*
 * Answers HTTPS requests on the loopback address with a function that the test provides. The
 * constructor has openssl make a certificate, loads it and starts one thread, on which a coroutine
 * accepts connections and starts another one for each of them. The function runs on that thread,
 * so data that it shares with the test needs synchronization.
 */
#pragma once

#include <gtest/gtest.h>

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl.hpp>
#include <cstdlib>
#include <functional>
#include <thread>

#include "base/file.h"
#include "rt/task.h"
#include "support/temp_folder.h"

namespace vostel::test {

/// An HTTPS server on this machine, with a certificate of its own and a thread on which it answers.
class WebServer {
 public:
  using Request = boost::beast::http::request<boost::beast::http::string_body>;
  struct Answer {
    unsigned status = 200;
    std::string body;
  };

  explicit WebServer(std::function<Answer(const Request&)> answer) : answer_(std::move(answer)) {
    TempFolder folder;
    auto key = folder / "key.pem", pem = folder / "cert.pem";
    std::string make =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=localhost "
        "-addext subjectAltName=DNS:localhost -keyout " +
        key.string() + " -out " + pem.string() + " 2>/dev/null";
    // Needs the openssl program on the path. Its messages are discarded, so a failure shows just
    // as a nonzero exit code.
    EXPECT_EQ(std::system(make.c_str()), 0);
    tls_.use_private_key_file(key, rt::asio::ssl::context::pem);
    tls_.use_certificate_file(pem, rt::asio::ssl::context::pem);
    certificate = as_text(read_file(pem).value());
    // Comes before the thread starts, because run() returns at once when the context has no work.
    rt::spawn(context_.get_executor(), accept());
    thread_ = std::thread([this] { context_.run(); });
  }
  ~WebServer() {
    // accept() loops forever, so without stop() run() wouldn't return and join() would wait for
    // good.
    context_.stop();
    thread_.join();
  }

  // The host must be localhost, the name in the certificate, for a client that verifies it.
  std::string url() const { return "https://localhost:" + std::to_string(acceptor_.local_endpoint().port()); }
  std::string certificate;  ///< PEM

 private:
  using Socket = rt::asio::ip::tcp::socket;

  Task<> accept() {
    for (;;)
      rt::spawn(context_.get_executor(), serve(co_await acceptor_.async_accept(rt::asio::use_awaitable)));
  }

  Task<> serve(Socket socket) {
    namespace http = boost::beast::http;
    // Errors come back as values, so a broken connection ends its own coroutine and throws
    // nothing.
    constexpr auto waited = rt::asio::as_tuple(rt::asio::use_awaitable);
    rt::asio::ssl::stream<Socket> stream(std::move(socket), tls_);
    if (auto [error] = co_await stream.async_handshake(rt::asio::ssl::stream_base::server, waited); error)
      co_return;
    // The buffer is kept between requests, since a read may already take in the start of the next
    // one.
    for (boost::beast::flat_buffer buffer;;) {
      Request request;
      if (auto [error, size] = co_await http::async_read(stream, buffer, request, waited); error) co_return;
      auto [status, body] = answer_(request);
      http::response<http::string_body> response(static_cast<http::status>(status), 11, std::move(body));
      // Sets Content-Length, which tells the client where the body ends while the connection stays
      // open.
      response.prepare_payload();
      if (auto [error, size] = co_await http::async_write(stream, response, waited); error) co_return;
    }
  }

  std::function<Answer(const Request&)> answer_;
  rt::asio::ssl::context tls_{rt::asio::ssl::context::tls_server};
  rt::asio::io_context context_{1};
  // Port 0 lets the system choose a free one.
  rt::asio::ip::tcp::acceptor acceptor_{context_, {rt::asio::ip::address_v4::loopback(), 0}};
  std::thread thread_;
};

}  // namespace vostel::test
