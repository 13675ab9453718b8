#pragma once

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/post.hpp>
#include <functional>
#include <mutex>
#include <vector>

#include "rt/task.h"

namespace vostel::desk {

/// Runs work on the thread of the GTK loop, in the order of the calls, from whichever thread they come.
class MainThread {
 public:
  using Work = std::move_only_function<void()>;
  template <class T>
  using Report = std::move_only_function<void(T)>;

  void post(Work work);

  /// Does what waits now, not when the loop comes to it. On the thread itself.
  void run();

  /// Drops what waits and whatever comes later.
  void close();

  /// Runs `begin` there and gives what it reports, then or later. Continues where it was awaited.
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
  unsigned source_ = 0;  // of the GLib loop, while work is waiting
  bool closed_ = false;
};

}  // namespace vostel::desk
