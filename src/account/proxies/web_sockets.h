#pragma once

#include "account/proxies/server_sessions.h"
#include "desk/events.h"
#include "platform/web_socket.h"

namespace vostel::account {

/// The WebSockets that pages have open to the servers of the account.
///
/// A message reaches the page that opened one as "ws-proxy-message-ID", and its end, just once, as
/// "ws-proxy-closed-ID". A page that chooses the id itself can listen before anything comes.
/// One that takes no messages any more keeps its server waiting for a while, and then loses it.
class WebSockets {
 public:
  struct Limits {
    size_t untaken = 16 << 20;                   ///< bytes that wait for the page
    std::chrono::milliseconds patience{10'000};  ///< with a page that leaves them there
  };
  WebSockets(Scope& scope, const desk::Events& events, ServerSessions& sessions, platform::HttpsClient& https)
      : WebSockets(scope, events, sessions, https, Limits{}) {}
  WebSockets(Scope& scope, const desk::Events& events, ServerSessions& sessions, platform::HttpsClient& https,
             Limits limits)
      : scope_(scope), events_(events), sessions_(sessions), https_(https), limits_(limits) {}

  /// Gives the id.
  Task<Result<std::string>> open(std::string window, std::string url, std::optional<std::string> user_id,
                                 std::optional<std::string> id);
  Result<void> send(const std::string& id, std::string message);
  void close(const std::string& id);

  /// A window is gone, with all that its page had open.
  void window_gone(const std::string& window);
  void close();

 private:
  struct Open {
    std::string window;
    std::shared_ptr<platform::WebSocket> socket;  ///< null while it is being opened
    bool unwanted = false;                        ///< was closed before it was open
  };
  Task<> relay(std::string id, Open open);

  Scope& scope_;
  const desk::Events& events_;
  ServerSessions& sessions_;
  platform::HttpsClient& https_;
  Limits limits_;
  std::map<std::string, Open> sockets_;
};

}  // namespace vostel::account
