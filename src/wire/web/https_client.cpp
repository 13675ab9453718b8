/*
 * Sends HTTPS requests over TLS connections and keeps those connections for later requests to the
 * same host and port. send() builds the message once, then takes an idle connection or opens a new
 * one, runs a single exchange on it and puts it back if it can carry another. A connection in use
 * is not in idle_, so two calls can't share it. Each failure records whether the server was
 * reached, and an exchange also tells whether the connection broke before any answer, which
 * decides whether send() tries again.
 */
#include "wire/web/https_client.h"

#include <netinet/tcp.h>
#include <sys/socket.h>

#include <boost/asio/ssl/host_name_verification.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>

#include "rt/connect.h"
#include "rt/race.h"
#include "wire/web/web_address.h"

namespace vostel::wire::web {

namespace asio = boost::asio;
namespace beast = boost::beast;
using boost::system::error_code;
using namespace std::chrono_literals;

namespace {

/// Servers close idle connections, some of them after five seconds.
constexpr auto surely_open = 2s;
// A connection that becomes free while four to the same place are already idle is destroyed
// instead of kept.
constexpr size_t most_idle = 4;  ///< per server
// Together with the first read, exchange() reads at most 17 responses. If the last one is still
// interim, it is returned as it is and the connection isn't kept.
constexpr int most_notes = 16;   ///< interim responses before one answer

HttpError silent(std::string_view what, bool connected) {
  return {{"The server did not answer in time.", std::string(what)}, connected};
}
HttpError failed(std::string_view what, const error_code& error, bool connected) {
  // Beast reports an expired stream timer, the system a peer that no longer acknowledges anything.
  // Both mean silence, so callers get the same message for them.
  if (error == beast::error::timeout || error == asio::error::timed_out) return silent(what, connected);
  return {{"The server could not be reached.", fmt::format("{}: {}", what, error.message())}, connected};
}

/// Whether repeating a request with this method has no further effect (RFC 9110, 9.2.2).
bool repeatable(http::verb method) {
  using enum http::verb;
  static constexpr http::verb harmless[] = {get, head, options, put, delete_};
  return std::ranges::find(harmless, method) != std::end(harmless);
}

/// Configures a socket so that its progress is visible. While both sides are silent, the system checks every
/// 20 seconds whether the other side still responds. It also buffers little unsent data: otherwise a slow
/// upload would seem complete, and then time out.
void watch_progress(int socket) {
  // With a single probe, a peer that has vanished is noticed after about 40 seconds: 20 without
  // traffic, then 20 without a reply to the probe.
  static constexpr std::tuple<int, int, int> options[] = {
      {SOL_SOCKET, SO_KEEPALIVE, 1},
      {IPPROTO_TCP, TCP_KEEPIDLE, 20},
      {IPPROTO_TCP, TCP_KEEPINTVL, 20},
      {IPPROTO_TCP, TCP_KEEPCNT, 1},
      {IPPROTO_TCP, TCP_NOTSENT_LOWAT, 128 << 10},
  };
  // Results are ignored: where an option can't be set, the connection works with the system's
  // default.
  for (auto [level, name, value] : options) ::setsockopt(socket, level, name, &value, sizeof value);
}

// Looks up the name, connects and does the TLS handshake. Every error says "not connected", even
// one from the handshake, because HttpError::connected also promises a valid certificate. `tls` is
// a reference and must outlive the task, whereas `host` is a copy that lives in the coroutine.
Task<Result<std::unique_ptr<TlsStream>, HttpError>> connect_to(asio::ssl::context& tls, std::string host,
                                                               uint16_t port,
                                                               std::chrono::milliseconds limit) {
  auto found = co_await rt::look_up(host, port);
  if (!found) co_return std::unexpected(failed("resolving " + host, found.error(), false));

  auto socket = co_await rt::connect(std::move(*found), limit);
  if (!socket) co_return std::unexpected(failed("connecting to " + host, socket.error(), false));
  socket->set_option(asio::ip::tcp::no_delay(true));
  watch_progress(socket->native_handle());
  auto stream = std::make_unique<TlsStream>(std::move(*socket), tls);

  // The chain check alone would accept a valid certificate of any other host. This and the server
  // name below must be set before the handshake, as the server may choose its certificate by that
  // name.
  stream->set_verify_callback(asio::ssl::host_name_verification(host));
  SSL_set_tlsext_host_name(stream->native_handle(), host.c_str());
  if (auto [error] = co_await stream->async_handshake(asio::ssl::stream_base::client, rt::as_result); error)
    co_return std::unexpected(failed("TLS with " + host, error, false));
  co_return stream;
}

}  // namespace

// A TLS stream with what must survive between exchanges: bytes already read, whether the server
// allows another request, and when the last exchange ended. It handles one exchange at a time.
class HttpsClient::Connection {
 public:
  explicit Connection(std::unique_ptr<TlsStream> stream) : stream_(std::move(stream)) {}

  struct Failure {
    HttpError error;
    bool lost = false;  ///< the connection was lost before any byte of the answer arrived
  };
  using Request = http::request<http::vector_body<uint8_t>>;

  // Sends a request and reads its answer. The request is only referenced, so it must live until
  // the task ends, and send() can pass the same one to another connection.
  Task<Result<HttpResponse, Failure>> exchange(const Request& request, size_t largest_answer,
                                               std::chrono::milliseconds silence_limit) {
    auto& socket = beast::get_lowest_layer(*stream_);
    http::request_serializer<http::vector_body<uint8_t>> serializer(request);
    while (!serializer.is_done()) {
      // Renewed before each partial write, so the limit applies to a pause and not to the whole
      // upload. With 120 seconds, an upload that advances every 100 seconds goes on.
      socket.expires_after(silence_limit);
      if (auto [error, size] = co_await http::async_write_some(*stream_, serializer, rt::as_result); error)
        co_return lost("sending", error);
    }
    // A server may send interim responses before its answer (RFC 9110, 15.2).
    auto is_note = [](const HttpResponse& response) { return response.status / 100 == 1; };
    auto response = co_await receive(request.method(), largest_answer, silence_limit);
    for (int notes = 0; response && is_note(*response) && notes < most_notes; ++notes)
      response = co_await receive(request.method(), largest_answer, silence_limit);
    // Any further bytes would look like the answer to the next request, so the connection isn't reused.
    reusable_ = reusable_ && response && !is_note(*response) && buffer_.size() == 0;
    resting_since_ = std::chrono::steady_clock::now();
    co_return response;
  }

  bool reusable() const { return reusable_; }

  /// Whether the connection was used very recently, and the server hasn't closed it.
  bool is_surely_open() const {
    // On an open, quiet socket the peek fails with EAGAIN. It returns 0 if the server has closed,
    // and a positive number if bytes are waiting, such as a TLS alert; both count as not open.
    // MSG_PEEK leaves those bytes in place.
    char next;
    int socket = beast::get_lowest_layer(*stream_).socket().native_handle();
    return std::chrono::steady_clock::now() - resting_since_ < surely_open &&
           ::recv(socket, &next, 1, MSG_PEEK | MSG_DONTWAIT) < 0 && errno == EAGAIN;
  }

 private:
  static std::unexpected<Failure> lost(std::string_view what, const error_code& error,
                                       bool answered = false) {
    // A timeout doesn't count as lost, so send() doesn't repeat a request that has already waited
    // for the whole silence limit.
    return std::unexpected(Failure{failed(what, error, true), !answered && error != beast::error::timeout});
  }

  // Reads one response. The parser is new each time, but buffer_ stays, because a read may also
  // fetch the beginning of the following response.
  Task<Result<HttpResponse, Failure>> receive(http::verb method, size_t largest_answer,
                                              std::chrono::milliseconds silence_limit) {
    auto& socket = beast::get_lowest_layer(*stream_);
    http::response_parser<http::vector_body<uint8_t>> parser;
    parser.body_limit(largest_answer);
    // An answer to HEAD may state a body length without sending a body. Without this, the parser
    // would wait for it.
    if (method == http::verb::head) parser.skip(true);
    while (!parser.is_done()) {
      socket.expires_after(silence_limit);
      if (auto [error, size] = co_await http::async_read_some(*stream_, buffer_, parser, rt::as_result);
          error) {
        if (error == http::error::body_limit)
          co_return std::unexpected(Failure{{{"The server's answer is too large."}, true}});
        co_return lost("receiving", error, parser.got_some());
      }
    }
    socket.expires_never();
    auto response = parser.release();
    // Must come before the header is moved out in the next statement, since keep_alive() reads it.
    // After interim responses, the value of the last response counts.
    reusable_ = response.keep_alive();
    co_return HttpResponse{response.result_int(), std::move(response.base()), std::move(response.body())};
  }

  std::unique_ptr<TlsStream> stream_;
  beast::flat_buffer buffer_;
  bool reusable_ = false;
  std::chrono::steady_clock::time_point resting_since_;
};

HttpsClient::HttpsClient(HttpsOptions options)
    : options_(std::move(options)), tls_(asio::ssl::context::tls_client) {
  tls_.set_options(asio::ssl::context::no_tlsv1 | asio::ssl::context::no_tlsv1_1);
  // Without this, a client handshake would succeed despite a certificate that fails the checks.
  tls_.set_verify_mode(asio::ssl::verify_peer);
  if (options_.trusted_certificate.empty())
    tls_.set_default_verify_paths();
  else
    tls_.add_certificate_authority(asio::buffer(options_.trusted_certificate));
}

// Defined here because destroying idle_ needs the complete Connection type, which the header only
// declares.
HttpsClient::~HttpsClient() = default;

Task<Result<std::unique_ptr<TlsStream>, HttpError>> HttpsClient::connect(boost::urls::url_view server) {
  std::string host = server.host_address();
  uint16_t port = server.has_port() ? server.port_number() : 443;
  // The outer limit covers the lookup and the handshake too, which have none of their own. The
  // result is nested: the outer one tells whether the task finished in time, the inner one is that
  // of connect_to().
  auto connected =
      co_await rt::within(options_.connect_limit, connect_to(tls_, host, port, options_.connect_limit));
  if (!connected) co_return std::unexpected(silent("connecting to " + host, false));
  co_return std::move(*connected);
}

// Extracting removes the connection from idle_, so nobody else can take it. Repeatable methods
// take the first one unchecked, as send() can try again. For others, such as POST, each connection
// that isn't surely open is destroyed until one fits or none is left.
std::unique_ptr<HttpsClient::Connection> HttpsClient::take_idle(const std::string& place, http::verb method) {
  while (auto kept = idle_.extract(place))
    if (repeatable(method) || kept.mapped()->is_surely_open()) return std::move(kept.mapped());
  return nullptr;
}

Task<Result<HttpResponse, HttpError>> HttpsClient::send(HttpRequest request) {
  auto address = read_web_address(request.url);
  if (!address || address->scheme() != "https")
    co_return std::unexpected(HttpError{{"This is not the address of an HTTPS server."}});
  std::string place(address->encoded_host_and_port());

  Connection::Request message(request.method, std::string_view(address->encoded_target()), 11);
  message.set(http::field::host, place);
  // set() replaces a field of the same name: the last of several equal names wins, and a caller's
  // Host replaces the one above.
  for (auto& [name, value] : request.headers) message.set(name, value);
  message.body() = std::move(request.body);
  // Derives the Content-Length from the body, so the body must be in place before.
  message.prepare_payload();

  // Each repeat follows the loss of a rested connection. The failure of a new one is final, so a
  // server that keeps hanging up isn't asked forever.
  for (;;) {
    auto connection = take_idle(place, request.method);
    bool rested = connection != nullptr;
    if (!rested) connection = std::make_unique<Connection>(CO_TRY(co_await connect(*address)));

    auto response = co_await connection->exchange(message, request.largest_answer, options_.silence_limit);
    if (response) {
      if (connection->reusable() && idle_.count(place) < most_idle)
        idle_.emplace(place, std::move(connection));
      co_return std::move(*response);
    }
    // A server may close an idle connection at the moment when we use it again.
    if (!rested || !repeatable(request.method) || !response.error().lost)
      co_return std::unexpected(std::move(response.error().error));
  }
}

}  // namespace vostel::wire::web
