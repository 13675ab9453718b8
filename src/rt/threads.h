#pragma once

#include <boost/asio/io_context.hpp>
#include <boost/asio/strand.hpp>
#include <boost/asio/thread_pool.hpp>
#include <functional>
#include <optional>
#include <type_traits>

#include "rt/task.h"

namespace vostel::rt {

/// Creates a strand on the small pool for network traffic. Two tasks on one strand never run at the same
/// time.
Executor new_wire_strand();

/// The pool for work that blocks or takes long: files, SQL, key derivation, long computations.
asio::thread_pool& blocking_pool();
Executor blocking_executor();

namespace detail {
Task<> run_work(std::move_only_function<void()> work);
Task<> run_work_on(Executor executor, std::move_only_function<void()> work);
Task<> run_apart(Executor executor, std::move_only_function<void()> work);
void run(Task<> task);
}  // namespace detail

/// Runs `work` on the blocking pool and returns its result. Work that has started is never cancelled, so it
/// must own everything that it uses, unless its caller is certain to outlive it.
template <class Work>
Task<std::invoke_result_t<Work>> run_blocking(Work work) {
  using T = std::invoke_result_t<Work>;
  if constexpr (std::is_void_v<T>) {
    return detail::run_work(std::move(work));
  } else {
    auto result = std::make_shared<std::optional<T>>();
    return detail::kept(
        detail::run_work([work = std::move(work), result]() mutable { result->emplace(work()); }), result);
  }
}

/// The same on a strand of that pool, after all work that was posted there before.
template <class Work>
Task<std::invoke_result_t<Work>> run_in_turn(Executor strand, Work work) {
  auto result = std::make_shared<std::optional<std::invoke_result_t<Work>>>();
  return detail::kept(detail::run_work_on(std::move(strand), [work = std::move(work),
                                                              result]() mutable { result->emplace(work()); }),
                      result);
}

/// Runs a pure computation on the blocking pool or a strand of it. A cancelled task and the end of the
/// program don't wait for it to finish, so it must own everything that it uses.
template <class Work>
Task<std::invoke_result_t<Work>> compute(Work work, Executor executor = blocking_executor()) {
  auto result = std::make_shared<std::optional<std::invoke_result_t<Work>>>();
  return detail::kept(detail::run_apart(std::move(executor), [work = std::move(work),
                                                              result]() mutable { result->emplace(work()); }),
                      result);
}

/// Runs a task to its end on this thread, with an executor of its own: for main functions, tests and
/// benchmarks. Tasks that it spawned there and that are still running are destroyed.
template <class T>
T run(Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    detail::run(std::move(task));
  } else {
    auto result = std::make_shared<std::optional<T>>();
    detail::run(detail::keep(std::move(task), result));
    return std::move(**result);
  }
}

}  // namespace vostel::rt
