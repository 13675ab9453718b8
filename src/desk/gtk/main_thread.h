#pragma once

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <functional>
#include <mutex>
#include <vector>

#include "rt/task.h"

namespace vostel::desk {

/// Runs work on the thread of the GTK loop, in the order of the calls. May be called from any thread.
class MainThread {
 public:
  using Work = std::move_only_function<void()>;
  template <class T>
  using Report = std::move_only_function<void(T)>;

  void post(Work work);

  /// Runs the queued work immediately instead of in the loop's next round. Call it on the main thread.
  void run();

  /// Drops the queued work and all later work.
  void close();

  /// Runs `begin` there, and returns what it reports, immediately or later. Resumes on the caller's executor.
  template <class T>
  Task<T> result_of(std::move_only_function<void(Report<T>)> begin) {
    namespace asio = boost::asio;
    co_return co_await asio::async_initiate<const asio::use_awaitable_t<>, void(T)>(
        [this](auto handler, auto begin) {
          auto report = [work = asio::make_work_guard(handler),
                         handler = std::move(handler)](T result) mutable {
            asio::post(work.get_executor(),
                       [handler = std::move(handler), result = std::move(result)]() mutable {
                         std::move(handler)(std::move(result));
                       });
          };
          post(
              [begin = std::move(begin), report = std::move(report)]() mutable { begin(std::move(report)); });
        },
        asio::use_awaitable, std::move(begin));
  }

 private:
  std::mutex mutex_;
  std::vector<Work> waiting_;
  unsigned source_ = 0;  // the GLib source, while work is queued
  bool closed_ = false;
};

}  // namespace vostel::desk
