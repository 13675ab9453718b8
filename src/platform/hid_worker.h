#pragma once

#include <boost/asio/thread_pool.hpp>
#include <functional>

#include "platform/security_keys.h"
#include "rt/mutex.h"

namespace vostel::platform {

/// Owns the only thread that communicates with security keys. It runs one job at a time, in the order of the
/// calls. Used on the executor that it was created with.
class HidWorker {
 public:
  explicit HidWorker(std::shared_ptr<SecurityKeyPort> port);

  /// Runs `job(SecurityKeys&, std::stop_token)` there and returns its result. Cancelling the task also
  /// cancels the job: a queued one never starts, and one that waits for a touch ends immediately.
  template <class Job>
  Task<std::invoke_result_t<Job, SecurityKeys&, std::stop_token>> run(Job job) {
    auto result =
        std::make_shared<std::optional<std::invoke_result_t<Job, SecurityKeys&, std::stop_token>>>();
    co_await run_job([job = std::move(job), result](SecurityKeys& keys, std::stop_token stop) mutable {
      result->emplace(job(keys, std::move(stop)));
    });
    co_return std::move(**result);
  }

  /// Ends the running job, and from now on each new one immediately.
  void close();

 private:
  using AnyJob = std::move_only_function<void(SecurityKeys&, std::stop_token)>;
  Task<> run_job(AnyJob job);

  SecurityKeys keys_;
  rt::Mutex turn_;
  std::stop_source running_;
  bool closed_ = false;
  rt::asio::thread_pool thread_{1};  // last member, so that the thread ends before the others are destroyed
};

}  // namespace vostel::platform
