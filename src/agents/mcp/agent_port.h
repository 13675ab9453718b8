#pragma once

#include "agents/mcp/http_server.h"

namespace vostel::agents {

inline constexpr std::string_view locked_text =
    "vostel is locked or signed out. Unlock it to let AI agents reach your servers.";

/// The port that agents connect to. It stays open when the account changes: while no account is signed in,
/// agents get the response that vostel is locked, instead of no connection. Used on the back end's thread.
class AgentPort {
 public:
  explicit AgentPort(const rt::Executor& back_end) : back_end_(back_end) {}

  /// Passes requests from agents to `serve`. If the port is already open, it stays open, and an existing
  /// handler of the same account stays in place.
  Result<void> open(uint16_t port, ServeHttp serve);
  bool is_open() const { return serve_ != nullptr; }

  /// Until the next open(), new requests get the response that vostel is locked. Those that are being served
  /// get theirs from `serve`, since agents must learn what became of them.
  void lock();
  /// Ends all connections and frees the port.
  void close();

 private:
  Task<HttpAnswer> answer(HttpRequest request);

  rt::Executor back_end_;
  std::optional<HttpServer> server_;
  ServeHttp serve_;
};

}  // namespace vostel::agents
