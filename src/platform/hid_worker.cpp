/*
 * Runs jobs one after another on a single thread and turns a task's cancellation into a stop
 * request. Each job gets a fresh stop source once it has the turn, and is raced against a wait
 * that never ends by itself.
 */
#include "platform/hid_worker.h"

#include <sys/prctl.h>

#include <boost/asio/experimental/awaitable_operators.hpp>
#include <boost/asio/post.hpp>

#include "rt/signal.h"

namespace vostel::platform {
namespace {

/// Never returns. When it is cancelled, it requests the stop.
Task<> stop_when_cancelled(std::stop_source stop) {
  struct Stop {
    std::stop_source source;
    // Cancelling destroys the locals of the waiting coroutine, which is what sends the request.
    ~Stop() { source.request_stop(); }
  } on_leaving{std::move(stop)};
  rt::Signal never(co_await rt::asio::this_coro::executor);
  while (true) co_await never.wait();
}

}  // namespace

HidWorker::HidWorker(std::shared_ptr<SecurityKeyPort> port) : keys_(std::move(port)) {
  rt::asio::post(thread_, [] { prctl(PR_SET_NAME, "fido2-hid-worker"); });  // cut to 15 characters
}

void HidWorker::close() {
  closed_ = true;
  running_.request_stop();
}

Task<> HidWorker::run_job(AnyJob job) {
  using namespace rt::asio::experimental::awaitable_operators;
  auto turn = co_await turn_.lock();
  running_ = std::stop_source();
  // A job that was queued when close() ran has just received a new source, so the stop must be
  // repeated.
  if (closed_) running_.request_stop();
  auto perform = [](SecurityKeys& keys, AnyJob job, std::stop_token stop) -> Task<> {
    job(keys, std::move(stop));
    co_return;
  };
  // The operator waits for both sides to end, so the turn isn't passed on while the job still
  // runs.
  co_await (rt::on(thread_.get_executor(), perform(keys_, std::move(job), running_.get_token())) ||
            stop_when_cancelled(running_));
}

}  // namespace vostel::platform
