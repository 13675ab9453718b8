#include "rt/threads.h"

#include <pthread.h>

#include <thread>

#include "rt/loop.h"

namespace vostel::rt {
namespace {

constexpr int wire_threads = 4;
constexpr int blocking_threads = 16;

// Both pools live as long as the process: whatever ends it must not wait for work that may never return.
asio::io_context& wire_context() {
  static asio::io_context& context = [] -> asio::io_context& {
    auto& context = *new asio::io_context(wire_threads);
    static auto work = asio::make_work_guard(context);
    for (int i = 0; i < wire_threads; ++i) {
      std::thread thread([&context] { context.run(); });
      pthread_setname_np(thread.native_handle(), "wire");
      thread.detach();
    }
    return context;
  }();
  return context;
}

}  // namespace

Executor new_wire_strand() { return asio::make_strand(wire_context()); }

asio::thread_pool& blocking_pool() {
  static auto& pool = *new asio::thread_pool(blocking_threads);
  return pool;
}

Task<> detail::run_work(std::move_only_function<void()> work) {
  co_await run_on(blocking_pool().get_executor(), [](std::move_only_function<void()> work) -> Task<> {
    work();
    co_return;
  }(std::move(work)));
}

void detail::run(Task<> task) {
  Loop loop;
  std::exception_ptr failure;
  asio::co_spawn(loop.executor(), std::move(task), [&](std::exception_ptr error) {
    failure = error;
    loop.stop();
  });
  loop.run();
  if (failure) std::rethrow_exception(failure);
}

}  // namespace vostel::rt
