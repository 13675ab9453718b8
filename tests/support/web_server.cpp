/*
 * Answers HTTPS requests on a loopback port that the system picks, from one background thread that
 * runs an io_context. An accepting coroutine spawns another one for each connection, which does
 * the handshake, then reads requests in a loop and passes each to the test's callback. The
 * callback's answer decides whether a response, silence or an unending body follows. The callback
 * runs on the server's thread, so data that it shares with the test needs synchronization.
 */
#include "support/web_server.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl.hpp>
#include <thread>

#include "base/text.h"
#include "rt/task.h"
#include "support/server_tls.h"

namespace vostel::test {
namespace {

namespace http = boost::beast::http;
using Socket = rt::asio::ip::tcp::socket;
using Stream = rt::asio::ssl::stream<Socket>;
constexpr auto waited = rt::asio::as_tuple(rt::asio::use_awaitable);

// Sends a chunked body without its closing chunk, so it ends only when a write fails, for instance
// because the client hung up. The first piece is the head; each later one carries 0x1000 = 4096
// bytes.
Task<> write_for_ever(Stream& stream) {
  std::string piece = "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n";
  for (;;) {
    auto [error, size] = co_await rt::asio::async_write(stream, rt::asio::buffer(piece), waited);
    if (error) co_return;
    piece = "1000\r\n" + std::string(0x1000, 'x') + "\r\n";
  }
}

}  // namespace

struct WebServer::Running {
  explicit Running(std::function<Answer(const Request&)> answer) : answer(std::move(answer)) {
    // Accepting is queued before the thread starts, because run() returns at once when a context
    // has no work.
    rt::spawn(context.get_executor(), accept());
    thread = std::thread([this] { context.run(); });
  }
  ~Running() {
    // Stopping makes run() return although an accept is still pending. The join must come before
    // the members are destroyed, since the coroutines use them on that thread.
    context.stop();
    thread.join();
  }

  Task<> accept() {
    for (;;)
      rt::spawn(context.get_executor(), serve(co_await acceptor.async_accept(rt::asio::use_awaitable)));
  }

  Task<> serve(Socket socket) {
    Stream stream(std::move(socket), tls.context);
    if (auto [error] = co_await stream.async_handshake(rt::asio::ssl::stream_base::server, waited); error)
      co_return;
    for (boost::beast::flat_buffer buffer;;) {
      http::request<http::string_body> received;
      if (auto [error, size] = co_await http::async_read(stream, buffer, received, waited); error) co_return;
      Request request{
          std::string(received.method_string()), std::string(received.target()), received.body(), {}};
      for (auto& field : received)
        request.headers.emplace(lower_case(std::string(field.name_string())), field.value());
      auto [status, body, manner, headers] = answer(request);
      // The client is expected to give up long before this ends; stopping the context abandons the
      // wait.
      if (manner == Answer::Manner::silent) co_await rt::sleep_for(std::chrono::hours(1));
      if (manner == Answer::Manner::endless) co_return co_await write_for_ever(stream);
      http::response<http::string_body> response(static_cast<http::status>(status), 11, std::move(body));
      for (auto& [name, value] : headers) response.set(name, value);
      response.prepare_payload();
      if (auto [error, size] = co_await http::async_write(stream, response, waited); error) co_return;
    }
  }

  std::function<Answer(const Request&)> answer;
  ServerTls tls;
  rt::asio::io_context context{1};
  rt::asio::ip::tcp::acceptor acceptor{context, {rt::asio::ip::address_v4::loopback(), 0}};
  std::thread thread;
};

std::string_view WebServer::Request::operator[](std::string_view name) const {
  auto found = headers.find(lower_case(std::string(name)));
  return found == headers.end() ? "" : std::string_view(found->second);
}

WebServer::WebServer(std::function<Answer(const Request&)> answer)
    : running_(std::make_unique<Running>(std::move(answer))) {}
WebServer::~WebServer() = default;

std::string WebServer::url() const {
  return "https://localhost:" + std::to_string(running_->acceptor.local_endpoint().port());
}
const std::string& WebServer::certificate() const { return running_->tls.certificate; }

}  // namespace vostel::test
