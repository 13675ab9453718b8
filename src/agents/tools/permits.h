#pragma once

#include "rt/mutex.h"

namespace vostel::agents {

/// So many at a time; the others wait for their turn, in the order in which they came.
class Permits {
 public:
  Permits(const rt::Executor& back_end, size_t count) : turn_(back_end), freed_(back_end), free_(count) {}

  /// Given back when it is dropped, before the permits themselves are.
  class Permit {
   public:
    explicit Permit(Permits& permits) : permits_(&permits) { --permits.free_; }
    Permit(Permit&& other) noexcept : permits_(std::exchange(other.permits_, nullptr)) {}
    Permit& operator=(Permit&&) = delete;
    ~Permit() {
      if (!permits_) return;
      ++permits_->free_;
      permits_->freed_.notify_all();
    }

   private:
    Permits* permits_;
  };

  Task<Permit> take() {
    auto turn = co_await turn_.lock();
    while (free_ == 0) co_await freed_.wait();
    co_return Permit(*this);
  }

 private:
  rt::Mutex turn_;
  rt::Signal freed_;
  size_t free_;
};

}  // namespace vostel::agents
