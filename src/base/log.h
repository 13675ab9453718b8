#pragma once

#include <fmt/format.h>

#include <boost/describe/enum.hpp>
#include <memory>
#include <string_view>

namespace spdlog {
class logger;
}

namespace vostel {

enum class LogLevel { error, warn, info, debug, trace };
BOOST_DESCRIBE_ENUM(LogLevel, error, warn, info, debug, trace)

/// Writes to the program's log under the name of the writing module. One constant per source file:
///
///     constexpr Log log{"vostel_lib::ssh::session"};
///     log.info("[SSH] connect: {} hops", hops);
///
/// Never pass a secret. SecureString and SecretBytes are printed as a fixed word.
class Log {
 public:
  using Level = LogLevel;

  constexpr explicit Log(std::string_view target) : target_(target) {}

  template <class... Args>
  void error(fmt::format_string<Args...> text, Args&&... args) const {
    format(Level::error, text, args...);
  }
  template <class... Args>
  void warn(fmt::format_string<Args...> text, Args&&... args) const {
    format(Level::warn, text, args...);
  }
  template <class... Args>
  void info(fmt::format_string<Args...> text, Args&&... args) const {
    format(Level::info, text, args...);
  }
  template <class... Args>
  void debug(fmt::format_string<Args...> text, Args&&... args) const {
    format(Level::debug, text, args...);
  }
  template <class... Args>
  void trace(fmt::format_string<Args...> text, Args&&... args) const {
    format(Level::trace, text, args...);
  }

  /// Writes a text as it is, at a level that is only known now.
  void write(Level level, std::string_view text) const {
    if (enabled(level)) write_line(level, target_, text);
  }

  static bool enabled(Level level);

  /// Sends all lines to another logger, and returns the former one. No other thread may be writing.
  static std::shared_ptr<spdlog::logger> replace_logger(std::shared_ptr<spdlog::logger> logger);

 private:
  template <class... Args>
  void format(Level level, fmt::string_view text, Args&... args) const {
    if (enabled(level)) write_line(level, target_, fmt::vformat(text, fmt::make_format_args(args...)));
  }
  static void write_line(Level level, std::string_view target, std::string_view text);

  std::string_view target_;
};

}  // namespace vostel
