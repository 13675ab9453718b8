/*
 * Runs two tasks as a parallel group and reports which ended first.
 */
#include "rt/race.h"

#include <boost/asio/experimental/parallel_group.hpp>

namespace vostel::rt {

Task<bool> detail::first_wins(Task<> first, Task<> second) {
  auto executor = co_await asio::this_coro::executor;
  auto spawn = [&](Task<> task) { return asio::co_spawn(executor, std::move(task), asio::deferred); };
  auto [order, one, other] =
      co_await asio::experimental::make_parallel_group(spawn(std::move(first)), spawn(std::move(second)))
          .async_wait(asio::experimental::wait_for_one(), asio::use_awaitable);
  // order[0] is the index of the task that ended first, 0 for `first`. Only its exception is
  // passed on; the loser's, such as that of its cancellation, is dropped.
  if (auto thrown = order[0] == 0 ? one : other) std::rethrow_exception(thrown);
  co_return order[0] == 0;
}

Task<> Cancel::thrown(std::shared_ptr<State> state) {
  while (!state->cancelled) co_await state->changed.wait();
}

}  // namespace vostel::rt
