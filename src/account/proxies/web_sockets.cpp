#include "account/proxies/web_sockets.h"

#include "base/log.h"
#include "base/random.h"

namespace vostel::account {

struct WebSocketMessage {
  std::string message;
};
BOOST_DESCRIBE_STRUCT(WebSocketMessage, (), (message))

struct WebSocketEnd {
  uint16_t code;
  std::string reason;
};
BOOST_DESCRIBE_STRUCT(WebSocketEnd, (), (code, reason))

namespace {

constexpr Log log{"vostel_lib::ws_proxy"};

}  // namespace

Task<Result<std::string>> WebSockets::open(std::string window, std::string url,
                                           std::optional<std::string> user_id,
                                           std::optional<std::string> id) {
  if (!id) id = new_id();
  if (!sockets_.try_emplace(*id, window).second) co_return fail("There is a WebSocket with this id already.");
  // The place is taken, and given back unless a socket comes of it.
  std::shared_ptr<void> place(nullptr, [&](void*) {
    if (auto found = sockets_.find(*id); found != sockets_.end() && !found->second.socket)
      sockets_.erase(found);
  });

  auto session = CO_TRY(co_await sessions_.with_any(url, std::move(user_id)));
  auto headers = co_await sessions_.headers_for(std::move(session));
  auto socket = co_await platform::WebSocket::open(https_, std::move(url), std::move(headers), {});
  CO_TRY(scope_.require_open());
  if (!socket) co_return fail("Request failed: " + socket.error().text);
  auto found = sockets_.find(*id);
  if (found == sockets_.end()) co_return fail("The WebSocket was closed while it was being opened.");
  found->second.socket = std::move(*socket);
  scope_.spawn(relay(*id, found->second));
  co_return *id;
}

Task<> WebSockets::relay(std::string id, Open open) {
  for (;;) {
    auto message = co_await open.socket->receive();
    if (message) {
      events_.emit_to(open.window, "ws-proxy-message-" + id, WebSocketMessage{std::move(*message)});
      continue;
    }
    sockets_.erase(id);
    events_.emit_to(open.window, "ws-proxy-closed-" + id,
                    WebSocketEnd{message.error().code, std::move(message.error().reason)});
    co_return;
  }
}

Result<void> WebSockets::send(const std::string& id, std::string message) {
  auto found = sockets_.find(id);
  if (found == sockets_.end() || !found->second.socket) return fail("This WebSocket isn't open.");
  found->second.socket->send(std::move(message));
  return {};
}

void WebSockets::close(const std::string& id) {
  auto found = sockets_.find(id);
  if (found == sockets_.end()) return;
  if (found->second.socket)
    found->second.socket->close();
  else
    sockets_.erase(found);
}

void WebSockets::window_gone(const std::string& window) {
  std::erase_if(sockets_, [&](auto& entry) {
    auto& [id, open] = entry;
    if (open.window == window && open.socket) open.socket->drop();
    return open.window == window && !open.socket;
  });
}

void WebSockets::close() {
  if (!sockets_.empty()) log.info("[ws_proxy] Closing {} socket(s) of the previous account", sockets_.size());
  for (auto& [id, open] : sockets_)
    if (open.socket) open.socket->drop();
}

}  // namespace vostel::account
