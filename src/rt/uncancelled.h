#pragma once

#include "rt/signal.h"

namespace vostel::rt {

/// Runs a task that continues when its caller is cancelled. It must own all that it uses.
template <class T>
Task<T> uncancelled(Task<T> task) {
  struct Run {
    Signal ended;
    std::optional<T> result = {};
  };
  auto home = co_await asio::this_coro::executor;
  auto run = std::make_shared<Run>(Run{Signal(home)});
  spawn(home, [](std::shared_ptr<Run> run, Task<T> task) -> Task<> {
    run->result.emplace(co_await std::move(task));
    run->ended.notify_all();
  }(run, std::move(task)));
  while (!run->result) co_await run->ended.wait();
  co_return std::move(*run->result);
}

}  // namespace vostel::rt
