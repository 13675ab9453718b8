#pragma once

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl.hpp>
#include <functional>
#include <thread>

#include "rt/task.h"
#include "support/server_tls.h"

namespace vostel::test {

/// An HTTPS server on this computer, with a certificate and a thread of its own.
class WebServer {
 public:
  using Request = boost::beast::http::request<boost::beast::http::string_body>;
  struct Answer {
    unsigned status = 200;
    std::string body;
    enum class Manner { plain, silent, endless } manner = Manner::plain;
    std::map<std::string, std::string> headers = {};
  };

  explicit WebServer(std::function<Answer(const Request&)> answer) : answer_(std::move(answer)) {
    rt::spawn(context_.get_executor(), accept());
    thread_ = std::thread([this] { context_.run(); });
  }
  ~WebServer() {
    context_.stop();
    thread_.join();
  }

  std::string url() const { return "https://localhost:" + std::to_string(acceptor_.local_endpoint().port()); }
  const std::string& certificate() const { return tls_.certificate; }  ///< clients must trust it

 private:
  using Socket = rt::asio::ip::tcp::socket;

  Task<> accept() {
    for (;;)
      rt::spawn(context_.get_executor(), serve(co_await acceptor_.async_accept(rt::asio::use_awaitable)));
  }

  Task<> serve(Socket socket) {
    namespace http = boost::beast::http;
    constexpr auto waited = rt::asio::as_tuple(rt::asio::use_awaitable);
    rt::asio::ssl::stream<Socket> stream(std::move(socket), tls_.context);
    if (auto [error] = co_await stream.async_handshake(rt::asio::ssl::stream_base::server, waited); error)
      co_return;
    for (boost::beast::flat_buffer buffer;;) {
      Request request;
      if (auto [error, size] = co_await http::async_read(stream, buffer, request, waited); error) co_return;
      auto [status, body, manner, headers] = answer_(request);
      if (manner == Answer::Manner::silent) co_await rt::sleep_for(std::chrono::hours(1));
      if (manner == Answer::Manner::endless) co_return co_await write_for_ever(stream);
      http::response<http::string_body> response(static_cast<http::status>(status), 11, std::move(body));
      for (auto& [name, value] : headers) response.set(name, value);
      response.prepare_payload();
      if (auto [error, size] = co_await http::async_write(stream, response, waited); error) co_return;
    }
  }

  static Task<> write_for_ever(rt::asio::ssl::stream<Socket>& stream) {
    std::string piece = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
    for (;;) {
      auto [error, size] = co_await rt::asio::async_write(stream, rt::asio::buffer(piece),
                                                          rt::asio::as_tuple(rt::asio::use_awaitable));
      if (error) co_return;
      piece = "1000\r\n" + std::string(0x1000, 'x') + "\r\n";
    }
  }

  std::function<Answer(const Request&)> answer_;
  ServerTls tls_;
  rt::asio::io_context context_{1};
  rt::asio::ip::tcp::acceptor acceptor_{context_, {rt::asio::ip::address_v4::loopback(), 0}};
  std::thread thread_;
};

}  // namespace vostel::test
