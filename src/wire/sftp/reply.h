#pragma once

#include <mutex>
#include <optional>

#include "rt/bell.h"

namespace vostel::wire::sftp {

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
  rt::Bell given_;
};

}  // namespace vostel::wire::sftp
