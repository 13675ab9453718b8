/*
 * Runs an io_context on the calling thread and shuts it down only once no visits are under way.
 * Otherwise the destructor leaks it.
 */
#include "rt/loop.h"

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <thread>

#include "rt/visits.h"

namespace vostel::rt {

struct Loop::Context : asio::io_context {
  Context() : io_context(1) {}
  using execution_context::shutdown;
  // Set by the first drop_tasks() and kept, so the call in the destructor shares the same 10
  // seconds instead of waiting for another 10.
  std::optional<std::chrono::steady_clock::time_point> patience_ends;
};

Loop::Loop() : context_(std::make_unique<Context>()) {}

Loop::~Loop() {
  if (!drop_tasks()) context_.release();  // leaked on purpose: work on the pools will still return to it
}

Executor Loop::executor() { return context_->get_executor(); }

void Loop::run() {
  // Without it, run() would return as soon as no work is left.
  auto work = asio::make_work_guard(*context_);
  context_->run();
}

void Loop::stop() { context_->stop(); }

bool Loop::drop_tasks() {
  using namespace std::chrono_literals;
  auto& visits = asio::use_service<Visits>(*context_);
  auto& end = context_->patience_ends;
  if (!end) end = std::chrono::steady_clock::now() + 10s;
  while (visits.under_way() != 0) {
    if (!visits.is_worth_waiting() || std::chrono::steady_clock::now() >= *end) return false;
    std::this_thread::sleep_for(1ms);
  }
  context_->shutdown();
  return true;
}

}  // namespace vostel::rt
