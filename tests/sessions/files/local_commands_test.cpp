// This computer's files, through the commands that pages use.
#include <gmock/gmock.h>

#include <fstream>

#include "rt/loop.h"
#include "sessions/files/listing.h"
#include "sessions/files/local_work.h"
#include "sessions/files/names.h"
#include "sessions/files/page_path.h"
#include "support/backend.h"
#include "support/command_test.h"

namespace vostel::sessions {
namespace {

using namespace std::chrono_literals;
using testing::StartsWith;

struct LocalCommands : testing::Test {
  test::Backend backend;
  test::TempFolder folder;
  std::string at(std::string_view name) const { return folder / name; }

  // Keeps the order of the listing, so that `ElementsAre` checks the sorting too.
  std::vector<std::string> names() {
    std::vector<std::string> names;
    auto listing = backend.call("local_list_dir", {{"path", folder.path().string()}});
    for (auto& entry : listing.at("entries").as_array()) names.emplace_back(entry.at("name").as_string());
    return names;
  }
};

TEST_F(LocalCommands, ChangeAndListAFolder) {
  for (auto* name : {"b", "A", "a"}) backend.call("local_create_file", {{"path", at(name)}});
  backend.call("local_create_dir", {{"path", at("Z")}});
  // U+10FFE9 is how a page writes the single byte 0xE9, which is not valid UTF-8 by itself. On
  // disk the name must be that raw byte.
  backend.call("local_create_file", {{"path", at("Z/\U0010FFE9")}});
  EXPECT_TRUE(fs::exists(at("Z/\xe9")));
  // Folders come first, then files regardless of case, with "A" before "a". The files were created
  // in another order.
  EXPECT_THAT(names(), testing::ElementsAre("Z", "A", "a", "b"));

  backend.call("local_write_text_file", {{"path", at("a")}, {"content", "text"}});
  EXPECT_EQ(backend.call("local_read_text_file", {{"path", at("a")}}), "text");
  backend.call("local_write_text_file", {{"path", at("Z/backup")}, {"content", "secret"}});
  EXPECT_EQ(fs::status(at("Z/backup")).permissions(), fs::perms(0600));
  // "a" exists already and "secret" does not: the permissions must hold both for a file that is
  // overwritten and for a new one.
  for (auto* name : {"a", "secret"}) {
    backend.call("local_write_text_file", {{"path", at(name)}, {"content", "key"}, {"permissions", 0600}});
    EXPECT_EQ(fs::status(at(name)).permissions(), fs::perms::owner_read | fs::perms::owner_write);
  }
  backend.call("local_delete", {{"path", at("secret")}});
  // A rename must not replace "b", although a plain POSIX rename would do so silently.
  EXPECT_THAT(backend.error_of("local_rename", {{"from", at("a")}, {"to", at("b")}}),
              StartsWith("Failed to rename: IO error: "));
  EXPECT_THAT(backend.error_of("local_create_file", {{"path", at("b")}}),
              StartsWith("Failed to create file: IO error: "));
  backend.call("local_rename", {{"from", at("a")}, {"to", at("new")}});
  EXPECT_EQ(backend.call("local_get_path_info", {{"path", at("a")}}), nullptr);

  fs::create_directory_symlink(at("Z"), at("link"));
  // `isDir` describes the target of the link, while `isLink` below describes the entry itself and
  // is left out for all other entries.
  EXPECT_EQ(backend.call("local_get_path_info", {{"path", at("link")}}).at("isDir"), true);
  auto listed = backend.call("local_list_dir", {{"path", folder.path().string()}});
  for (auto& entry : listed.at("entries").as_array())
    EXPECT_EQ(entry.as_object().contains("isLink"), entry.at("name") == "link");
  EXPECT_EQ(backend.call("local.read_link", {{"path", at("link")}}).as_string(), at("Z"));
  // Deleting a link must remove the link alone; the file inside its target is checked next.
  backend.call("local_delete", {{"path", at("link")}});
  EXPECT_TRUE(fs::exists(at("Z/\xe9")));
  backend.call("local_delete", {{"path", at("Z")}});
  EXPECT_THAT(names(), testing::ElementsAre("A", "b", "new"));
  // These paths are blank or lead to the root or the test folder itself: "/home/.." is "/", and
  // "A/.." is the folder around "A". They must be refused as invalid input, not fail halfway
  // through a deletion.
  for (auto& path : std::vector<std::string>{"/", "//", "", "  ", "/.", "/home/..", at("A/..")})
    EXPECT_THAT(backend.error_of("local_delete", {{"path", path}}),
                StartsWith("Failed to delete: Invalid input: "));
  EXPECT_EQ(backend.call("local_get_drives").at(0), (json::object{{"name", "/"}, {"path", "/"}}));
}

TEST_F(LocalCommands, StopADeletion) {
  fs::create_directory(at("many"));
  // So many files keep the deletion busy long enough for the stop to reach it.
  for (int i = 0; i < 20'000; ++i) std::ofstream(at("many/" + std::to_string(i))).close();
  auto deletion = backend.begin("local_delete", {{"path", at("many")}});
  // "other" is not being deleted; naming it must not keep the stop from reaching "many".
  backend.call("local.stop_deleting", {{"paths", {at("other"), at("many")}}});
  auto done = backend.wait(deletion);
  ASSERT_FALSE(done);
  EXPECT_EQ(done.error().kind, ErrorKind::cancelled);
  EXPECT_FALSE(fs::is_empty(at("many")));
  // The earlier stop must not cancel a new deletion of the same path.
  backend.call("local_delete", {{"path", at("many")}});
}

TEST_F(LocalCommands, KeepTrailingSpacesAndRejectNulInNames) {
  backend.call("local_create_file", {{"path", at("notes")}});
  backend.call("local_create_file", {{"path", at("notes ")}});
  backend.call("local_delete", {{"path", at("notes ")}});
  EXPECT_THAT(names(), testing::ElementsAre("notes"));
  // The explicit length of 7 keeps the NUL and the "x". Without it the view would end at "notes",
  // and the call would delete the real file.
  EXPECT_THAT(backend.error_of("local_delete", {{"path", at(std::string_view("notes\0x", 7))}}),
              testing::HasSubstr("NUL"));
  EXPECT_TRUE(fs::exists(at("notes")));
}

/// A network drive whose server is gone.
struct DeadDrive : LocalFiles {
  std::shared_future<void> server_returns;
  std::atomic<bool> hangs = false;
  Task<FileResult<std::vector<Entry>>> list(std::string) override {
    // Set before the wait, so that another thread can see that the call is about to block.
    hangs = true;
    // Blocks the whole thread instead of suspending the coroutine, as a system call on a dead
    // drive would.
    server_returns.wait();
    co_return std::vector<Entry>();
  }
};

using LocalWorkTest = test::CommandTest;

TEST_F(LocalWorkTest, ReturnsNothingWhenOneCallBlocks) {
  std::promise<void> server_returns;
  auto drive = std::make_shared<DeadDrive>();
  drive->server_returns = server_returns.get_future();
  EXPECT_FALSE(run(run_here({false, 50ms}, drive, list_folder(drive, "/"))));
  // Releases the call that is still blocked, now that the result has been checked without it.
  server_returns.set_value();
}

TEST(LocalWork, IsFinishedAtTheEndOfTheProgramEvenIfAHungListingReturnsMeanwhile) {
  std::promise<void> server_returns;
  auto drive = std::make_shared<DeadDrive>();
  drive->server_returns = server_returns.get_future();
  struct Writing {
    std::atomic<bool> begun = false, finished = false;
  } writing;
  // State is passed as parameters, here and in the tasks below, because a coroutine keeps its
  // parameters in its own frame. Captures would stay in the lambda object, which for the temporary
  // lambdas is gone before the task ends.
  auto write = [](Writing& writing) -> Task<int> {
    writing.begun = true;
    std::this_thread::sleep_for(200ms);
    writing.finished = true;
    co_return 0;
  };
  rt::Loop loop;
  rt::spawn(loop.executor(),
            [](auto drive) -> Task<> { co_await run_here(looking, drive, list_folder(drive, "/")); }(drive));
  rt::spawn(loop.executor(), [](Task<int> writing) -> Task<> {
    co_await run_here(changing, std::make_shared<LocalFiles>(), std::move(writing));
  }(write(writing)));
  // Stops the loop only when the listing hangs and the write has begun, so both are under way at
  // the end.
  rt::spawn(loop.executor(), [](auto drive, Writing& writing, rt::Loop& loop) -> Task<> {
    while (!drive->hangs || !writing.begun) co_await rt::sleep_for(1ms);
    loop.stop();
  }(drive, writing, loop));
  loop.run();

  server_returns.set_value();
  // The write sleeps for 200 ms and the loop stops soon after it begins, so dropping the tasks has
  // to wait for the write. The listing that returns at the same moment must not cut that wait
  // short.
  EXPECT_TRUE(loop.drop_tasks());
  EXPECT_TRUE(writing.finished);
}

/// Deleting a large folder, for example: each call is quick, but not all of them together.
TEST_F(LocalWorkTest, MayTakeLongInManyCalls) {
  auto files = std::make_shared<LocalFiles>();
  auto work = [](auto files) -> Task<int> {
    int calls = 0;
    // 30 rounds of 50 ms take 1.5 s, more than the limit of 1 s, but no single round comes near
    // it. The limit must therefore apply to one call and not to the whole work.
    for (; calls < 30; ++calls) {
      (void)co_await files->lstat("/");
      std::this_thread::sleep_for(50ms);
    }
    co_return calls;
  };
  EXPECT_EQ(run(run_here({false, 1s}, files, work(files))), 30);
}

// A byte that is not part of valid UTF-8 becomes U+10FF00 plus its value, so 0xFF becomes
// U+10FFFF. A real U+10FFFF in a name would then be ambiguous, so its four bytes are converted one
// by one. U+10FF2F stays as it is, because 0x2F is ASCII and never needs converting.
TEST(PagePath, ConvertsEveryNameToOneTextAndBack) {
  std::pair<std::string_view, std::string_view> cases[] = {
      {"plain", "plain"},
      {"\xc3\xa9\xf0\x9f\x98\x80", "\xc3\xa9\xf0\x9f\x98\x80"},
      {"a\xff", "a\U0010FFFF"},
      {"\xc3", "\U0010FFC3"},
      {"\xed\xa0\x80", "\U0010FFED\U0010FFA0\U0010FF80"},  // half of a surrogate pair, invalid in UTF-8
      {"\U0010FFFF", "\U0010FFF4\U0010FF8F\U0010FFBF\U0010FFBF"},
      {"\U0010FF2F", "\U0010FF2F"},
  };
  for (auto& [bytes, text] : cases) {
    EXPECT_EQ(to_page(bytes), text);
    EXPECT_EQ(from_page(text), bytes);
  }
  // Tries every first byte with every fifth second byte, and adds continuation bytes so that
  // complete, cut off and overlong sequences all occur.
  for (int first = 0; first < 256; ++first)
    for (int second = 0; second < 256; second += 5)
      for (std::string rest : {"", "\x80", "\xbf\xbf"}) {
        // The braces make a string of these two bytes, NUL included; parentheses would mean a
        // count and a character.
        std::string bytes = std::string{char(first), char(second)} + rest;
        EXPECT_EQ(from_page(to_page(bytes)), bytes);
      }
}

TEST(Names, GetNumbersBeforeTheirExtensions) {
  // 251 + 4 = 255 bytes, the longest name that common Linux file systems take. The number needs 4
  // more, so the stem shrinks to 247 and the total stays 255.
  std::string long_name = std::string(251, 'x') + ".txt";
  std::pair<std::string, std::string> cases[] = {{"report.tar.gz", "report.tar (2).gz"},
                                                 {".bashrc", ".bashrc (2)"},
                                                 {"plain", "plain (2)"},
                                                 {long_name, std::string(247, 'x') + " (2).txt"}};
  for (auto& [name, numbered] : cases) EXPECT_EQ(numbered_name(name, "2"), numbered);
}

}  // namespace
}  // namespace vostel::sessions
