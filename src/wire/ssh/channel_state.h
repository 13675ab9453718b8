#pragma once

#include <deque>

#include "rt/mutex.h"
#include "wire/ssh/core.h"

namespace vostel::wire::ssh {

/// What a channel is to the connection. But for the inbox, it is used on the connection's strand alone.
struct Channel::State : std::enable_shared_from_this<State> {
  static constexpr uint32_t window_size = 2 * 1024 * 1024;
  static constexpr uint32_t largest_data = 32 * 1024;

  State(std::shared_ptr<Core> core, uint32_t id);

  Task<Result<>> opened();
  Task<Result<>> write(ByteView bytes);
  Task<Result<void, StreamError>> write_to_stream(ByteView bytes);
  Task<Result<>> request(std::string name, bool wants_reply, Bytes details);
  Task<Result<>> answered();
  Task<> finish_writing();
  /// Closes this side; the channel is gone once the server has closed its own.
  void close();
  /// Ends all that waits here, now and later.
  void end(Error reason);
  /// Lets the server send as much more as the reader has taken.
  void give_window();

  const std::shared_ptr<Core> core;
  const uint32_t id;
  Inbox inbox;

  bool open = false;           ///< the server has agreed to it
  std::optional<Error> ended;  ///< why nothing can be sent any more
  bool abandoned = false;      ///< nobody reads it
  bool close_sent = false, end_of_data_sent = false;

  uint32_t peer = 0;                          ///< the server's number for the channel
  uint64_t window = 0;                        ///< how much may be sent,
  uint32_t largest = 0;                       ///< and how much of it in one packet
  uint32_t peer_window = window_size;         ///< how much the server may send
  bool output_ended = false, exited = false;  ///< what is told only once
  bool to_ring = false;                       ///< something came, and the reader wasn't told yet

  std::deque<std::string> unanswered;  ///< requests, in their order
  std::optional<std::string> refused;  ///< the first of them that was

  rt::Signal changed;
  rt::Mutex writing;
};

}  // namespace vostel::wire::ssh
