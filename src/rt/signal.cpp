#include "rt/signal.h"

#include <boost/asio/as_tuple.hpp>

namespace vostel::rt {

Task<> Signal::wait() {
  // A wake and a cancelled task end the timer's wait alike; the task's own state tells them apart.
  co_await timer_.async_wait(asio::as_tuple(asio::use_awaitable));
  auto state = co_await asio::this_coro::cancellation_state;
  if (state.cancelled() != asio::cancellation_type::none)
    throw boost::system::system_error(asio::error::operation_aborted);
}

}  // namespace vostel::rt
