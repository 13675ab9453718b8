#pragma once

#include <boost/asio/steady_timer.hpp>

#include "rt/threads.h"

namespace vostel::rt {

/// Creates a strand for work with files at paths that users choose. On a network drive whose server is gone,
/// such work may block forever. So it has a pool of its own, and the work on blocking_pool() continues.
Executor new_file_strand();

/// To be held on `home` while work on such a strand may block its thread. Another thread takes the place of
/// one that has been blocked for a second, so that work with other folders continues.
class FileWork {
 public:
  explicit FileWork(const Executor& home);

 private:
  struct StandIn;
  std::shared_ptr<std::optional<StandIn>> stand_in_;
  asio::steady_timer blocked_;
};

/// A task on another executor that may never return. The end of the program waits for it until it is
/// abandoned:
///
///     Abandonable listing(home);
///     auto entries = on(new_file_strand(), listing.track(list(folder)));
///     …
///     listing.abandon();
class Abandonable {
 public:
  explicit Abandonable(const Executor& home) : home_(home) {}

  /// Wraps the task. Call this before abandon(), and again only once the task has ended.
  template <class T>
  Task<T> track(Task<T> task) {
    auto running = std::make_shared<Running>();
    running_ = running;
    return hold(std::move(running), std::move(task));
  }
  void abandon();

 private:
  /// Owned by the task's frame alone, so that it is gone before the task returns.
  using Running = std::shared_ptr<void>;
  template <class T>
  static Task<T> hold([[maybe_unused]] std::shared_ptr<Running> running, Task<T> task) {
    co_return co_await std::move(task);
  }

  Executor home_;
  std::weak_ptr<Running> running_;
};

namespace detail {
Task<> run_abandoned(std::move_only_function<void()> work);
}

/// Like run_blocking(), for work that may never return, such as a call to a keyring that waits for its user.
/// The end of the program doesn't wait for it.
template <class Work>
Task<std::invoke_result_t<Work>> run_abandonable(Work work) {
  auto result = std::make_shared<std::optional<std::invoke_result_t<Work>>>();
  return detail::kept(
      detail::run_abandoned([work = std::move(work), result]() mutable { result->emplace(work()); }), result);
}

/// Like run_blocking(), for work with files at paths that users choose.
template <class Work>
Task<std::invoke_result_t<Work>> use_files(Work work) {
  FileWork watched(co_await asio::this_coro::executor);
  co_return co_await run_in_turn(new_file_strand(), std::move(work));
}

}  // namespace vostel::rt
