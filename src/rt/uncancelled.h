#pragma once

#include "rt/signal.h"

namespace vostel::rt {

/// Runs a task that continues when its caller is cancelled. It must own all that it uses.
template <class T>
Task<T> uncancelled(Task<T> task) {
  struct Run {
    Signal ended;
    bool done = false;
    std::exception_ptr failure = {};
  };
  auto home = co_await asio::this_coro::executor;
  auto run = std::make_shared<Run>(Run{Signal(home)});
  auto result = std::make_shared<std::optional<T>>();
  asio::co_spawn(home, detail::keep(std::move(task), result), [run](std::exception_ptr failure) {
    run->failure = failure;
    run->done = true;
    run->ended.notify_all();
  });
  while (!run->done) co_await run->ended.wait();
  if (run->failure) std::rethrow_exception(run->failure);
  co_return std::move(**result);
}

}  // namespace vostel::rt
