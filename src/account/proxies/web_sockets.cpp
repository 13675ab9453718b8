/*
 * Opens WebSockets for pages and passes their messages on as events. open reserves the id, gets
 * the session and headers from ServerSessions, connects and spawns relay. From then on relay alone
 * removes the entry from sockets_ and reports the end, while the closing functions only signal the
 * socket or mark the entry. Untaken measures what the page hasn't received, and relay reads
 * nothing more while that is above the limit.
 */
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

const bridge::EventOf<WebSocketMessage> socket_message("ws-proxy-message-");
const bridge::EventOf<WebSocketEnd> socket_closed("ws-proxy-closed-");

/// The messages that the page hasn't received yet.
class Untaken {
 public:
  void add(size_t size, std::weak_ptr<void> message) {
    messages_.emplace_back(size, std::move(message));
    size_ += size;
  }

  /// Waits until there is room for another message. Returns false if the page receives none for too long.
  Task<bool> are_few(WebSockets::Limits limits) {
    // Set once for the whole wait. The limit is checked before a message is read: with 16 MiB
    // allowed and 15 MiB untaken, a message of 5 MiB is still read, and the wait begins at 20 MiB.
    auto end = std::chrono::steady_clock::now() + limits.patience;
    while (count() > limits.untaken) {
      if (std::chrono::steady_clock::now() > end) co_return false;
      co_await rt::sleep_for(std::chrono::milliseconds(10));
    }
    co_return true;
  }

 private:
  // Subtracts expired messages only from the front; one behind a message that is still held counts
  // until that one goes. size_ stays the sum of the sizes in messages_.
  size_t count() {
    for (; !messages_.empty() && messages_.front().second.expired(); messages_.pop_front())
      size_ -= messages_.front().first;
    return size_;
  }

  std::deque<std::pair<size_t, std::weak_ptr<void>>> messages_;
  size_t size_ = 0;  ///< bytes
};

}  // namespace

Task<Result<std::string>> WebSockets::open(std::string window, std::string url,
                                           std::optional<std::string> user_id,
                                           std::optional<std::string> id) {
  if (!id) id = new_id();
  if (!sockets_.try_emplace(*id, window).second) co_return fail("A WebSocket with this id already exists.");
  // Reserves the id. It is released unless a socket opens.
  std::shared_ptr<void> place(nullptr, [&](void*) {
    // shared_ptr calls its deleter even for a null pointer, so this runs on each way out.
    if (auto found = sockets_.find(*id); found != sockets_.end() && !found->second.socket)
      sockets_.erase(found);
  });

  auto session = CO_TRY(co_await sessions_.with_any(url, std::move(user_id)));
  auto headers = co_await sessions_.headers_for(std::move(session));
  auto socket = co_await wire::web::WebSocket::open(https_, std::move(url), std::move(headers), {});
  CO_TRY(scope_.require_open());
  if (!socket) co_return fail("Request failed: " + socket.error().text);
  // The entry is still there, as closing it meanwhile only sets unwanted.
  auto& open = sockets_.at(*id);
  if (open.unwanted) co_return fail("The WebSocket was closed before it opened.");
  open.socket = std::move(*socket);
  // relay gets a copy of the entry, so the window and the socket outlast its own erase.
  scope_.spawn(relay(*id, open));
  co_return *id;
}

Task<> WebSockets::relay(std::string id, Open open) {
  Untaken untaken;
  WebSocketEnd end{1009, "The page is not reading messages fast enough."};
  while (co_await untaken.are_few(limits_)) {
    auto message = co_await open.socket->receive();
    if (!message) {
      end = {message.error().code, std::move(message.error().reason)};
      break;
    }
    // Read before the move below empties the message.
    size_t size = message->size();
    untaken.add(size,
                events_.emit_watched(open.window, socket_message(id), WebSocketMessage{std::move(*message)}));
  }
  open.socket->drop();
  // Frees the id before the page hears of the end, so the page can use it again at once.
  sockets_.erase(id);
  events_.emit_to(open.window, socket_closed(id), end);
}

Result<void> WebSockets::send(const std::string& id, std::string message) {
  auto found = sockets_.find(id);
  if (found == sockets_.end() || !found->second.socket) return fail("This WebSocket is not open.");
  found->second.socket->send(std::move(message));
  return {};
}

void WebSockets::close(const std::string& id) {
  auto found = sockets_.find(id);
  if (found == sockets_.end()) return;
  if (found->second.socket)
    found->second.socket->close();
  else
    found->second.unwanted = true;
}

void WebSockets::window_gone(const std::string& window) {
  for (auto& [id, open] : sockets_) {
    if (open.window != window) continue;
    open.unwanted = true;
    if (open.socket) open.socket->drop();
  }
}

// An id that is still being opened has no socket to drop; its open ends at require_open() once the
// scope is closed.
void WebSockets::close() {
  if (!sockets_.empty()) log.info("[ws_proxy] Closing {} socket(s) of the previous account", sockets_.size());
  for (auto& [id, open] : sockets_)
    if (open.socket) open.socket->drop();
}

}  // namespace vostel::account
