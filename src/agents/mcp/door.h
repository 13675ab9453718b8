#pragma once

#include "agents/mcp/http_server.h"

namespace vostel::agents {

/// The port at which agents knock. It outlives accounts: while nobody is signed in, an agent that was there
/// before hears just that, and not that there's no vostel. Used on the back end's thread.
class Door {
 public:
  explicit Door(const rt::Executor& back_end) : back_end_(back_end) {}

  /// Hands requests that come from agents to `serve`. Stays as it is when it's open at this port for the same
  /// account.
  Result<void> open(uint16_t port, ServeHttp serve);
  bool is_open() const { return serve_ != nullptr; }

  /// Ends all connections. Without an account behind it the door only says that vostel is locked.
  void lock();
  /// Frees the port too.
  void shut();

 private:
  Task<HttpAnswer> answer(HttpRequest request);

  rt::Executor back_end_;
  std::optional<HttpServer> server_;
  ServeHttp serve_;
};

}  // namespace vostel::agents
