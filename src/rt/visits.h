#pragma once

#include <atomic>
#include <boost/asio/execution_context.hpp>
#include <memory>

namespace vostel::rt {

/// Counts the tasks that have left an execution context for another one and will return. The context must not
/// be destroyed before they have.
class Visits : public boost::asio::execution_context::service {
 public:
  using key_type = Visits;
  static inline boost::asio::execution_context::id id;

  explicit Visits(boost::asio::execution_context& context) : service(context) {}

  /// Registers a task that leaves. The task must release the returned pointer after its last use of the
  /// context.
  std::shared_ptr<void> begin() { return counted(count_); }
  int under_way() const { return *count_; }

  /// Notes that one of them may never return. The end of the program doesn't wait for it while the returned
  /// pointer exists. That must be released before the task returns, or another task wouldn't be waited for.
  std::shared_ptr<void> give_up() { return counted(given_up_); }
  bool is_worth_waiting() const {
    int count = *count_;  // read first: a task that returns meanwhile lowers both numbers, this one last
    return count > *given_up_;
  }

 private:
  using Count = std::shared_ptr<std::atomic<int>>;
  static std::shared_ptr<void> counted(const Count& count) {
    ++*count;
    return {nullptr, [count](void*) { --*count; }};
  }
  void shutdown() override {}
  Count count_ = std::make_shared<std::atomic<int>>(0), given_up_ = std::make_shared<std::atomic<int>>(0);
};

}  // namespace vostel::rt
