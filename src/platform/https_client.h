#pragma once

#include <boost/asio/ssl/context.hpp>
#include <boost/beast/http.hpp>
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

struct HttpRequest {
  http::verb method = http::verb::get;
  std::string url;  ///< https only
  std::vector<std::pair<std::string, std::string>> headers;
  Bytes body;
  size_t largest_answer = 64 << 20;  ///< a longer body is an error
};

struct HttpResponse {
  unsigned status;
  http::fields headers;
  Bytes body;
};

/// Talks HTTPS to servers whose certificate the system trusts, and keeps connections open for the next
/// request. It follows no redirect: the caller sees it as it came. Used on one executor.
class HttpsClient {
 public:
  struct Options {
    std::chrono::seconds connect_limit{15};   ///< until the connection and its TLS stand
    std::chrono::seconds silence_limit{120};  ///< for the next data of an answer; the whole may take any time
    std::string trusted_certificate;          ///< PEM; trusts this one instead of the system's
  };
  HttpsClient() : HttpsClient(Options{}) {}
  explicit HttpsClient(Options options);
  ~HttpsClient();

  Task<Result<HttpResponse>> send(HttpRequest request);

 private:
  class Connection;
  Task<Result<std::unique_ptr<Connection>>> connect(std::string host, std::string port);

  Options options_;
  boost::asio::ssl::context tls_;
  std::multimap<std::string, std::unique_ptr<Connection>> idle_;  ///< by host and port
};

/// Removes what pages may not see of an answer that was fetched for them.
void strip_proxy_response_headers(std::map<std::string, std::string>& headers);

}  // namespace vostel::platform
