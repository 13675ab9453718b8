#include "rt/task.h"

#include <boost/asio/steady_timer.hpp>

namespace vostel::rt {

Task<> sleep_for(std::chrono::steady_clock::duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

}  // namespace vostel::rt
