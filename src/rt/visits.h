#pragma once

#include <atomic>
#include <boost/asio/execution_context.hpp>
#include <memory>
#include <mutex>

namespace vostel::rt {

/// Counts the tasks that left an execution context for another one and will come back. Until they have, it
/// must not be destroyed.
class Visits : public boost::asio::execution_context::service {
 public:
  using key_type = Visits;
  static inline boost::asio::execution_context::id id;

  explicit Visits(boost::asio::execution_context& context) : service(context) {}

  /// One visit. Letting go of it is the last that the visitor does with the context.
  std::shared_ptr<void> begin() {
    ++*count_;
    return {nullptr, [count = count_](void*) { --*count; }};
  }
  int under_way() const { return *count_; }

  /// For whoever may come when the context is gone, or is never awaited: it stays as long as `mutex` is held
  /// and the door is open.
  struct Door {
    std::mutex mutex;
    bool open = true;
  };
  const std::shared_ptr<Door>& door() const { return door_; }

 private:
  void shutdown() override {
    std::lock_guard lock(door_->mutex);
    door_->open = false;
  }
  std::shared_ptr<Door> door_ = std::make_shared<Door>();
  std::shared_ptr<std::atomic<int>> count_ = std::make_shared<std::atomic<int>>(0);
};

}  // namespace vostel::rt
