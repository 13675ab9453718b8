#pragma once

#include "wire/web/https_client.h"

namespace vostel::wire::web {

/// A WebSocket for text messages in both directions. Used on one executor. Destroying it closes the
/// connection.
class WebSocket {
 public:
  struct Limits {
    size_t largest = 16 << 20;                  ///< in bytes, for a message and for the send queue
    std::chrono::milliseconds silence{40'000};  ///< after half of this time a ping is sent
  };

  /// Why the connection ended: a code of RFC 6455, and the text of the side that ended it.
  struct End {
    uint16_t code;
    std::string reason;
  };

  /// `url` must begin with wss://.
  static Task<Result<std::unique_ptr<WebSocket>, HttpError>> open(HttpsClient& https, std::string url,
                                                                  HttpHeaders headers, Limits limits);
  ~WebSocket();

  /// Waits for the next message. Fails with the reason once the connection has ended. The server's pings are
  /// only answered while a call is waiting here.
  Task<std::expected<std::string, End>> receive();

  /// Adds a message to the queue. If the server has stopped reading and the queue is full, the connection is
  /// closed.
  void send(std::string message);

  /// Sends the queued messages and closes the connection normally; receive() fails once that is done.
  void close();

  /// Closes the connection immediately and wakes pending receive() calls.
  void drop();

 private:
  struct State;
  explicit WebSocket(std::shared_ptr<State> state);
  static Task<> write_queue(std::shared_ptr<State> state);
  static Task<> refuse(State& state, End why);
  std::shared_ptr<State> state_;
};

}  // namespace vostel::wire::web
