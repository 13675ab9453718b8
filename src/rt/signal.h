#pragma once

#include <boost/asio/steady_timer.hpp>

#include "rt/task.h"

namespace vostel::rt {

/// Wakes tasks that wait for something to change. All who use one run on its executor. A waiter looks again
/// after each wake, since the change may be gone by then:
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
