#include "wire/sftp/reply.h"

#include <boost/asio/post.hpp>

namespace vostel::wire::sftp {

Task<> Bell::wait() {
  // The task may be destroyed together with its executor. After that, ring() must not post to it.
  struct Awake {
    Bell& bell;
    ~Awake() {
      std::lock_guard lock(bell.guard_);
      bell.sleeper_ = nullptr;
      bell.rung_ = false;
    }
  } awake{*this};

  auto executor = co_await rt::asio::this_coro::executor;
  auto sleeper = std::make_shared<rt::Signal>(executor);
  {
    std::lock_guard lock(guard_);
    if (rung_) co_return;
    sleeper_ = sleeper;
    executor_ = executor;
  }
  co_await sleeper->wait();
}

void Bell::ring() {
  std::lock_guard lock(guard_);
  rung_ = true;
  if (auto sleeper = std::exchange(sleeper_, nullptr))
    rt::asio::post(executor_, [sleeper] { sleeper->notify_all(); });
}

}  // namespace vostel::wire::sftp
