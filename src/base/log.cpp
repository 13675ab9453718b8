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

}  // namespace

bool Log::enabled(Level level) { return spdlog::default_logger_raw()->should_log(to_spdlog(level)); }

// Writes directly to the default logger's sinks, because each line has its own target in place of the
// logger's name.
void Log::write_line(Level level, std::string_view target, std::string_view text) {
  spdlog::details::log_msg line({target.data(), target.size()}, to_spdlog(level), {text.data(), text.size()});
  for (auto& sink : spdlog::default_logger_raw()->sinks())
    if (sink->should_log(line.level)) sink->log(line);
}

}  // namespace vostel
