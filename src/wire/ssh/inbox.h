#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "rt/bell.h"
#include "wire/ssh/channel.h"

namespace vostel::wire::ssh {

/// Passes a channel's events from the connection's strand to the channel's reader on any other executor.
/// take() never waits, and wait() removes nothing: so a cancelled reader loses no event, and a busy one
/// rarely switches threads.
class Inbox {
 public:
  /// `wake` must make the connection call taken() soon. It is called on the reader's thread.
  explicit Inbox(std::function<void()> wake) : wake_(std::move(wake)) {}

  // For the connection. The put functions don't wake the reader; ring() does.
  void put_output(uint32_t source, ByteView bytes);
  void put(ChannelEvent event);
  /// Ends the inbox: the reader gets the remaining events, and after them always this error. Only the first
  /// call counts.
  void end(Error reason);
  void ring();
  /// How many bytes of output have been taken since the last call; 0 while they are too few for a window
  /// adjustment.
  uint32_t taken();

  // For the reader.
  /// Returns the next event, or nothing if there is none yet.
  std::optional<Result<ChannelEvent>> take();
  /// Waits until there is something to take.
  Task<> wait();
  /// Waits for standard output and copies it, skipping everything else. Returns 0 at its end.
  Task<Result<size_t>> read(std::span<uint8_t> into);

 private:
  std::optional<Result<ChannelEvent>> take_event();
  std::optional<Result<size_t>> take_output(std::span<uint8_t> into);
  Task<size_t> wait_with(std::span<uint8_t> room);
  void count_taken(size_t bytes);

  const std::function<void()> wake_;
  rt::Bell bell_;
  std::atomic<uint32_t> taken_ = 0;

  std::mutex guard_;  ///< guards the following members, up to the reader's own
  std::deque<ChannelEvent> events_;
  std::optional<Error> end_;
  std::span<uint8_t> room_;  ///< a waiting reader's. While no events are queued, output is copied into it.
  size_t filled_ = 0;        ///< how much of it is output

  // Used only by the reader.
  Bytes rest_;              ///< an output of which take_output() has returned a part;
  size_t rest_offset_ = 0;  ///< the rest starts here
  bool output_ended_ = false;
};

}  // namespace vostel::wire::ssh
