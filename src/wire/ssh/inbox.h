#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>

#include "rt/signal.h"
#include "wire/ssh/channel.h"

namespace vostel::wire::ssh {

/// Carries what comes on a channel from the connection's strand to the channel's reader on any other
/// executor. Taking never waits, and waiting takes nothing: so a cancelled reader loses no event, and a busy
/// one rarely changes threads.
class Inbox {
 public:
  /// `release` is called with the number of bytes that were taken, now and then, from the reader's thread.
  explicit Inbox(std::function<void(uint32_t)> release) : release_(std::move(release)) {}

  // For the connection. What is put in wakes the reader only when ring() is called.
  void put_output(uint32_t source, ByteView bytes);
  void put(ChannelEvent event);
  /// Nothing follows: the reader gets all events that are there, and then this error for ever. The first call
  /// counts.
  void end(Error reason);
  void ring();

  // For the reader. Nothing comes back when there is nothing yet.
  std::optional<Result<ChannelEvent>> take();
  /// Copies standard output and passes over everything else; 0 at its end.
  std::optional<Result<size_t>> take_output(std::span<uint8_t> into);
  /// Waits until there is something to take.
  Task<> wait();

 private:
  struct Waiter {
    explicit Waiter(const rt::Executor& executor) : executor(executor), signal(executor) {}
    rt::Executor executor;
    rt::Signal signal;
  };

  std::optional<Result<ChannelEvent>> take_event();

  const std::function<void(uint32_t)> release_;

  std::mutex guard_;  ///< for what follows, up to the reader's own
  std::deque<ChannelEvent> events_;
  std::optional<Error> end_;
  std::shared_ptr<Waiter> waiter_;

  // The reader's own.
  Bytes rest_;              ///< of an output that take_output() has given away in part,
  size_t rest_offset_ = 0;  ///< from here on
  bool output_ended_ = false;
  uint32_t unreleased_ = 0;
};

}  // namespace vostel::wire::ssh
