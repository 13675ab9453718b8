#pragma once

#include <memory>
#include <optional>

#include "rt/signal.h"
#include "rt/task.h"

namespace vostel::rt {

namespace detail {

/// Runs both until one ends, and cancels the other. Returns whether `first` ended before `second`.
Task<bool> first_wins(Task<> first, Task<> second);

}  // namespace detail

/// The result of a task, or nothing if it was cancelled. For a Task<>: whether it ended by itself.
template <class T>
using IfEnded = std::conditional_t<std::is_void_v<T>, bool, std::optional<T>>;

/// Runs a task until it ends or the other one does. If the other one ended first, the task has been cancelled
/// and has ended.
template <class T>
Task<IfEnded<T>> unless(Task<> other, Task<T> task) {
  if constexpr (std::is_void_v<T>) {
    co_return co_await detail::first_wins(std::move(task), std::move(other));
  } else {
    auto result = std::make_shared<std::optional<T>>();
    if (!co_await detail::first_wins(detail::keep(std::move(task), result), std::move(other)))
      co_return std::nullopt;
    co_return std::move(*result);
  }
}

/// Runs a task for at most `limit`. If it takes longer, it is cancelled and has ended.
template <class T>
Task<IfEnded<T>> within(std::chrono::steady_clock::duration limit, Task<T> task) {
  return unless(sleep_for(limit), std::move(task));
}

/// Cancels tasks from outside. Copies share one state, and all tasks that use it must run on its executor.
class Cancel {
 public:
  explicit Cancel(const Executor& executor) : state_(std::make_shared<State>(executor)) {}

  void cancel() {
    state_->cancelled = true;
    state_->changed.notify_all();
  }
  bool cancelled() const { return state_->cancelled; }

  /// Runs a task until it ends or cancel() is called. Doesn't start it if cancel() was called before.
  template <class T>
  Task<IfEnded<T>> run(Task<T> task) const {
    if (cancelled()) co_return IfEnded<T>();
    co_return co_await unless(thrown(state_), std::move(task));
  }

 private:
  struct State {
    explicit State(const Executor& executor) : changed(executor) {}
    bool cancelled = false;
    Signal changed;
  };
  static Task<> thrown(std::shared_ptr<State> state);
  std::shared_ptr<State> state_;
};

}  // namespace vostel::rt
