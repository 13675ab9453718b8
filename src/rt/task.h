#pragma once

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/as_tuple.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <exception>
#include <memory>
#include <optional>
#include <utility>

namespace vostel {
namespace rt {

namespace asio = boost::asio;

/// A coroutine that returns a T. It does nothing until it is awaited or spawned, and always resumes on the
/// executor on which it started.
///
/// Cancelling a task (see race.h) ends its current co_await and unwinds it with an exception, which our code
/// must not catch: put whatever must be undone into a destructor.
template <class T = void>
using Task = asio::awaitable<T>;

using Executor = asio::any_io_executor;

/// Makes an operation of asio return its error code as the first of its results. Otherwise it throws the
/// error:
///
///     auto [error, count] = co_await socket.async_read_some(buffer, rt::as_result);
inline constexpr auto as_result = asio::as_tuple(asio::use_awaitable);

/// Starts a task without waiting for it. An uncaught exception in it ends the process.
void spawn(const Executor& executor, Task<> task);

namespace detail {

// asio's templates are instantiated for each type of task, which takes long to compile. So all tasks use one
// type here, and their results are stored in shared memory, which exists until both sides are done with it.
Task<> run_on(Executor executor, Task<> task);

template <class T>
Task<> keep(Task<T> task, std::shared_ptr<std::optional<T>> result) {
  result->emplace(co_await std::move(task));
}
template <class T>
Task<T> kept(Task<> task, std::shared_ptr<std::optional<T>> result) {
  co_await std::move(task);
  co_return std::move(**result);
}

}  // namespace detail

/// Runs a task on another executor and resumes on this one with its result.
template <class T>
Task<T> on(Executor executor, Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    return detail::run_on(std::move(executor), std::move(task));
  } else {
    auto result = std::make_shared<std::optional<T>>();
    return detail::kept(detail::run_on(std::move(executor), detail::keep(std::move(task), result)), result);
  }
}

Task<> sleep_for(std::chrono::steady_clock::duration time);

}  // namespace rt

using rt::Task;

}  // namespace vostel
