#pragma once

#include <mutex>
#include <optional>

#include "rt/signal.h"

namespace vostel::wire::sftp {

/// Wakes one task from any thread. It may wake without need, so the task must check its condition again.
class Bell {
 public:
  /// Waits for a call of ring(). Returns at once if there was one since the last wait.
  Task<> wait();
  void ring();

 private:
  std::mutex guard_;
  bool rung_ = false;
  std::shared_ptr<rt::Signal> sleeper_;  ///< of the waiting task, which runs on `executor_`
  rt::Executor executor_;
};

/// A value that one task waits for and another thread sets. Only the first one set counts.
template <class T>
class Reply {
 public:
  void give(T value) {
    {
      std::lock_guard lock(guard_);
      if (value_) return;
      value_.emplace(std::move(value));
    }
    given_.ring();
  }

  static Task<T> wait(std::shared_ptr<Reply> reply) {
    while (true) {
      {
        std::lock_guard lock(reply->guard_);
        if (reply->value_) co_return std::move(*reply->value_);
      }
      co_await reply->given_.wait();
    }
  }

 private:
  std::mutex guard_;
  std::optional<T> value_;
  Bell given_;
};

}  // namespace vostel::wire::sftp
