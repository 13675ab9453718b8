#pragma once

#include <boost/asio/ssl/context.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/ssl/ssl_stream.hpp>
#include <boost/url/url_view.hpp>
#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"
#include "rt/task.h"
#include "wire/web/https_options.h"

namespace vostel::wire::web {

namespace http = boost::beast::http;

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

struct HttpRequest {
  http::verb method = http::verb::get;
  std::string url;  ///< must be https; read_web_address() parses it
  HttpHeaders headers;
  Bytes body;
  size_t largest_answer = 64 << 20;  ///< a longer body is an error
};

struct HttpResponse {
  unsigned status;
  http::fields headers;
  Bytes body;
};

/// Why a request got no answer.
struct HttpError : Error {
  bool connected = false;  ///< the server was reached, and its certificate was valid
};

using TlsStream = boost::beast::ssl_stream<boost::beast::tcp_stream>;

/// Sends HTTPS requests to servers whose certificate the system trusts, and keeps connections open for later
/// requests. It returns redirects instead of following them. If a connection is lost, it only repeats
/// requests for which that is safe. Used on one executor.
class HttpsClient {
 public:
  HttpsClient() : HttpsClient(HttpsOptions{}) {}
  explicit HttpsClient(HttpsOptions options);
  ~HttpsClient();

  Task<Result<HttpResponse, HttpError>> send(HttpRequest request);

  /// Opens a new connection to the host of an address, for protocols other than HTTP.
  Task<Result<std::unique_ptr<TlsStream>, HttpError>> connect(boost::urls::url_view server);

 private:
  class Connection;
  std::unique_ptr<Connection> take_idle(const std::string& place, http::verb method);

  HttpsOptions options_;
  boost::asio::ssl::context tls_;
  std::multimap<std::string, std::unique_ptr<Connection>> idle_;  ///< by host and port
};

}  // namespace vostel::wire::web
