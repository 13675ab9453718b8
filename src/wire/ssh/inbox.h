#pragma once

#include <atomic>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "wire/ssh/channel.h"

namespace vostel::wire::ssh {

/// Carries what comes on a channel from the connection's strand to the channel's reader on any other
/// executor. Taking never waits, and waiting takes nothing: so a cancelled reader loses no event, and a busy
/// one rarely changes threads.
class Inbox {
 public:
  /// `wake` has the connection call taken() soon; it is called from the reader's thread.
  explicit Inbox(std::function<void()> wake) : wake_(std::move(wake)) {}

  // For the connection. What is put in wakes the reader only when ring() is called.
  void put_output(uint32_t source, ByteView bytes);
  void put(ChannelEvent event);
  /// Nothing follows: the reader gets all events that are there, and then this error for ever. The first call
  /// counts.
  void end(Error reason);
  void ring();
  /// How much output has been taken since the last call; 0 while it isn't worth telling the server.
  uint32_t taken();

  // For the reader.
  /// Nothing comes back when there is nothing yet.
  std::optional<Result<ChannelEvent>> take();
  /// Waits until there is something to take.
  Task<> wait();
  /// Waits for standard output and copies it, passing over everything else; 0 at its end.
  Task<Result<size_t>> read(std::span<uint8_t> into);

 private:
  /// A reader that waits. Output goes right to its room while nothing stands before it.
  struct Waiter {
    std::span<uint8_t> room;
    size_t filled = 0;
    std::atomic<bool> woken = false;
    std::move_only_function<void()> resume;

    void wake() {
      if (!woken.exchange(true)) resume();
    }
  };

  std::optional<Result<ChannelEvent>> take_event();
  std::optional<Result<size_t>> take_output(std::span<uint8_t> into);
  Task<size_t> wait_with(std::span<uint8_t> room);
  void count_taken(size_t bytes);

  const std::function<void()> wake_;
  std::atomic<uint32_t> taken_ = 0;

  std::mutex guard_;  ///< for what follows, up to the reader's own
  std::deque<ChannelEvent> events_;
  std::optional<Error> end_;
  std::shared_ptr<Waiter> waiter_;

  // The reader's own.
  Bytes rest_;              ///< of an output that take_output() has given away in part,
  size_t rest_offset_ = 0;  ///< from here on
  bool output_ended_ = false;
};

}  // namespace vostel::wire::ssh
