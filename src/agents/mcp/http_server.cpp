#include "agents/mcp/http_server.h"

#include <poll.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/http.hpp>
#include <list>

#include "agents/mcp/client_account.h"
#include "base/log.h"
#include "rt/race.h"
#include "rt/threads.h"

namespace vostel::agents {
namespace {

namespace http = boost::beast::http;
using boost::beast::iequals;
using rt::asio::ip::tcp;
using Clock = std::chrono::steady_clock;

constexpr Log log{"vostel_lib::agents::server"};
constexpr auto pause_after_error = std::chrono::milliseconds(100);
constexpr std::string_view refusal = "vostel's agent server only answers programs of the user who runs it.";

struct Connection {
  Connection(tcp::socket accepted, size_t longest_line)
      : socket(std::move(accepted)), ended(socket.get_executor()), buffer(2 * longest_line) {}

  void end() {
    boost::system::error_code ignored;
    socket.close(ignored);
    ended.cancel();
  }

  tcp::socket socket;
  rt::Cancel ended;
  boost::beast::flat_buffer buffer;  ///< limited, as the data between the chunks of a body has no other limit
  Clock::time_point last_used = Clock::now();
  bool serving = false;  ///< a response is being prepared
};

using Parser = http::request_parser<http::string_body>;

HttpHead head_of(const Parser& parser) {
  auto& request = parser.get();
  HttpHead head{request.method_string(), request.target(), {}};
  for (auto& field : request) head.fields.emplace_back(field.name_string(), field.value());
  return head;
}

Task<bool> read_head(tcp::socket& socket, boost::beast::flat_buffer& buffer, Parser& parser) {
  auto [error, size] = co_await http::async_read_header(socket, buffer, parser, rt::as_result);
  co_return !error;
}

Task<bool> read_rest(tcp::socket& socket, boost::beast::flat_buffer& buffer, Parser& parser) {
  if (parser.is_done()) co_return true;
  if (iequals(parser.get()[http::field::expect], "100-continue")) {
    http::response<http::empty_body> go_on(http::status::continue_, 11);
    if (auto [error, size] = co_await http::async_write(socket, go_on, rt::as_result); error) co_return false;
  }
  auto [error, size] = co_await http::async_read(socket, buffer, parser, rt::as_result);
  co_return !error;
}

Task<bool> send(tcp::socket& socket, HttpAnswer answer, bool keep_alive) {
  http::response<http::string_body> response(static_cast<http::status>(answer.status), 11,
                                             std::move(answer.body));
  if (!answer.content_type.empty()) response.set(http::field::content_type, answer.content_type);
  for (auto& [name, value] : answer.fields) response.set(name, value);
  response.keep_alive(keep_alive);
  response.prepare_payload();
  auto [error, size] = co_await http::async_write(socket, response, rt::as_result);
  co_return !error;
}

bool has_hung_up(tcp::socket& socket) {
  pollfd state{socket.native_handle(), POLLRDHUP, 0};
  return poll(&state, 1, 0) > 0;
}

/// Returns when the client has closed the connection. Reads no data, since that may belong to a request.
Task<> hung_up(tcp::socket& socket) {
  constexpr auto pause = std::chrono::milliseconds(100);  // used while there is unread data
  while (!has_hung_up(socket)) {
    auto [error] = co_await socket.async_wait(tcp::socket::wait_read, rt::as_result);
    if (error) co_return;
    if (!has_hung_up(socket)) co_await rt::sleep_for(pause);
  }
}

/// Whether the client runs under the user's account, or as root. An access key doesn't show that: while
/// vostel was closed, another account may have listened on its port and received the key. So if the system
/// doesn't tell, the answer is no.
Task<bool> is_own_or_roots(tcp::socket& socket) {
  boost::system::error_code error;
  auto client = socket.remote_endpoint(error);
  if (error) co_return false;  // it has hung up
  auto find = std::bind_front(account_of_client, client, socket.local_endpoint());
  auto account = co_await rt::run_blocking(find);
  // For a moment, a connection that is being closed is also listed as root's.
  if (account == 0u) account = co_await rt::run_blocking(find);
  // Once the client has hung up, another program may have been found that connected from the same port.
  co_return !has_hung_up(socket) && (account == 0u || account == ::geteuid());
}

Task<> skip_all(tcp::socket& socket) {
  boost::system::error_code error;
  socket.shutdown(tcp::socket::shutdown_send, error);
  for (std::array<char, 16384> skipped; !error;)
    std::tie(error, std::ignore) = co_await socket.async_read_some(rt::asio::buffer(skipped), rt::as_result);
}

}  // namespace

struct HttpServer::State : std::enable_shared_from_this<State> {
  State(const rt::Executor& executor, ServeHttp serve, HttpLimits limits)
      : acceptor(executor), serve(std::move(serve)), limits(limits) {}

  Task<> accept();
  void make_room();
  Task<> run(std::shared_ptr<Connection> connection);
  Task<bool> exchange(Connection& connection);
  void stop();

  tcp::acceptor acceptor;
  ServeHttp serve;
  HttpLimits limits;
  std::list<std::shared_ptr<Connection>> connections;
};

Result<HttpServer> HttpServer::listen(rt::Executor executor, uint16_t port, ServeHttp serve,
                                      HttpLimits limits) {
  auto state = std::make_shared<State>(executor, std::move(serve), limits);
  tcp::endpoint here(rt::asio::ip::address_v4::loopback(), port);
  boost::system::error_code error;
  auto& acceptor = state->acceptor;
  acceptor.open(here.protocol(), error);
  if (!error) acceptor.set_option(tcp::acceptor::reuse_address(true), error);
  if (!error) acceptor.bind(here, error);
  if (!error) acceptor.listen(tcp::acceptor::max_listen_connections, error);
  if (error) return fail(error.message());
  rt::spawn(executor, state->accept());
  return HttpServer(std::move(state));
}

HttpServer::~HttpServer() {
  if (state_) state_->stop();
}

uint16_t HttpServer::port() const { return state_->acceptor.local_endpoint().port(); }

void HttpServer::State::stop() {
  boost::system::error_code ignored;
  acceptor.close(ignored);
  for (auto& connection : connections) connection->end();
}

Task<> HttpServer::State::accept() {
  auto self = shared_from_this();
  bool has_refused = false;
  while (acceptor.is_open()) {
    auto [error, socket] = co_await acceptor.async_accept(rt::as_result);
    if (!acceptor.is_open()) co_return;
    if (error) {
      log.warn("[Agents] Could not accept a connection: {}", error.message());
      co_await rt::sleep_for(pause_after_error);
      continue;
    }
    bool is_welcome = co_await is_own_or_roots(socket);
    if (!acceptor.is_open()) co_return;
    if (!is_welcome) {
      if (!std::exchange(has_refused, true))
        log.warn("[Agents] Refused a connection that is not known to be of this account");
      co_await send(socket, plain_text_answer(403, refusal), false);  // fits into the socket's buffer
      continue;
    }
    make_room();
    socket.set_option(tcp::no_delay(true), error);
    connections.push_back(std::make_shared<Connection>(std::move(socket), limits.head));
    rt::spawn(acceptor.get_executor(), run(connections.back()));
  }
}

/// Closes the connection that was idle for the longest time. Those with a pending response are closed last.
void HttpServer::State::make_room() {
  if (connections.size() < limits.connections) return;
  auto order = [](auto& connection) { return std::pair(connection->serving, connection->last_used); };
  auto longest_idle = std::ranges::min_element(connections, {}, order);
  (*longest_idle)->end();
  connections.erase(longest_idle);
}

Task<> HttpServer::State::run(std::shared_ptr<Connection> connection) {
  auto self = shared_from_this();
  while (co_await connection->ended.run(exchange(*connection)) == true) connection->last_used = Clock::now();
  connection->end();
  std::erase(connections, connection);
}

/// Reads a request and sends the response. Returns whether the connection can be used again.
Task<bool> HttpServer::State::exchange(Connection& connection) {
  auto& socket = connection.socket;
  auto& buffer = connection.buffer;
  if (buffer.size() == 0) {
    auto [error] = co_await socket.async_wait(tcp::socket::wait_read, rt::as_result);
    if (error) co_return false;
  }
  const auto deadline = Clock::now() + limits.request;
  Parser parser;
  parser.header_limit(limits.head);
  parser.body_limit(boost::none);  // else a request that announces a large body would get no response
  if (co_await rt::within(limits.request, read_head(socket, buffer, parser)) != true) co_return false;

  auto read_body = [&]() -> Task<std::optional<std::string>> {
    if (parser.content_length().value_or(0) > limits.body) co_return std::nullopt;
    parser.body_limit(limits.body);
    auto read = co_await rt::within(deadline - Clock::now(), read_rest(socket, buffer, parser));
    if (read != true) co_return std::nullopt;
    co_return std::move(parser.get().body());
  };
  connection.serving = true;
  auto answer = co_await rt::unless(hung_up(socket), serve({head_of(parser), read_body}));
  connection.serving = false;
  if (!answer || has_hung_up(socket)) co_return false;

  bool keep_alive = parser.is_done() && parser.keep_alive();
  auto sent = std::move(answer->sent);
  if (!co_await send(socket, std::move(*answer), keep_alive)) co_return false;
  if (sent) sent();
  // A client whose request was rejected by its head may still be sending the body. It would miss the response
  // if the connection were closed now.
  if (!parser.is_done()) co_await rt::within(deadline - Clock::now(), skip_all(socket));
  co_return keep_alive;
}

}  // namespace vostel::agents
