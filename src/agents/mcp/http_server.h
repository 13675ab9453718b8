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

/// An HTTP/1.1 server for programs on this machine. Nobody else reaches it: it listens on 127.0.0.1 alone.
///
/// Anybody here may connect, also before they have shown a key. So all that they can take is bounded, and
/// when there are too many connections the one goes on which nothing happened for the longest time.
///
/// When a client hangs up before it is answered, the request is cancelled.
///
/// All runs on the executor that it's made for. Dropping the server ends it at once, with all its
/// connections, and frees the port; requests that are being served end without an answer.
class HttpServer {
 public:
  static Result<HttpServer> listen(rt::Executor executor, uint16_t port, ServeHttp serve,
                                   HttpLimits limits = {});
  HttpServer(HttpServer&&) = default;
  HttpServer& operator=(HttpServer&&) = delete;
  ~HttpServer();

  uint16_t port() const;

  /// Ends all connections; new ones may come.
  void drop_connections();

 private:
  struct State;
  explicit HttpServer(std::shared_ptr<State> state) : state_(std::move(state)) {}
  std::shared_ptr<State> state_;
};

}  // namespace vostel::agents
