#pragma once

#include <chrono>
#include <memory>

#include "agents/mcp/http.h"
#include "base/result.h"

namespace vostel::agents {

struct HttpLimits {
  size_t connections = 64;
  std::chrono::milliseconds request = std::chrono::seconds(30);  ///< from its first byte to its last
  size_t head = 64 * 1024;
  size_t body = 16 << 20;
};

/// An HTTP/1.1 server for the user's programs and root's on this computer. It listens on 127.0.0.1 only, so
/// other computers can't reach it, and refuses other accounts.
///
/// Any of these programs may connect, even without an access key. So all resources that a client can use are
/// limited, and when there are too many connections, the one that was idle for the longest time is closed.
///
/// If a client closes the connection before it gets the response, its request is cancelled.
///
/// Everything runs on the executor that the server was created with. Destroying the server closes all
/// connections immediately and frees the port; pending requests get no response.
class HttpServer {
 public:
  static Result<HttpServer> listen(rt::Executor executor, uint16_t port, ServeHttp serve,
                                   HttpLimits limits = {});
  HttpServer(HttpServer&&) = default;
  HttpServer& operator=(HttpServer&&) = delete;
  ~HttpServer();

  uint16_t port() const;

 private:
  struct State;
  explicit HttpServer(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

}  // namespace vostel::agents
