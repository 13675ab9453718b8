#pragma once

#include "rt/mutex.h"

namespace vostel::agents {

/// Limits how many tasks run at the same time. The others wait for their turn, in order of arrival.
class Permits {
 public:
  explicit Permits(size_t count) : free_(count) {}

  /// Released when it is destroyed, which must be before the Permits object is.
  class Permit {
   public:
    explicit Permit(Permits& permits) : permits_(&permits) { --permits.free_; }
    Permit(Permit&& other) noexcept : permits_(std::exchange(other.permits_, nullptr)) {}
    Permit& operator=(Permit&&) = delete;
    ~Permit() {
      if (!permits_) return;
      ++permits_->free_;
      permits_->freed_.ring();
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
  rt::Bell freed_;
  size_t free_;
};

}  // namespace vostel::agents
