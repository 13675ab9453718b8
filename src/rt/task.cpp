#include "rt/task.h"

#include <boost/asio/steady_timer.hpp>

namespace vostel::rt {

void spawn(const Executor& executor, Task<> task) {
  asio::co_spawn(executor, std::move(task), [](std::exception_ptr error) {
    if (error) std::rethrow_exception(error);
  });
}

Task<> detail::run_on(Executor executor, Task<> task) {
  co_await asio::co_spawn(std::move(executor), std::move(task), asio::use_awaitable);
}

Task<> sleep_for(std::chrono::steady_clock::duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

}  // namespace vostel::rt
