/*
 * Checks how session logs get their names, how they are written and in which folder they go.
 * LogFile writes pieces to a file and moves on to a new part when one is full or gone. SessionLog
 * puts a queue in front of it, so that a session can go on while the disk is slow, and tells
 * through `changed` and `state` when it is done. LogFolder remembers the folder that an account
 * chose on a device and refuses folders that can't be used.
 */
#include <gmock/gmock.h>
#include <sys/mount.h>

#include "rt/threads.h"
#include "sessions/terminal/log_folder.h"
#include "sessions/terminal/session_log.h"
#include "support/must.h"
#include "support/temp_folder.h"

/// Session logs on disk.
namespace vostel::sessions {
namespace {

using test::must;
using testing::HasSubstr;

std::string text_of(const fs::path& path) { return std::string(as_text(must(read_file(path)))); }

TEST(LogFileStem, IsAValidFileNameOnEverySystem) {
  // In std::tm, months count from 0 and years from 1900, so 2 and 125 mean March 2025.
  std::tm time{.tm_sec = 7, .tm_min = 6, .tm_hour = 5, .tm_mday = 4, .tm_mon = 2, .tm_year = 125};
  // The "é" takes two bytes, which makes 81 in all. A cut at 80 bytes would split it, so the name
  // ends after the 79 letters before it.
  std::string long_name(100, 'a'), accents = std::string(79, 'a') + "é";
  struct Case {
    std::string label, name;
  };
  // Some systems take a name up to its first dot for a device, so "CON.txt" loses its dot. "CON"
  // can stay because the time is appended to it, and COM10 is no device name.
  for (auto& [label, name] : std::vector<Case>{
           {"web 01/prod", "web_01_prod"},
           {"../../etc", "etc"},
           {"Büro №5 – 東京", "Büro_5_東京"},
           {"e\u0301", "é"},
           {"...", "session"},
           {"___", "session"},
           {"db-", "db-"},
           {"CON.txt", "CON_txt"},
           {"com1.x", "com1_x"},
           {"lpt².x", "lpt²_x"},
           {"COM10.x", "COM10.x"},
           {"CON", "CON"},
           {"\xff\xfe", "session"},
           {long_name, long_name.substr(0, 80)},
           {accents, accents.substr(0, 79)},
       })
    EXPECT_EQ(log_file_stem(label, time), name + "_2025-03-04_050607");
}

struct SessionLogs : testing::Test {
  test::TempFolder folder;
  fs::path path(std::string_view name) { return folder / name; }
};

TEST_F(SessionLogs, ContinueInANewPartWhenOneIsFull) {
  must(write_file(path("s.log"), as_bytes("somebody else's")));
  // The existing s.log must not be touched, so this log is called s-2. Parts hold 10 bytes:
  // "12345" and "67890" fill the first exactly and "a" begins the second. The next piece doesn't
  // fit there and goes whole into a third, although it has 18 bytes, and "b" opens the fourth.
  auto log = must(LogFile::create(folder.path(), "s", false, {.part_size = 10, .free_space = 0}));
  for (std::string_view piece : {"12345", "67890", "a", "longer than a part", "b"})
    must(log.write(as_bytes(piece)));
  must(log.flush());
  EXPECT_EQ(text_of(path("s.log")), "somebody else's");
  EXPECT_EQ(text_of(path("s-2.log")), "1234567890");
  EXPECT_EQ(text_of(path("s-2_part2.log")), "a");
  EXPECT_EQ(text_of(path("s-2_part3.log")), "longer than a part");
  EXPECT_EQ(text_of(log.path()), "b");
  EXPECT_EQ(fs::status(log.path()).permissions(), fs::perms::owner_read | fs::perms::owner_write);

  // No disk has this many bytes free, so creating the file fails.
  EXPECT_EQ(LogFile::create(folder.path(), "t", false, {.free_space = UINT64_MAX}).error().text,
            "Less than 1 GB is free on the disk of the folder for session logs, so its log ends here.");
  EXPECT_EQ(LogFile::create(path("nowhere"), "t", false, {.free_space = 0}).error().text,
            "The folder for session logs is gone.");
}

TEST_F(SessionLogs, ContinueInANewPartWhenSomeoneCompressesThem) {
  auto log = must(LogFile::create(folder.path(), "s", false, {.free_space = 0}));
  must(log.write(as_bytes("before")));
  must(log.flush());
  // The log still has this file open. Without noticing that its name is gone, it would write
  // "after" into a file that nobody can find.
  fs::remove(log.path());
  must(log.write(as_bytes("after")));
  must(log.flush());
  EXPECT_EQ(log.path(), path("s_part2.log"));
  EXPECT_EQ(text_of(log.path()), "after");
}

TEST_F(SessionLogs, WriteAllOutputUntilTheyAreFinished) {
  rt::run([](fs::path folder) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    auto open = [folder] { return LogFile::create(folder, "s", false, {.free_space = 0}); };
    {
      // Many more pieces than can be queued at once.
      SessionLog log(executor, open);
      std::string all;
      for (int i = 0; i < 1000; i++) {
        std::string piece(size_t(i), char('a' + i % 26));
        all += piece;
        // Waiting for each write lets the queue drain when it is full, so no piece is lost. The
        // pieces have 0 to 999 bytes, and even the empty one is accepted.
        EXPECT_TRUE(co_await log.write(to_bytes(piece)));
      }
      log.finish();
      EXPECT_FALSE(co_await log.write(to_bytes("late")));
      while (!log.state().done) co_await log.changed().wait();
      EXPECT_EQ(text_of(folder / "s.log"), all);
      EXPECT_FALSE(log.state().failure);
    }
    SessionLog unwanted(executor, open);
    unwanted.discard();
    while (!unwanted.state().done) co_await unwanted.changed().wait();
    // s.log is taken, so a file of the discarded log would have had this name.
    EXPECT_FALSE(fs::exists(folder / "s-2.log"));
  }(folder.path()));
}

TEST_F(SessionLogs, DontBlockTheSessionWhenTheDiskHangs) {
  // The promise is fulfilled after `rt::run` has returned. If destroying the log waited for the
  // disk, the test would hang.
  std::promise<void> disk_answers;
  rt::run([](fs::path folder, std::future<void> answer) -> Task<> {
    auto executor = co_await rt::asio::this_coro::executor;
    SessionLog log(executor, [folder, answer = std::move(answer)] {
      answer.wait();
      return LogFile::create(folder, "s", false, {.free_space = 0});
    });
    for (int i = 0; i < 1000; i++) EXPECT_TRUE(log.write_at_end(to_bytes("x")));
    EXPECT_TRUE(log.write_at_end(Bytes(4 << 20)));
    // Nothing has been written yet, so the queue still holds 4 MiB and 1000 bytes. A further piece
    // is refused at once, and the reason is already in the state.
    EXPECT_FALSE(log.write_at_end(to_bytes("too much")));
    EXPECT_EQ(log.state().failure,
              "The disk did not keep up with the end of the session, so its log ends early.");
  }(folder.path(), disk_answers.get_future()));
  disk_answers.set_value();
}

struct LogFolders : SessionLogs {
  account::DeviceKeys keys =
      std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(crypto::Key32::random()));
  // Each call makes a new LogFolder, so a choice is found again only if it was stored under
  // "data".
  LogFolder of(std::string user, account::DeviceKeys keys) { return {path("data"), user, std::move(keys)}; }
  LogFolder of(std::string user) { return of(std::move(user), keys); }
};

TEST_F(LogFolders, BelongToOneAccountOnOneDevice) {
  auto own = must(of("u1").create_log_folder());
  EXPECT_EQ(own.path.parent_path(), path("data") / "session-logs");
  EXPECT_EQ(fs::status(own.path).permissions(), fs::perms::owner_all);
  EXPECT_FALSE(own.allow_unprotected);

  fs::create_directory(path("chosen"));
  auto chosen = must(of("u1").choose(path("chosen")));
  EXPECT_EQ(record::to_text(chosen),
            R"({"path":")" + path("chosen").string() + R"(","custom":true,"private":true})");
  // Testing whether the folder is writable must leave nothing behind in it.
  EXPECT_TRUE(fs::is_empty(path("chosen")));
  EXPECT_EQ(must(of("u1").create_log_folder()).path, path("chosen"));
  EXPECT_FALSE(must(of("u2").resolve_log_folder()).custom);

  auto other_device =
      std::make_shared<crypto::DeviceKeys>(crypto::derive_device_keys(crypto::Key32::random()));
  // With the keys of another device the stored choice can't be read. This is an error, as falling
  // back to the default folder would put logs where the user doesn't expect them.
  EXPECT_THAT(of("u1", other_device).create_log_folder().error().text,
              HasSubstr("could not read which folder"));

  fs::remove(path("chosen"));
  EXPECT_EQ(of("u1").create_log_folder().error().text,
            "The folder for session logs is not there: " + path("chosen").string());
  EXPECT_EQ(must(of("u1").reset()).path, own.path.string());
  // Resetting again, with no choice left to forget, has the same result.
  EXPECT_EQ(must(of("u1").reset()).path, own.path.string());
}

TEST_F(LogFolders, ArentReplacedByTheMountPointOfADisconnectedDrive) {
  auto drive = path("drive");
  fs::create_directory(drive);
  if (mount("tmpfs", drive.c_str(), "tmpfs", 0, nullptr) != 0) GTEST_SKIP() << "only root can mount a drive";
  must(of("u1").choose(drive));
  // Unmounting leaves an empty folder at the same path. Logs written there would land on the wrong
  // disk.
  umount(drive.c_str());
  EXPECT_THAT(of("u1").create_log_folder().error().text,
              HasSubstr("The drive with the folder for session logs is not connected: " + drive.string()));
}

TEST_F(LogFolders, MustExistAndBeWritable) {
  must(write_file(path("file"), {}));
  struct Case {
    std::string path, error;
  };
  // /proc/self is a folder, but no file can be created in it. "\xff" is not valid UTF-8, and the
  // name is refused before anyone looks whether the folder exists.
  for (auto& [path, error] : std::vector<Case>{
           {"logs", "The folder for session logs is not a full path: logs"},
           {"/dev/shm", "The folder for session logs cannot be a device path: /dev/shm"},
           {path("none"), "The folder for session logs is not there: " + path("none").string()},
           {path("file"), "The folder for session logs is not a folder: " + path("file").string()},
           {"/proc/self", "vostel cannot write to that folder: The folder for session logs is gone."},
           {path("\xff"),
            "vostel cannot keep the name of that folder. Choose a folder whose path has no unusual "
            "characters."},
       })
    EXPECT_EQ(of("u1").choose(path).error().text, error);
}

}  // namespace
}  // namespace vostel::sessions
