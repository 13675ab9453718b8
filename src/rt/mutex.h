#pragma once

#include <utility>

#include "rt/signal.h"

namespace vostel::rt {

/// Protects data that only one task at a time may change, in the order of their calls. All tasks that use it
/// must run on its executor. Nothing else runs there between two co_awaits, so only changes that span a
/// co_await need a mutex.
class Mutex {
 public:
  /// Holds the mutex until it is destroyed.
  class Lock {
   public:
    Lock(Lock&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)) {}
    Lock& operator=(Lock&& other) noexcept {
      std::swap(mutex_, other.mutex_);
      return *this;
    }
    ~Lock() {
      if (mutex_) mutex_->leave();
    }

   private:
    friend Mutex;
    explicit Lock(Mutex* mutex) : mutex_(mutex) {}
    Mutex* mutex_;
  };

  explicit Mutex(const Executor& executor) : changed_(executor) {}

  Task<Lock> lock();

 private:
  void leave();

  Signal changed_;
  uint64_t next_ticket_ = 0;
  struct Waiter {
    uint64_t ticket;
    Signal* turn;
  };
  void wake_next();
  std::deque<Waiter> queue_;  ///< the holder is at the front
};

}  // namespace vostel::rt
