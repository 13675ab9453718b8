#pragma once

#include <deque>

#include "rt/mutex.h"
#include "wire/ssh/connection_state.h"

namespace vostel::wire::ssh {

/// The connection's side of a channel. Used only on the connection's strand, except for the inbox.
struct Channel::State : std::enable_shared_from_this<State> {
  // As in OpenSSH.
  static constexpr uint32_t window_size = 2 * 1024 * 1024;
  static constexpr uint32_t largest_data = 32 * 1024;

  State(std::shared_ptr<ConnectionState> connection, uint32_t id);

  Task<Result<>> opened();
  Task<Result<>> write(ByteView bytes);
  Task<Result<void, StreamError>> write_to_stream(ByteView bytes);
  Task<Result<>> request(std::string name, bool wants_reply, Bytes details);
  Task<Result<>> answered();
  Task<> finish_writing();
  /// Closes this side; the channel is gone once the server has closed its own.
  void close();
  /// Makes all pending and later calls fail with this reason.
  void end(Error reason);
  /// Enlarges the server's window by what the reader has taken.
  void give_window();

  const std::shared_ptr<ConnectionState> connection;
  const uint32_t id;
  Inbox inbox;

  bool open = false;           ///< the server has confirmed it
  std::optional<Error> ended;  ///< why nothing more can be sent
  bool abandoned = false;      ///< its Channel was dropped, so nothing reads it
  bool close_sent = false, end_of_data_sent = false;

  uint32_t peer = 0;                          ///< the server's number for the channel
  uint64_t window = 0;                        ///< how many bytes may be sent,
  uint32_t largest = 0;                       ///< and how many of them in one packet
  uint32_t peer_window = window_size;         ///< how many bytes the server may send
  bool output_ended = false, exited = false;  ///< events that the reader gets only once
  bool to_ring = false;                       ///< something arrived, and the reader hasn't been woken yet

  std::deque<std::string> unanswered;  ///< requests, in their order
  std::optional<std::string> refused;  ///< the first one that the server refused

  rt::Signal changed;
  rt::Mutex writing;
};

}  // namespace vostel::wire::ssh
