/*
 * Checks what the program prepares when it starts: the values that depend on its identifier, and
 * its log. The logger is shared by the whole process, so tests that set up their own hold an
 * OwnLog, which puts the usual one back. They call finish_log() once they have written their
 * lines.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <spdlog/spdlog.h>
#include <sys/stat.h>

#include <chrono>
#include <csignal>
#include <regex>

#include "app/environment.h"
#include "app/log_file.h"
#include "base/descriptor.h"
#include "support/temp_folder.h"

namespace vostel::app {
namespace {

TEST(Environment, DependsOnTheWholeIdentifier) {
  auto script = [](std::string_view identifier) { return environment_script(environment_of(identifier)); };
  EXPECT_NE(script("com.corvane.vostel").find(R"("buildChannel":null,"deeplinkScheme":"vostel"})"),
            std::string::npos);
  EXPECT_NE(script("com.corvane.vostel.test").find(R"("buildChannel":"test")"), std::string::npos);
  // An identifier that merely begins like a known one gets no environment at all.
  EXPECT_NE(script("com.corvane.vostel.other").find("Object.freeze(null)"), std::string::npos);
  EXPECT_EQ(credential_name("com.corvane.vostel"), "com.vostel.vault");
  EXPECT_EQ(credential_name("com.corvane.vostel.test"), "com.vostel.vault.test");
  EXPECT_EQ(credential_name("org.other"), "org.other.vault");
}

TEST(Log, UsesLevelInfoForUnknownSettings) {
  EXPECT_EQ(log_level("DEBUG"), Log::Level::debug);
  for (auto other : {"verbose", "warning", ""}) EXPECT_EQ(log_level(other), Log::Level::info);
  EXPECT_EQ(log_level(nullptr), Log::Level::info);
}

// Day 1 is the log of the current run, so it stays although it is the oldest. Of the twelve
// others, the nine newest are days 5 to 13, so days 2 to 4 are removed.
TEST(Log, KeepsTheNineNewestLogsOfEarlierRuns) {
  test::TempFolder folder;
  auto name = [](int day) { return fmt::format("vostel_2026-01-{:02}_00-00-00.log", day); };
  for (int day = 1; day <= 13; ++day) ASSERT_TRUE(write_file(folder / name(day), {}));
  // A link and a name with another capital must neither be removed nor counted. Both sort before
  // the real logs, so they would be the first to go.
  fs::create_symlink(folder / name(13), folder / "vostel_0.log");
  ASSERT_TRUE(write_file(folder / "Vostel_0.log", {}));
  prune_old_logs(folder.path(), name(1));
  for (int day = 1; day <= 13; ++day) EXPECT_EQ(fs::exists(folder / name(day)), day == 1 || day > 4) << day;
  EXPECT_TRUE(fs::exists(folder / "vostel_0.log"));
  EXPECT_TRUE(fs::exists(folder / "Vostel_0.log"));
}

/// The next tests' lines must not go to the log of this one, which is gone.
struct OwnLog {
  ~OwnLog() { Log::replace_logger(std::move(usual)); }
  // Has to be taken before set_up_log(), or the test's own logger would be the one put back.
  std::shared_ptr<spdlog::logger> usual = Log::replace_logger(nullptr);
};

TEST(Log, WritesOneLinePerMessageAndWorksWithoutAFolder) {
  OwnLog own;
  test::TempFolder folder;
  auto name = log_file_name(std::chrono::system_clock::now());
  set_up_log(Log::Level::info, folder / "logs", name);
  // The line break within the value becomes a space, so a value can't pass for a line of its own.
  Log("vostel_lib::x").warn("[X] {}", "1\n[forged]");
  Log("vostel_lib::x").debug("unseen");
  finish_log();
  // Matches the whole content, so the debug message would make it fail.
  EXPECT_TRUE(std::regex_match(
      std::string(as_text(*read_file(folder / "logs" / name))),
      std::regex(R"(\[\d{4}-\d\d-\d\d\]\[\d\d:\d\d:\d\d\]\[WARN\]\[vostel_lib::x\] \[X\] 1 \[forged\]\n)")));
  // A file stands where the folder should be. The test passes if this returns normally.
  ASSERT_TRUE(write_file(folder / "file", {}));
  set_up_log(Log::Level::info, folder / "file", name);
}

/// The browser engine replaces the handler of crashes with one that calls it.
TEST(Log, LetsACrashEndTheProgram) {
  auto crash = [] {
    finish_log_in_crashes();
    // Static because a signal handler is a plain function pointer, so the lambda below can't
    // capture anything.
    static struct sigaction ours;
    struct sigaction engines = {};
    engines.sa_handler = [](int signal) { ours.sa_handler(signal); };
    ::sigaction(SIGSEGV, &engines, &ours);
    ::alarm(60);  // ends it, too, but with another signal
    std::raise(SIGSEGV);
  };
  // Runs in a child process, so neither the crash nor the handlers affect other tests.
  EXPECT_EXIT(crash(), testing::KilledBySignal(SIGSEGV), "");
}

/// A log file that nobody reads from yet: writing it blocks as soon as the pipe is full.
TEST(Log, ContinuesWhileTheDiskHangsAndCountsTheLinesItDrops) {
  OwnLog own;
  test::TempFolder folder;
  auto path = folder / "log";
  ASSERT_EQ(::mkfifo(path.c_str(), 0600), 0);
  // Opened for both directions, so that this doesn't wait for another process to open the pipe.
  Descriptor pipe(::open(path.c_str(), O_RDWR | O_CLOEXEC));
  testing::internal::CaptureStdout();
  set_up_log(Log::Level::info, folder.path(), "log");
  std::string long_text(100'000, 'x');
  // Three million characters are far more than a pipe holds, so the writer gets stuck while these
  // calls still have to return.
  for (int i = 0; i < 30; i++) Log("vostel_lib::x").info("{}", long_text);
  Log("vostel_lib::x").info("unseen");

  std::string read;
  // Reading makes room in the pipe, so the writer goes on and reports the gap.
  while (!read.contains("lines are missing here")) {
    std::array<char, 4096> piece;
    read.append(piece.data(), size_t(::read(pipe, piece.data(), piece.size())));
  }
  EXPECT_FALSE(read.contains("unseen"));
  finish_log();
  testing::internal::GetCapturedStdout();
}

}  // namespace
}  // namespace vostel::app
