#pragma once

#include <list>
#include <utility>

#include "rt/bell.h"

namespace vostel::rt {

/// Protects data that only one task at a time may change, in the order of their calls. All tasks that use it
/// must run on one executor. Nothing else runs there between two co_awaits, so only changes that span a
/// co_await need a mutex.
class Mutex {
  using Queue = std::list<Bell>;  ///< of the holder, at the front, and of all that wait

 public:
  /// Holds the mutex until it is destroyed.
  class Lock {
   public:
    Lock(Lock&& other) noexcept : mutex_(std::exchange(other.mutex_, nullptr)), turn_(other.turn_) {}
    Lock& operator=(Lock&& other) noexcept {
      std::swap(mutex_, other.mutex_);
      std::swap(turn_, other.turn_);
      return *this;
    }
    ~Lock() {
      if (mutex_) mutex_->leave(turn_);
    }

   private:
    friend Mutex;
    Lock(Mutex* mutex, Queue::iterator turn) : mutex_(mutex), turn_(turn) {}
    Mutex* mutex_;
    Queue::iterator turn_;
  };

  Task<Lock> lock();

 private:
  void leave(Queue::iterator turn);

  Queue queue_;
};

}  // namespace vostel::rt
