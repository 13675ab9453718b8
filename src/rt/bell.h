#pragma once

#include <memory>
#include <mutex>

#include "rt/task.h"

namespace vostel::rt {

/// Wakes one task from any thread. It may wake without need, so the task must check its condition again:
///
///     while (!done) co_await bell.wait();
///
/// The bell may outlive the task and its executor.
class Bell {
 public:
  /// Waits for a call of ring(). Returns at once if there was one since the last wait.
  Task<> wait();
  void ring();

 private:
  struct Sleepers;

  std::mutex guard_;
  bool rung_ = false;
  std::shared_ptr<Sleepers> sleepers_;  ///< set while a task waits, which is one of these
};

}  // namespace vostel::rt
