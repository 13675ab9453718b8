#pragma once

#include <spdlog/sinks/base_sink.h>
#include <spdlog/spdlog.h>

#include "base/log.h"

namespace vostel::test {

/// Collects the program's log lines of all levels while it exists, as "LEVEL TARGET TEXT". It must be created
/// before the threads that write to the log, and destroyed after them.
class CapturedLog {
 public:
  CapturedLog() {
    auto logger = std::make_shared<spdlog::logger>("vostel", lines_);
    logger->set_pattern("%l %n %v");
    logger->set_level(spdlog::level::trace);
    before_ = Log::replace_logger(std::move(logger));
  }
  ~CapturedLog() { Log::replace_logger(before_); }
  CapturedLog(const CapturedLog&) = delete;

  std::string text() const { return lines_->text(); }

 private:
  class Lines final : public spdlog::sinks::base_sink<std::mutex> {
   public:
    std::string text() {
      std::lock_guard lock(mutex_);
      return fmt::to_string(text_);
    }

   private:
    void sink_it_(const spdlog::details::log_msg& line) override { formatter_->format(line, text_); }
    void flush_() override {}

    spdlog::memory_buf_t text_;
  };

  std::shared_ptr<Lines> lines_ = std::make_shared<Lines>();
  std::shared_ptr<spdlog::logger> before_;
};

}  // namespace vostel::test
