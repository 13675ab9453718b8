#include "rt/race.h"

#include <boost/asio/experimental/awaitable_operators.hpp>

namespace vostel::rt {

Task<bool> detail::first_wins(Task<> first, Task<> second) {
  using namespace asio::experimental::awaitable_operators;
  auto winner = co_await (std::move(first) || std::move(second));
  co_return winner.index() == 0;
}

Task<> Cancel::thrown(std::shared_ptr<State> state) {
  while (!state->cancelled) co_await state->changed.wait();
}

}  // namespace vostel::rt
