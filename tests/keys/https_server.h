/*
 * Runs a small TLS server for tests on the caller's executor. The constructor binds a port, has
 * openssl make a self-signed certificate and starts the coroutine that accepts a connection, reads
 * a request, calls answer and writes the result back. A test sets answer, hands certificate() to
 * its client and sends requests to origin().
 */
#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl.hpp>
#include <functional>

#include "base/file.h"
#include "rt/task.h"
#include "support/temp_folder.h"

namespace vostel::test {

namespace http = boost::beast::http;

/// Answers HTTPS requests on a loopback port with what `answer` says, one connection at a time.
class HttpsServer {
 public:
  using Request = http::request<http::string_body>;
  using Response = http::response<http::string_body>;

  // Port 0 lets the system pick a free port, which origin() reads back. The TLS context gets its
  // key and certificate before serve() is spawned, since each accepted stream is built on it.
  explicit HttpsServer(const rt::Executor& executor)
      : acceptor_(executor, {rt::asio::ip::address_v4::loopback(), 0}) {
    auto key = folder_ / "key.pem", certificate = folder_ / "certificate.pem";
    std::string make =
        "openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -days 2 -subj /CN=localhost "
        "-addext subjectAltName=DNS:localhost -keyout " +
        key.string() + " -out " + certificate.string() + " 2>/dev/null";
    if (std::system(make.c_str()) != 0) throw std::runtime_error("no certificate");
    tls_.use_private_key_file(key, rt::asio::ssl::context::pem);
    tls_.use_certificate_file(certificate, rt::asio::ssl::context::pem);
    certificate_ = as_text(read_file(certificate).value());
    rt::spawn(executor, serve());
  }

  std::string origin() const {
    return "https://localhost:" + std::to_string(acceptor_.local_endpoint().port());
  }
  const std::string& certificate() const { return certificate_; }

  // Must be set before the first request arrives: calling an empty std::function throws
  // std::bad_function_call.
  std::function<Response(const Request&)> answer;

 private:
  Task<> serve() {
    for (;;) {
      boost::beast::ssl_stream<rt::asio::ip::tcp::socket> stream(
          co_await acceptor_.async_accept(rt::asio::use_awaitable), tls_);
      co_await stream.async_handshake(rt::asio::ssl::stream_base::server, rt::asio::use_awaitable);
      Request request;
      boost::beast::flat_buffer buffer;
      co_await http::async_read(stream, buffer, request, rt::asio::use_awaitable);
      auto response = answer(request);
      // A connection carries one exchange, because its stream is destroyed at the end of this pass
      // of the loop. prepare_payload() comes after answer() so that the length fits the final
      // body.
      response.keep_alive(false);
      response.prepare_payload();
      co_await http::async_write(stream, response, rt::asio::use_awaitable);
    }
  }

  TempFolder folder_;
  std::string certificate_;
  rt::asio::ssl::context tls_{rt::asio::ssl::context::tls_server};
  rt::asio::ip::tcp::acceptor acceptor_;
};

}  // namespace vostel::test
