#include "base/log.h"

#include <spdlog/sinks/sink.h>
#include <spdlog/spdlog.h>

namespace vostel {
namespace {

constexpr spdlog::level::level_enum to_spdlog(Log::Level level) {
  switch (level) {
    case Log::Level::error:
      return spdlog::level::err;
    case Log::Level::warn:
      return spdlog::level::warn;
    case Log::Level::info:
      return spdlog::level::info;
    case Log::Level::debug:
      return spdlog::level::debug;
    case Log::Level::trace:
      return spdlog::level::trace;
  }
  return spdlog::level::off;
}

/// Never destroyed: other threads may still write while the process exits.
std::shared_ptr<spdlog::logger>& current_logger() {
  static auto& logger = *new std::shared_ptr(spdlog::default_logger());
  return logger;
}

}  // namespace

std::shared_ptr<spdlog::logger> Log::replace_logger(std::shared_ptr<spdlog::logger> logger) {
  return std::exchange(current_logger(), std::move(logger));
}

bool Log::enabled(Level level) { return current_logger()->should_log(to_spdlog(level)); }

// Writes directly to the logger's sinks, because each line has its own target in place of the
// logger's name.
void Log::write_line(Level level, std::string_view target, std::string_view text) {
  spdlog::details::log_msg line({target.data(), target.size()}, to_spdlog(level), {text.data(), text.size()});
  for (auto& sink : current_logger()->sinks())
    if (sink->should_log(line.level)) sink->log(line);
}

}  // namespace vostel
