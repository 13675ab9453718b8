#include "rt/bell.h"

#include <boost/asio/associated_cancellation_slot.hpp>
#include <boost/asio/execution_context.hpp>
#include <boost/asio/post.hpp>
#include <functional>
#include <unordered_map>

namespace vostel::rt {

/// The tasks of an execution context that wait for a bell. A timer that never expires, as in Signal, would
/// also belong to its context, but cost two system calls for each wait.
struct Bell::Sleepers {
  std::mutex guard;  ///< while it is held, the context doesn't end
  std::unordered_map<const Bell*, std::move_only_function<void()>> resume;

  /// Does nothing if the task has been woken before, or destroyed with its context.
  void wake(const Bell* bell) {
    std::lock_guard lock(guard);
    if (auto task = resume.extract(bell)) task.mapped()();
  }

  struct Service final : asio::execution_context::service {
    using key_type = Service;
    static inline asio::execution_context::id id;
    using service::service;

    void shutdown() override {
      decltype(resume) destroyed;
      std::lock_guard lock(sleepers->guard);
      destroyed.swap(sleepers->resume);
    }
    const std::shared_ptr<Sleepers> sleepers = std::make_shared<Sleepers>();
  };
};

Task<> Bell::wait() {
  struct Awake {
    Bell& bell;
    ~Awake() {
      std::lock_guard lock(bell.guard_);
      bell.sleepers_ = nullptr;
      bell.rung_ = false;
    }
  } awake{*this};

  auto& context = asio::query(co_await asio::this_coro::executor, asio::execution::context);
  auto sleepers = asio::use_service<Sleepers::Service>(context).sleepers;
  co_await asio::async_initiate<const asio::use_awaitable_t<>, void()>(
      [&](auto task) {
        if (auto cancelled = asio::get_associated_cancellation_slot(task); cancelled.is_connected())
          cancelled.assign([sleepers, this](asio::cancellation_type) { sleepers->wake(this); });
        std::lock_guard lock(guard_);
        {
          std::lock_guard lock(sleepers->guard);
          sleepers->resume[this] = [task = std::move(task)]() mutable { asio::post(std::move(task)); };
        }
        sleepers_ = sleepers;
        if (rung_) sleepers->wake(this);
      },
      asio::use_awaitable);
  auto state = co_await asio::this_coro::cancellation_state;
  if (state.cancelled() != asio::cancellation_type::none)
    throw boost::system::system_error(asio::error::operation_aborted);
}

void Bell::ring() {
  std::lock_guard lock(guard_);
  rung_ = true;
  if (sleepers_) sleepers_->wake(this);
}

}  // namespace vostel::rt
