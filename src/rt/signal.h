#pragma once

#include <boost/asio/steady_timer.hpp>

#include "rt/task.h"

namespace vostel::rt {

/// Wakes tasks that wait for a change. All tasks that use it must run on its executor. A waiting task must
/// check its condition after each wake, because another task may have run first:
///
///     while (queue.empty()) co_await changed.wait();
class Signal {
 public:
  explicit Signal(const Executor& executor) : timer_(executor, asio::steady_timer::time_point::max()) {}

  Task<> wait();
  void notify_one() { timer_.cancel_one(); }
  void notify_all() { timer_.cancel(); }

 private:
  asio::steady_timer timer_;
};

}  // namespace vostel::rt
