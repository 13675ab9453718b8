/*
 * Sends HTTPS requests as coroutines and keeps idle connections for later ones. send() splits the
 * URL, builds an HTTP/1.1 message and takes a connection from idle_, or has connect() resolve,
 * connect and do the TLS handshake. Connection::exchange() then writes the message, reads the
 * answer and tells a closed connection apart from other failures, so that send() can decide
 * whether to try another. A connection is in the map only while no exchange uses it, and returns
 * there after a complete answer that allows reuse.
 */
#include "platform/https_client.h"

#include <boost/asio/as_tuple.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/host_name_verification.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/ssl.hpp>
#include <boost/url.hpp>

namespace vostel::platform {

namespace asio = boost::asio;
namespace beast = boost::beast;
using asio::ip::tcp;

namespace {

constexpr auto waited = asio::as_tuple(asio::use_awaitable);

std::unexpected<Error> failed(std::string_view what, const boost::system::error_code& error) {
  if (error == beast::error::timeout) return fail("The server did not answer in time.", std::string(what));
  return fail("The server could not be reached.", std::string(what) + ": " + error.message());
}

}  // namespace

class HttpsClient::Connection {
 public:
  Connection(const rt::Executor& executor, asio::ssl::context& tls) : stream(executor, tls) {}

  struct Failure {
    Error error;
    bool closed = false;  ///< before anything of an answer had come
  };

  Task<Result<HttpResponse, Failure>> exchange(const http::request<http::vector_body<uint8_t>>& request,
                                               size_t largest_answer, std::chrono::seconds silence_limit) {
    auto lost = [](std::string_view what, const boost::system::error_code& error, bool answered = false) {
      return std::unexpected(
          Failure{failed(what, error).error(), !answered && error != beast::error::timeout});
    };
    beast::get_lowest_layer(stream).expires_after(silence_limit);
    if (auto [error, size] = co_await http::async_write(stream, request, waited); error)
      co_return lost("sending", error);

    http::response_parser<http::vector_body<uint8_t>> parser;
    parser.body_limit(largest_answer);
    // An answer to HEAD can announce a length but carries no body; without this, the parser would
    // wait for bytes that never come.
    if (request.method() == http::verb::head) parser.skip(true);
    while (!parser.is_done()) {
      // Restarted for every read, so the limit is on silence and not on the whole download.
      beast::get_lowest_layer(stream).expires_after(silence_limit);
      if (auto [error, size] = co_await http::async_read_some(stream, buffer, parser, waited); error) {
        if (error == http::error::body_limit)
          co_return std::unexpected(Failure{Error{"The server's answer is too large."}});
        co_return lost("receiving", error, parser.got_some());
      }
    }
    beast::get_lowest_layer(stream).expires_never();
    auto response = parser.release();
    // Must be read before the next line moves away the headers it depends on.
    reusable = response.keep_alive();
    co_return HttpResponse{response.result_int(), std::move(response.base()), std::move(response.body())};
  }

  beast::ssl_stream<beast::tcp_stream> stream;
  // Kept with the connection because a read may take in more bytes than the parser has used so
  // far.
  beast::flat_buffer buffer;
  bool reusable = false;
};

HttpsClient::HttpsClient(Options options)
    : options_(std::move(options)), tls_(asio::ssl::context::tls_client) {
  tls_.set_options(asio::ssl::context::no_tlsv1 | asio::ssl::context::no_tlsv1_1);
  tls_.set_verify_mode(asio::ssl::verify_peer);
  // A given certificate replaces the system's roots: they are loaded only when it is empty.
  if (options_.trusted_certificate.empty())
    tls_.set_default_verify_paths();
  else
    tls_.add_certificate_authority(asio::buffer(options_.trusted_certificate));
}

HttpsClient::~HttpsClient() = default;

Task<Result<std::unique_ptr<HttpsClient::Connection>>> HttpsClient::connect(std::string host,
                                                                            std::string port) {
  auto executor = co_await asio::this_coro::executor;
  auto connection = std::make_unique<Connection>(executor, tls_);
  auto& socket = beast::get_lowest_layer(connection->stream);
  // One deadline for connecting and the handshake. It already runs while the name is resolved, so
  // a slow lookup leaves less for the rest.
  socket.expires_after(options_.connect_limit);

  tcp::resolver resolver(executor);
  auto [unknown, addresses] = co_await resolver.async_resolve(host, port, waited);
  if (unknown) co_return failed("resolving " + host, unknown);
  if (auto [error, address] = co_await socket.async_connect(addresses, waited); error)
    co_return failed("connecting to " + host, error);
  socket.socket().set_option(tcp::no_delay(true));

  // verify_peer checks the certificate's chain; this also requires it to name the host. Both this
  // and the server name below must be set before the handshake, which uses them.
  connection->stream.set_verify_callback(asio::ssl::host_name_verification(host));
  SSL_set_tlsext_host_name(connection->stream.native_handle(), host.c_str());
  if (auto [error] = co_await connection->stream.async_handshake(asio::ssl::stream_base::client, waited);
      error)
    co_return failed("TLS with " + host, error);
  co_return connection;
}

Task<Result<HttpResponse>> HttpsClient::send(HttpRequest request) {
  auto url = boost::urls::parse_uri(request.url);
  if (!url || url->scheme() != "https" || url->host().empty())
    co_return fail("This is not an address of a server.");
  // Without a port, 443 is filled in, so both spellings of an address share idle connections.
  std::string host = url->host_address(), port = url->has_port() ? std::string(url->port()) : "443";
  std::string place = host + ":" + port;

  std::string target(url->encoded_path().empty() ? "/" : std::string_view(url->encoded_path()));
  if (url->has_query()) target += "?" + std::string(url->encoded_query());
  http::request<http::vector_body<uint8_t>> message(request.method, target, 11);
  message.set(http::field::host, std::string_view(url->encoded_host_and_port()));
  for (auto& [name, value] : request.headers) message.set(name, value);
  message.body() = std::move(request.body);
  message.prepare_payload();

  // Each turn either ends or uses up a kept connection that turned out closed. Once none is left,
  // a fresh one is made, and its result is final because kept is empty.
  for (;;) {
    std::unique_ptr<Connection> connection;
    auto kept = idle_.extract(place);
    // Moving the pointer out leaves the node itself, so kept still tells below that this
    // connection was reused.
    if (kept)
      connection = std::move(kept.mapped());
    else
      connection = CO_TRY(co_await connect(host, port));

    auto response = co_await connection->exchange(message, request.largest_answer, options_.silence_limit);
    if (response) {
      if (connection->reusable) idle_.emplace(place, std::move(connection));
      co_return std::move(*response);
    }
    // A server may close a connection that rested just as we use it again.
    if (!kept || !response.error().closed) co_return std::unexpected(std::move(response.error().error));
  }
}

void strip_proxy_response_headers(std::map<std::string, std::string>& headers) {
  // HTTP field names ignore case but the keys of this map don't, so several spellings may be
  // present, and all of them go.
  std::erase_if(headers, [](auto& header) {
    return beast::iequals(header.first, "location") || beast::iequals(header.first, "set-cookie") ||
           beast::iequals(header.first, "set-auth-token");
  });
}

}  // namespace vostel::platform
