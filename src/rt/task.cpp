#include "rt/task.h"

#include <boost/asio/bind_cancellation_slot.hpp>
#include <boost/asio/cancellation_signal.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/steady_timer.hpp>

#include "rt/visits.h"

namespace vostel::rt {

void spawn(const Executor& executor, Task<> task) {
  asio::co_spawn(executor, std::move(task), [](std::exception_ptr error) {
    if (error) std::rethrow_exception(error);
  });
}

Task<> detail::run_on(Executor executor, Task<> task) {
  auto home = co_await asio::this_coro::executor;
  auto visit = asio::use_service<Visits>(asio::query(home, asio::execution::context)).begin();

  co_await asio::async_initiate<const asio::use_awaitable_t<>, void(std::exception_ptr)>(
      [&](auto resume) {
        // If asio itself passed the cancellation to another executor, it could arrive after the end of the
        // task, when its signal no longer exists. This signal is shared, so it exists as long as something
        // can emit it.
        auto cancel = std::make_shared<asio::cancellation_signal>();
        if (auto cancelled = asio::get_associated_cancellation_slot(resume); cancelled.is_connected())
          cancelled.assign(
              [=](asio::cancellation_type type) { asio::post(executor, [=] { cancel->emit(type); }); });
        auto come_back = [home = asio::make_work_guard(home), resume = std::move(resume),
                          visit = std::move(visit), cancel](std::exception_ptr error) mutable {
          asio::post(home.get_executor(),
                     [resume = std::move(resume), error]() mutable { std::move(resume)(error); });
          home.reset();
          visit.reset();
        };
        asio::co_spawn(executor, std::move(task),
                       asio::bind_cancellation_slot(cancel->slot(), std::move(come_back)));
      },
      asio::use_awaitable);
}

Task<> sleep_for(std::chrono::steady_clock::duration time) {
  asio::steady_timer timer(co_await asio::this_coro::executor, time);
  co_await timer.async_wait(asio::use_awaitable);
}

}  // namespace vostel::rt
