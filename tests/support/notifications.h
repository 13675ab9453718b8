#pragma once

#include <mutex>
#include <vector>

#include "platform/notifications.h"

namespace vostel::test {

/// Records notifications instead of showing them.
class QuietNotifications final : public platform::Notifications {
 public:
  Result<uint32_t> show(const std::string& title, const std::string& body) override {
    std::lock_guard lock(mutex_);
    shown_.push_back(title + ": " + body);
    return static_cast<uint32_t>(shown_.size());
  }
  void remove(uint32_t number) override {
    std::lock_guard lock(mutex_);
    shown_.at(number - 1).clear();
  }
  /// All notifications so far; removed ones are empty.
  std::vector<std::string> shown() {
    std::lock_guard lock(mutex_);
    return shown_;
  }

 private:
  std::mutex mutex_;
  std::vector<std::string> shown_;
};

}  // namespace vostel::test
