#include "rt/signal.h"

namespace vostel::rt {

Task<> Signal::wait() {
  // Both notify_all() and cancelling the task end the timer's wait; the task's own state shows which one it
  // was.
  co_await timer_.async_wait(as_result);
  auto state = co_await asio::this_coro::cancellation_state;
  if (state.cancelled() != asio::cancellation_type::none)
    throw boost::system::system_error(asio::error::operation_aborted);
}

}  // namespace vostel::rt
