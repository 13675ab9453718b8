#pragma once

#include "platform/https_client.h"

namespace vostel::platform {

/// A WebSocket that carries text in both directions. Used on one executor; dropping it drops the connection.
class WebSocket {
 public:
  struct Limits {
    size_t largest = 16 << 20;                  ///< of a message, and of all that waits to be sent
    std::chrono::milliseconds silence{40'000};  ///< after half of it the server is asked for a sign of life
  };

  /// How the connection ended, in the words of whoever ended it. Codes are those of RFC 6455.
  struct End {
    uint16_t code;
    std::string reason;
  };

  /// `url` begins with wss://.
  static Task<Result<std::unique_ptr<WebSocket>, HttpError>> open(HttpsClient& https, std::string url,
                                                                  HttpHeaders headers, Limits limits);
  ~WebSocket();

  /// Waits for the next message; once the connection has ended, tells how. Only while somebody waits here
  /// does the server get answers to its pings.
  Task<std::expected<std::string, End>> receive();

  /// Puts a message into the queue. A server that takes none any more loses the connection when the queue is
  /// full.
  void send(std::string message);

  /// Takes leave of the server when the queue is empty; receive() tells when that is done.
  void close();

  /// Ends the connection at once, also for who waits in receive().
  void drop();

 private:
  struct State;
  explicit WebSocket(std::shared_ptr<State> state);
  static Task<> write_queue(std::shared_ptr<State> state);
  static Task<> refuse(State& state, End why);
  std::shared_ptr<State> state_;
};

}  // namespace vostel::platform
