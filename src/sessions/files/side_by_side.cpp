/*
 * Awaits a list of tasks together by halving it and joining the halves with Asio's && operator.
 */
#include "sessions/files/side_by_side.h"

#include <boost/asio/experimental/awaitable_operators.hpp>

namespace vostel::sessions {
namespace {

Task<> all_of(std::span<Task<>> tasks) {
  using namespace rt::asio::experimental::awaitable_operators;
  if (tasks.empty()) co_return;
  if (tasks.size() == 1) co_return co_await std::move(tasks.front());
  // Five tasks become two and three, so the nesting stays shallow for long lists.
  size_t half = tasks.size() / 2;
  co_await (all_of(tasks.first(half)) && all_of(tasks.subspan(half)));
}

}  // namespace

// The vector stays in this frame while the span is in use.
Task<> all_of(std::vector<Task<>> tasks) { co_await all_of(std::span(tasks)); }

}  // namespace vostel::sessions
