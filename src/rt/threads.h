#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/thread_pool.hpp>
#include <functional>
#include <optional>
#include <type_traits>

#include "rt/task.h"

namespace vostel::rt {

/// A new strand on the small pool that serves the network. What runs on one strand never runs at the same
/// time.
Executor new_wire_strand();

/// The pool for what would hold up everybody else: files, SQL, key derivation, long computations.
asio::thread_pool& blocking_pool();

/// Runs `work` on the blocking pool and gives its result. Work that has begun is never cancelled, so it must
/// own all that it touches or know that its caller outlives it.
template <class Work>
Task<std::invoke_result_t<Work>> run_blocking(Work work) {
  using T = std::invoke_result_t<Work>;
  if constexpr (std::is_void_v<T>) {
    co_await on(blocking_pool().get_executor(), [](Work work) -> Task<> {
      work();
      co_return;
    }(std::move(work)));
  } else {
    // An optional, since asio wants to make an empty result when the work throws.
    auto result = co_await on(blocking_pool().get_executor(), [](Work work) -> Task<std::optional<T>> {
      co_return std::optional<T>(work());
    }(std::move(work)));
    co_return std::move(*result);
  }
}

/// Runs a task to its end on this thread, with an executor of its own: for main functions, tests and
/// measurements. Tasks that it spawned there and that still run are dropped.
template <class T>
T run(Task<T> task) {
  asio::io_context context(1);
  std::exception_ptr failure;
  if constexpr (std::is_void_v<T>) {
    asio::co_spawn(context, std::move(task), [&](std::exception_ptr error) {
      failure = error;
      context.stop();
    });
    context.run();
    if (failure) std::rethrow_exception(failure);
  } else {
    std::optional<T> result;
    asio::co_spawn(context, std::move(task), [&](std::exception_ptr error, T value) {
      failure = error;
      if (!error) result.emplace(std::move(value));
      context.stop();
    });
    context.run();
    if (failure) std::rethrow_exception(failure);
    return std::move(*result);
  }
}

}  // namespace vostel::rt
