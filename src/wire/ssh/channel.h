#pragma once

#include <memory>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "wire/ssh/error.h"
#include "wire/ssh/stream.h"

namespace vostel::wire::ssh {

/// The events that a channel passes to its reader, in the order in which the server sent them.
struct Output {
  static constexpr uint32_t standard = 0, standard_error = 1;
  uint32_t source;
  Bytes bytes;  ///< of one packet, or of several that arrived close together
};
struct EndOfOutput {};  ///< the server sends no more output; an exit event may still follow
struct ExitStatus {
  uint32_t code;
};
struct ExitSignal {
  std::string name;  ///< without "SIG": "TERM"
  bool core_dumped;
  std::string message;
};
struct RequestRefused {
  std::string request;  ///< as RFC 4254 names it: "pty-req"
};
struct ChannelClosed {};  ///< the last event of every channel that the server closes
using ChannelEvent = std::variant<Output, EndOfOutput, ExitStatus, ExitSignal, RequestRefused, ChannelClosed>;

/// A terminal for the programs of a session.
struct Pty {
  std::string terminal = "xterm-256color";
  uint32_t columns = 80, rows = 24;
  uint32_t width = 0, height = 0;                     ///< in pixels; 0 for unknown
  std::vector<std::pair<uint8_t, uint32_t>> modes{};  ///< RFC 4254, section 8
};

/// One of a connection's channels: a program that the server runs, or a TCP connection that it opened.
/// Dropping the channel closes it.
///
/// All calls may be awaited from any executor and at the same time; only reading is limited to one task at a
/// time. A cancelled read loses no data. The bytes of each write() stay together, in the order of the calls.
class Channel final : public ByteStream {
 public:
  ~Channel() override;

  /// Requests of a session channel. Each returns once the request is queued for sending, so that several can
  /// follow each other without waiting. answered() waits for the server's responses to all of them, and the
  /// reader gets each refusal as an event.
  Task<Result<>> request_pty(Pty pty);
  Task<Result<>> request_shell();
  Task<Result<>> request_exec(std::string command);
  Task<Result<>> request_subsystem(std::string name);
  /// The server doesn't respond to this one: most accept only a few names, and ignore the others.
  Task<Result<>> request_environment(std::string name, std::string value);

  /// Fails with `refused_request` when the server has refused a request since the last call.
  Task<Result<>> answered();

  /// Tells the program that its terminal has another size.
  Task<Result<>> resize(uint32_t columns, uint32_t rows, uint32_t width = 0, uint32_t height = 0);
  /// Sends a signal to the program; names have no "SIG": "INT".
  Task<Result<>> signal(std::string name);

  /// The executor on which the connection runs. Reading and writing there needs no thread switches.
  rt::Executor executor() const;

  /// Waits for the next event. After ChannelClosed, and when the connection ends, it fails with the reason.
  Task<Result<ChannelEvent>> next();

  /// The channel as a stream of bytes: only standard output, everything else is skipped.
  Task<Result<size_t, StreamError>> read_some(std::span<uint8_t> into) override;
  Task<Result<void, StreamError>> write(ByteView bytes) override;
  Task<> finish_writing() override;
  void close() override;

 private:
  friend class ConnectionState;
  struct State;
  explicit Channel(std::shared_ptr<State> state) : state_(std::move(state)) {}
  template <class T>
  Task<T> on_strand(Task<T> task);
  Task<Result<>> request(std::string name, bool wants_reply, Bytes details);

  std::shared_ptr<State> state_;
};

}  // namespace vostel::wire::ssh
