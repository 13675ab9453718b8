// However and whenever a transfer that overwrites a file is interrupted, the target must be the complete old
// or the complete new file.
#include <csignal>
#include <random>

#include "file_test.h"
#include "sessions/files/text_file.h"

namespace vostel::sessions {
namespace {

using enum JobStatus;

constexpr size_t size = 700'000;
constexpr int rounds = 10;  // per test; use --gtest_repeat for more

/// Two contents of the same length that differ in every byte.
const std::string contents[] = {std::string(size, 'a'), std::string(size, 'b')};

bool is_whole(const std::string& content) { return content == contents[0] || content == contents[1]; }

class CrashTest : public TransferTest {
 protected:
  CrashTest() {
    for (auto& folder : {here(), there()}) {
      write_text(folder + "target", contents[0]);
      write_text(folder + "0", contents[0]);
      write_text(folder + "1", contents[1]);
    }
  }

  std::minstd_rand random{std::random_device{}()};
};

TEST_F(CrashTest, KeepsTheOldOrNewFileWhenTheServerIsKilled) {
  int cut_short = 0;
  for (int round = 0; round < rounds; ++round) {
    auto id = upload(std::to_string(round % 2), "target", ConflictPolicy::overwrite);
    auto moment = std::chrono::steady_clock::now() + std::chrono::microseconds(round * (random() % 2000));
    while (std::chrono::steady_clock::now() < moment) context.poll_one();
    kill(server, SIGKILL);
    cut_short += finished(id).status == failed;
    EXPECT_TRUE(is_whole(read_text(there("target")))) << round;

    // A retry removes the temporary file that the killed server left.
    start_server(openssh);
    sessions["s"] = remote;
    if (job(id).status == failed) {
      must(queue.retry(id));
      EXPECT_EQ(finished(id).status, completed);
    }
    EXPECT_TRUE(read_text(there("target")) == contents[round % 2]);
    EXPECT_TRUE(with_files(remote->stat(there("target"))));
    EXPECT_THAT(names_in(there()), ElementsAre("0", "1", "target"));
  }
  EXPECT_GT(cut_short, 0);
}

/// Transfers files both ways forever. KeepsTheOldOrNewFileWhenTheProgramIsKilled runs this in another process
/// and kills it.
TEST_F(CrashTest, DISABLED_Victim) {
  std::string folder = std::getenv("VICTIM_FOLDER");
  for (int round = 0;; ++round) {
    std::string source = here(std::to_string((round + 1) % 2));
    auto up = queue.add("s", TransferDirection::upload, {source, folder + "/up"}, ConflictPolicy::overwrite);
    auto down =
        queue.add("s", TransferDirection::download, {folder + "/down", source}, ConflictPolicy::overwrite);
    finished(up);
    finished(down);
    write_text(folder + "/ready", "");  // from now on this process may be killed
  }
}

TEST_F(CrashTest, KeepsTheOldOrNewFileWhenTheProgramIsKilled) {
  for (auto* name : {"VICTIM_FOLDER", "TMPDIR"}) setenv(name, here("victim").c_str(), 1);
  // The victim must not inherit this run's sharding and output settings.
  for (auto* name : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX", "GTEST_OUTPUT"}) unsetenv(name);
  fs::create_directory(here("victim"));
  for (int round = 0; round < rounds / 3; ++round) {
    write_text(here("victim/up"), contents[0]);
    write_text(here("victim/down"), contents[0]);
    fs::remove(here("victim/ready"));
    test::ProcessStream victim(
        {"/proc/self/exe", "--gtest_also_run_disabled_tests", "--gtest_filter=CrashTest.DISABLED_Victim"});
    while (!fs::exists(here("victim/ready"))) std::this_thread::sleep_for(1ms);
    std::this_thread::sleep_for(std::chrono::microseconds(random() % 100'000));
    kill(victim.process(), SIGKILL);
    std::this_thread::sleep_for(5ms);  // its server still carries out the last requests
    for (std::string name : {"up", "down"}) EXPECT_TRUE(is_whole(read_text(here("victim/" + name)))) << name;
  }
  unsetenv("TMPDIR");
}

TEST_F(CrashTest, KeepsTheOldFileWhenTheDiskIsFull) {
  signal(SIGXFSZ, SIG_IGN);
  start_server(openssh);  // which inherits the ignored signal
  sessions["s"] = remote;
  for (int round = 0; round < rounds; ++round)
    for (bool uploads : {true, false}) {
      std::string source = std::to_string(round % 2);
      limit_files(uploads ? server : 0, random() % size);
      auto job = finished(uploads ? upload(source, "target", ConflictPolicy::overwrite)
                                  : download(source, "target", ConflictPolicy::overwrite));
      limit_files(uploads ? server : 0, RLIM_INFINITY);
      EXPECT_EQ(job.errorMessage, uploads ? "IO error: Failure. A quota on the host may be exceeded"
                                          : "IO error: File too large");
      for (auto& folder : {here(), there()}) {
        EXPECT_TRUE(read_text(folder + "target") == contents[0]);
        EXPECT_TRUE(with_files(remote->stat(there("target"))));
        EXPECT_THAT(names_in(folder), ElementsAre("0", "1", "target"));
      }
    }
}

/// A folder in which the user can only write to the files that are there.
struct ReadOnlyFolder final : LocalFiles {
  Task<FileResult<std::unique_ptr<Sink>>> create(std::string, Attributes, std::optional<uint64_t>) override {
    co_return std::unexpected(FileFailure{FileFailure::Kind::refused, "Permission denied"});
  }
};

TEST_F(CrashTest, WritesTheOldContentBackWhenOverwritingInPlaceFails) {
  for (size_t old_size : {200, 400}) {
    std::string old(old_size, 'x');
    write_text(here("settings"), old);
    limit_files(0, 300);
    auto saved = with_files(
        write_text_file(std::make_shared<ReadOnlyFolder>(), here("settings"), std::string(900, 'y')));
    limit_files(0, RLIM_INFINITY);
    bool fits = old_size < 300;
    EXPECT_EQ(saved.error().message,
              fits ? "Failed to write content: File too large"
                   : "Failed to write content: File too large. The file may be damaged");
    EXPECT_EQ(read_text(here("settings")), old);
  }
}

}  // namespace
}  // namespace vostel::sessions
