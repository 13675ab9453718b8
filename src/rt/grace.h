#pragma once

#include "rt/race.h"

namespace vostel::rt {

/// Runs a task that would do damage if it stopped halfway: after its caller is cancelled, it still has this
/// time to end.
template <class T>
Task<T> with_grace(std::chrono::steady_clock::duration grace, Task<T> task) {
  using Timer = asio::steady_timer;
  auto end = std::make_shared<Timer>(co_await asio::this_coro::executor, Timer::time_point::max());
  co_await asio::this_coro::reset_cancellation_state([end, grace](asio::cancellation_type) {
    end->expires_after(grace);
    return asio::cancellation_type::none;
  });
  auto ended = [](std::shared_ptr<Timer> end) -> Task<> {
    while (end->expiry() > Timer::clock_type::now()) co_await end->async_wait(as_result);
  };
  auto result = co_await unless(ended(end), std::move(task));
  co_await asio::this_coro::reset_cancellation_state();
  if (!result) throw boost::system::system_error(asio::error::operation_aborted);
  co_return std::move(*result);
}

}  // namespace vostel::rt
