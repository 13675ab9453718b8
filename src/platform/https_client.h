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

namespace vostel::platform {

namespace http = boost::beast::http;

using HttpHeaders = std::vector<std::pair<std::string, std::string>>;

struct HttpRequest {
  http::verb method = http::verb::get;
  std::string url;  ///< https only, as read_web_address takes it
  HttpHeaders headers;
  Bytes body;
  size_t largest_answer = 64 << 20;  ///< a longer body is an error
};

struct HttpResponse {
  unsigned status;
  http::fields headers;
  Bytes body;
};

/// Why there is no answer.
struct HttpError : Error {
  bool connected = false;  ///< the server was there, and whose certificate it should have
};

using TlsStream = boost::beast::ssl_stream<boost::beast::tcp_stream>;

/// Talks HTTPS to servers whose certificate the system trusts, and keeps connections open for the next
/// request. It follows no redirect: the caller sees it as it came. When a connection is lost, only what does
/// no harm a second time is sent again. Used on one executor.
class HttpsClient {
 public:
  struct Options {
    std::chrono::milliseconds connect_limit{15'000};   ///< until the connection and its TLS stand
    std::chrono::milliseconds silence_limit{120'000};  ///< without progress; the whole may take any time
    std::string trusted_certificate;                   ///< PEM; trusts this one instead of the system's
  };
  HttpsClient() : HttpsClient(Options{}) {}
  explicit HttpsClient(Options options);
  ~HttpsClient();

  Task<Result<HttpResponse, HttpError>> send(HttpRequest request);

  /// A new connection to the host of an address, for whoever talks something else than HTTP over it.
  Task<Result<std::unique_ptr<TlsStream>, HttpError>> connect(boost::urls::url_view server);

 private:
  class Connection;
  std::unique_ptr<Connection> take_idle(const std::string& place, http::verb method);

  Options options_;
  boost::asio::ssl::context tls_;
  std::multimap<std::string, std::unique_ptr<Connection>> idle_;  ///< by host and port
};

/// Removes what pages may not see of an answer that was fetched for them.
void strip_proxy_response_headers(std::map<std::string, std::string>& headers);

}  // namespace vostel::platform
