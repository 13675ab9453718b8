#include "rt/loop.h"

#include <thread>

#include "rt/visits.h"

namespace vostel::rt {

Loop::Loop() : context_(std::make_unique<asio::io_context>(1)) {}

Loop::~Loop() {
  using namespace std::chrono_literals;
  context_->stop();
  auto& visits = asio::use_service<Visits>(*context_);
  for (auto waited = 0ms; visits.under_way() != 0; waited += 1ms) {
    if (waited == 5s) {
      context_.release();  // somebody will still come back to it
      return;
    }
    std::this_thread::sleep_for(1ms);
  }
}

void Loop::run() {
  auto work = asio::make_work_guard(*context_);
  context_->run();
}

void Loop::stop() { context_->stop(); }

}  // namespace vostel::rt
