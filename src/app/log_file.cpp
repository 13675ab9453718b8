#include "app/log_file.h"

#include <fcntl.h>
#include <fmt/chrono.h>
#include <spdlog/pattern_formatter.h>
#include <spdlog/sinks/base_sink.h>
#include <spdlog/spdlog.h>
#include <sys/stat.h>

#include <atomic>
#include <condition_variable>
#include <csignal>
#include <thread>

#include "base/descriptor.h"
#include "base/text.h"

namespace vostel::app {
namespace {

constexpr Log log{"vostel_lib"};
constexpr size_t largest_log = 50'000'000;
constexpr size_t logs_kept = 9;           // with the new one, up to 500 MB
constexpr size_t most_waiting = 1 << 20;  // bytes: enough for a disk that is slow for a moment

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
class LogFile {
 public:
  static std::optional<LogFile> open(fs::path path) {
    LogFile file(std::move(path));
    struct stat status;
    if (!file.reopen(0) || ::fstat(file.file_, &status) != 0) return std::nullopt;
    file.size_ = static_cast<size_t>(status.st_size);
    if (file.size_ >= largest_log) file.begin_anew();
    return file;
  }

  void write(std::string_view text) {
    if (size_ != 0 && size_ + text.size() > largest_log) begin_anew();
    write_all(file_, as_bytes(text));
    size_ += text.size();
  }

 private:
  explicit LogFile(fs::path path) : path_(std::move(path)) {}

  bool reopen(int flags) {
    file_ = Descriptor(::open(path_.c_str(), O_WRONLY | O_APPEND | O_CREAT | O_CLOEXEC | flags, 0666));
    return file_ >= 0;
  }

  void begin_anew() {
    ::unlink(path_.c_str());
    reopen(O_TRUNC);
    size_ = 0;
  }

  fs::path path_;
  Descriptor file_{-1};
  size_t size_ = 0;
};

/// How many outputs have lines that aren't written yet.
std::atomic<int> behind = 0;

/// Writes lines on a thread of its own: a disk that hangs must not stop who logs.
class Output final : public spdlog::sinks::base_sink<std::mutex> {
 public:
  using Write = std::move_only_function<void(std::string_view text)>;

  static std::shared_ptr<Output> start(Write write) {
    auto output = std::make_shared<Output>();
    std::thread([output, write = std::move(write)]() mutable { output->run(write); }).detach();
    return output;
  }

 private:
  void sink_it_(const spdlog::details::log_msg& line) override {
    if (waiting_.size() >= most_waiting) {
      ++dropped_;
      return;
    }
    if (waiting_.empty()) ++behind;
    add(line);
    news_.notify_one();
  }
  void flush_() override {}

  void add(const spdlog::details::log_msg& line) {
    spdlog::memory_buf_t text;
    formatter_->format(line, text);
    waiting_.append(text.data(), text.size());
  }

  void run(Write& write) {
    std::unique_lock lock(mutex_);
    for (;;) {
      news_.wait(lock, [this] { return !waiting_.empty(); });
      if (size_t lines = std::exchange(dropped_, 0))
        add({"vostel_lib", spdlog::level::warn,
             fmt::format("[Setup] {} lines are missing here: the log could not be written in time", lines)});
      auto text = std::exchange(waiting_, {});
      lock.unlock();
      write(text);
      --behind;
      lock.lock();
    }
  }

  std::condition_variable news_;
  std::string waiting_;
  size_t dropped_ = 0;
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

  std::vector<spdlog::sink_ptr> sinks{
      Output::start([](std::string_view text) { write_all(STDOUT_FILENO, as_bytes(text)); })};
  if (file)
    sinks.push_back(Output::start([file = std::move(*file)](auto text) mutable { file.write(text); }));
  auto logger = std::make_shared<spdlog::logger>("vostel", sinks.begin(), sinks.end());
  logger->set_formatter(line_format());
  logger->set_level(levels[static_cast<int>(level)]);
  Log::replace_logger(std::move(logger));
  if (!file) log.warn("[Setup] No log file: {} can't be written", (folder / file_name).string());
}

void finish_log() {
  // Signal handlers call this, so it takes no locks.
  for (int waits = 0; behind > 0 && waits < 1000; ++waits)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

void finish_log_in_crashes() {
  struct sigaction finish = {};
  finish.sa_handler = [](int signal) {
    finish_log();
    // The browser engine may have a handler of its own, which calls this one and would be called again.
    std::signal(signal, SIG_DFL);
    std::raise(signal);
  };
  for (int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGABRT}) ::sigaction(signal, &finish, nullptr);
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
