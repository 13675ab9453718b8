#pragma once

#include <boost/asio/use_future.hpp>

#include "rt/threads.h"

namespace vostel::test {

/// Runs a task to its end on this thread and gives its result, or throws what it threw. Unlike that of
/// rt::run(), the executor outlives the task: what works for it on other threads may still hold the executor
/// for a moment.
template <class T>
T run(Task<T> task) {
  static auto& context = *new rt::asio::io_context(1);
  static auto work = rt::asio::make_work_guard(context);
  auto result = rt::asio::co_spawn(context, std::move(task), rt::asio::use_future);
  while (result.wait_for(std::chrono::seconds(0)) != std::future_status::ready) context.run_one();
  return result.get();
}

}  // namespace vostel::test
