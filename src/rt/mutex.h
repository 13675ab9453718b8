#pragma once

#include <utility>

#include "rt/signal.h"

namespace vostel::rt {

/// Keeps whole, across waits, what one task at a time may change. First come, first served. All who use one
/// run on its executor; between two waits nothing else runs there, so only what spans a co_await needs it.
class Mutex {
 public:
  /// Holds the mutex until it is dropped.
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
  std::deque<uint64_t> queue_;  ///< who holds it stands in front
};

}  // namespace vostel::rt
