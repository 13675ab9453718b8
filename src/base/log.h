#pragma once

#include <fmt/format.h>

#include <string_view>

namespace vostel {

/// Writes to the program's log under the name of the writing module. One constant per source file:
///
///     constexpr Log log{"vostel_lib::ssh::session"};
///     log.info("[SSH] connect: {} hops", hops);
///
/// Never pass a secret. SecureString and SecretBytes are printed as a fixed word.
class Log {
 public:
  enum class Level { error, warn, info, debug, trace };

  constexpr explicit Log(std::string_view target) : target_(target) {}

  template <class... Args>
  void error(fmt::format_string<Args...> text, Args&&... args) const {
    write(Level::error, text, args...);
  }
  template <class... Args>
  void warn(fmt::format_string<Args...> text, Args&&... args) const {
    write(Level::warn, text, args...);
  }
  template <class... Args>
  void info(fmt::format_string<Args...> text, Args&&... args) const {
    write(Level::info, text, args...);
  }
  template <class... Args>
  void debug(fmt::format_string<Args...> text, Args&&... args) const {
    write(Level::debug, text, args...);
  }
  template <class... Args>
  void trace(fmt::format_string<Args...> text, Args&&... args) const {
    write(Level::trace, text, args...);
  }

  static bool enabled(Level level);

 private:
  template <class... Args>
  void write(Level level, fmt::string_view text, Args&... args) const {
    if (enabled(level)) write_line(level, target_, fmt::vformat(text, fmt::make_format_args(args...)));
  }
  static void write_line(Level level, std::string_view target, std::string_view text);

  std::string_view target_;
};

}  // namespace vostel
