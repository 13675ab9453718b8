#pragma once

#include <boost/asio/any_io_executor.hpp>
#include <boost/asio/awaitable.hpp>
#include <boost/asio/co_spawn.hpp>
#include <boost/asio/detached.hpp>
#include <boost/asio/this_coro.hpp>
#include <boost/asio/use_awaitable.hpp>
#include <chrono>
#include <exception>
#include <utility>

namespace vostel {
namespace rt {

namespace asio = boost::asio;

/// A coroutine that gives a T. It does nothing until it is awaited or spawned, and always continues on the
/// executor that it began on.
///
/// Cancelling a task (see race.h) ends the wait that it is in and unwinds it by an exception that no code of
/// ours catches: whatever must be undone belongs into a destructor.
template <class T = void>
using Task = asio::awaitable<T>;

using Executor = asio::any_io_executor;

/// Starts a task that nobody waits for. An exception that leaves it ends the process.
inline void spawn(const Executor& executor, Task<> task) {
  asio::co_spawn(executor, std::move(task), [](std::exception_ptr error) {
    if (error) std::rethrow_exception(error);
  });
}

/// Runs a task on another executor and comes back to this one with its result.
template <class T>
Task<T> on(Executor executor, Task<T> task) {
  co_return co_await asio::co_spawn(executor, std::move(task), asio::use_awaitable);
}

Task<> sleep_for(std::chrono::steady_clock::duration time);

}  // namespace rt

using rt::Task;

}  // namespace vostel
