#pragma once

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <memory>
#include <optional>

#include "rt/signal.h"
#include "rt/task.h"

namespace vostel::rt {

/// Runs a task for at most this long. Nothing comes back when the time was up; the task has been cancelled
/// and has ended by then.
template <class T>
Task<std::optional<T>> within(std::chrono::steady_clock::duration limit, Task<T> task) {
  using namespace asio::experimental::awaitable_operators;
  auto first = co_await (std::move(task) || sleep_for(limit));
  if (first.index() == 0) co_return std::move(std::get<0>(first));
  co_return std::nullopt;
}

/// A switch that ends tasks from outside. Copies share it, and all who use it run on its executor.
class Cancel {
 public:
  explicit Cancel(const Executor& executor) : state_(std::make_shared<State>(executor)) {}

  void cancel() {
    state_->cancelled = true;
    state_->changed.notify_all();
  }
  bool cancelled() const { return state_->cancelled; }

  /// Runs a task until it ends or the switch is thrown. Nothing comes back when it was thrown first.
  template <class T>
  Task<std::optional<T>> run(Task<T> task) const {
    using namespace asio::experimental::awaitable_operators;
    if (cancelled()) co_return std::nullopt;
    auto first = co_await (std::move(task) || thrown(state_));
    if (first.index() == 0) co_return std::move(std::get<0>(first));
    co_return std::nullopt;
  }

 private:
  struct State {
    explicit State(const Executor& executor) : changed(executor) {}
    bool cancelled = false;
    Signal changed;
  };
  static Task<> thrown(std::shared_ptr<State> state) {
    while (!state->cancelled) co_await state->changed.wait();
  }
  std::shared_ptr<State> state_;
};

}  // namespace vostel::rt
