#include "app/log_file.h"

#include <fmt/chrono.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/base_sink.h>
#include <spdlog/sinks/stdout_sinks.h>
#include <spdlog/spdlog.h>

#include <cstdio>

#include "base/text.h"

namespace vostel::app {
namespace {

constexpr Log log{"vostel_lib"};
constexpr size_t largest_log = 50'000'000;
constexpr size_t logs_kept = 9;  // with the new one, up to 500 MB

class LevelWord final : public spdlog::custom_flag_formatter {
  void format(const spdlog::details::log_msg& line, const std::tm&, spdlog::memory_buf_t& out) override {
    static constexpr std::string_view words[] = {"TRACE", "DEBUG", "INFO", "WARN", "ERROR", "ERROR", ""};
    auto word = words[line.level];
    out.append(word.data(), word.data() + word.size());
  }
  std::unique_ptr<custom_flag_formatter> clone() const override { return std::make_unique<LevelWord>(); }
};

/// Writes the message as valid text without line feeds and other control characters, so that text from a
/// server can't look like lines of this log.
class OneLine final : public spdlog::custom_flag_formatter {
  void format(const spdlog::details::log_msg& line, const std::tm&, spdlog::memory_buf_t& out) override {
    for (char c : valid_text({line.payload.data(), line.payload.size()}))
      out.push_back(static_cast<uint8_t>(c) < ' ' || c == '\x7f' ? ' ' : c);
  }
  std::unique_ptr<custom_flag_formatter> clone() const override { return std::make_unique<OneLine>(); }
};

std::unique_ptr<spdlog::formatter> line_format() {
  auto format = std::make_unique<spdlog::pattern_formatter>();
  format->add_flag<LevelWord>('*').add_flag<OneLine>('v').set_pattern("[%Y-%m-%d][%H:%M:%S][%*][%n] %v");
  return format;
}

/// A log file that is replaced by an empty one of the same name before it gets too large.
class LogFile final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  static std::shared_ptr<LogFile> open(const fs::path& path) {
    auto file = std::shared_ptr<LogFile>(new LogFile(path));
    return file->reopen() ? file : nullptr;
  }

 private:
  explicit LogFile(fs::path path) : path_(std::move(path)) {}

  bool reopen() {
    file_.reset(std::fopen(path_.c_str(), "ae"));
    if (!file_) return false;
    std::fseek(file_.get(), 0, SEEK_END);
    size_ = static_cast<size_t>(std::ftell(file_.get()));
    return size_ < largest_log || begin_anew();
  }

  bool begin_anew() {
    std::error_code ignored;
    fs::remove(path_, ignored);
    size_ = 0;
    file_.reset(std::fopen(path_.c_str(), "we"));
    return file_ != nullptr;
  }

  void sink_it_(const spdlog::details::log_msg& line) override {
    spdlog::memory_buf_t text;
    formatter_->format(line, text);
    if (size_ != 0 && size_ + text.size() > largest_log) begin_anew();
    if (!file_) return;
    std::fwrite(text.data(), 1, text.size(), file_.get());
    std::fflush(file_.get());  // the last lines before a crash are the ones that matter
    size_ += text.size();
  }
  void flush_() override {}

  struct Close {
    void operator()(std::FILE* file) const { std::fclose(file); }
  };
  fs::path path_;
  std::unique_ptr<std::FILE, Close> file_;
  size_t size_ = 0;
};

}  // namespace

Log::Level log_level(const char* setting) {
  std::string word(setting ? setting : "");
  std::ranges::transform(word, word.begin(), ascii_lower);
  if (word == "error") return Log::Level::error;
  if (word == "warn") return Log::Level::warn;
  if (word == "debug") return Log::Level::debug;
  if (word == "trace") return Log::Level::trace;
  return Log::Level::info;
}

std::string log_file_name(std::chrono::system_clock::time_point start) {
  return fmt::format("vostel_{:%Y-%m-%d_%H-%M-%S}.log",
                     fmt::localtime(std::chrono::system_clock::to_time_t(start)));
}

void set_up_log(Log::Level level, const fs::path& folder, const std::string& file_name) {
  static constexpr spdlog::level::level_enum levels[] = {spdlog::level::err, spdlog::level::warn,
                                                         spdlog::level::info, spdlog::level::debug,
                                                         spdlog::level::trace};
  std::error_code error;
  fs::create_directories(folder, error);
  auto file = LogFile::open(folder / file_name);

  std::vector<spdlog::sink_ptr> sinks{std::make_shared<spdlog::sinks::stdout_sink_mt>()};
  if (file) sinks.push_back(file);
  auto logger = std::make_shared<spdlog::logger>("vostel", sinks.begin(), sinks.end());
  logger->set_formatter(line_format());
  logger->set_level(levels[static_cast<int>(level)]);
  Log::replace_logger(std::move(logger));
  if (!file) log.warn("[Setup] No log file: {} can't be written", (folder / file_name).string());
}

void prune_old_logs(const fs::path& folder, std::string_view current_file) {
  auto logs = paths_in(folder);
  std::erase_if(logs, [&](auto& path) {
    auto name = path.filename().string();
    std::error_code unreadable;
    return fs::symlink_status(path, unreadable).type() != fs::file_type::regular ||
           !name.starts_with("vostel_") || !name.ends_with(".log") || name == current_file;
  });
  // Sorted by name, which has the time of the run: the oldest come first.
  for (auto& old : std::span(logs).first(logs.size() - std::min(logs.size(), logs_kept))) {
    std::error_code failed;
    if (!fs::remove(old, failed) && failed)
      log.warn("[Setup] Failed to prune old log file {}: {}", old.filename().string(), failed.message());
  }
}

}  // namespace vostel::app
