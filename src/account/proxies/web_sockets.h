#pragma once

#include "account/proxies/server_sessions.h"
#include "bridge/events.h"
#include "wire/web/web_socket.h"

namespace vostel::account {

/// The WebSockets that pages have open to the servers of the account.
///
/// The page that opened a socket gets each message as the event "ws-proxy-message-ID", and the end, exactly
/// once, as "ws-proxy-closed-ID". If the page chooses the id itself, it can subscribe before the first
/// message. If the page stops receiving messages, the server has to wait at first, and then the socket is
/// closed.
class WebSockets {
 public:
  struct Limits {
    size_t untaken = 16 << 20;                   ///< bytes that the page hasn't received yet
    std::chrono::milliseconds patience{10'000};  ///< how long to wait for a page that receives nothing
  };
  WebSockets(Scope& scope, const bridge::Events& events, ServerSessions& sessions,
             wire::web::HttpsClient& https)
      : WebSockets(scope, events, sessions, https, Limits{}) {}
  WebSockets(Scope& scope, const bridge::Events& events, ServerSessions& sessions,
             wire::web::HttpsClient& https, Limits limits)
      : scope_(scope), events_(events), sessions_(sessions), https_(https), limits_(limits) {}

  /// Returns the id.
  Task<Result<std::string>> open(std::string window, std::string url, std::optional<std::string> user_id,
                                 std::optional<std::string> id);
  Result<void> send(const std::string& id, std::string message);
  void close(const std::string& id);

  /// Closes the sockets of a window's page after the window was closed.
  void window_gone(const std::string& window);
  void close();

 private:
  struct Open {
    std::string window;
    std::shared_ptr<wire::web::WebSocket> socket;  ///< null while it is being opened
    bool unwanted = false;                         ///< closed before it was open
  };
  Task<> relay(std::string id, Open open);

  Scope& scope_;
  const bridge::Events& events_;
  ServerSessions& sessions_;
  wire::web::HttpsClient& https_;
  Limits limits_;
  std::map<std::string, Open> sockets_;
};

}  // namespace vostel::account
