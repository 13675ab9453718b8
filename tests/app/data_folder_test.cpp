/*
 * Opens the data folder in situations where this must fail and checks the message the user gets,
 * then checks which leftovers of interrupted runs are removed. problem_with() gives that message,
 * or an empty text on success. The tests for ownership and for a read-only disk need root; the
 * first changes only the effective user for a while, the second works in a process of its own.
 */
#include "app/data_folder.h"

#include <gmock/gmock.h>
#include <pwd.h>
#include <sched.h>
#include <sys/mount.h>
#include <sys/stat.h>
#include <unistd.h>

#include <set>

#include "support/must.h"
#include "support/temp_folder.h"

namespace vostel::app {
namespace {

using testing::HasSubstr, testing::StartsWith;

std::string problem_with(const fs::path& folder) {
  auto open = open_data_folder(folder);
  return open ? "" : open.error().text;
}

TEST(DataFolder, MustBelongToTheUser) {
  if (::geteuid() != 0) GTEST_SKIP() << "only root can give files away";
  test::TempFolder home;
  auto* user = ::getpwnam("nobody");
  // The other user must be able to pass through this folder but not to write in it, which the
  // failure to create home / "vostel" below relies on.
  EXPECT_EQ(::chmod(home.path().c_str(), 0755), 0);
  EXPECT_EQ(problem_with(home / "share/vostel"), "");  // as root, in root's own folder

  struct AsUser {
    explicit AsUser(uid_t user) { EXPECT_EQ(::seteuid(user), 0); }
    ~AsUser() { EXPECT_EQ(::seteuid(0), 0); }
  };
  auto of_root = fmt::format("vostel cannot use its folder {}, because ", (home / "share/vostel").native());
  {
    AsUser now(user->pw_uid);
    EXPECT_EQ(problem_with(home / "share/vostel"),
              of_root + "it belongs to root. To get it back, run:\n\nsudo chown -R nobody '" +
                  (home / "share/vostel").native() + "'");
    EXPECT_THAT(problem_with(home / "vostel"), StartsWith("vostel cannot create its folder"));
  }
  // Only the folder changes hands, not the lock in it, so the next message must be about the lock.
  EXPECT_EQ(::chown((home / "share/vostel").c_str(), user->pw_uid, user->pw_gid), 0);
  {
    AsUser now(user->pw_uid);
    EXPECT_THAT(problem_with(home / "share/vostel"), StartsWith(of_root + "lock belongs to root."));
  }
  EXPECT_EQ(::chown((home / "share/vostel/lock").c_str(), user->pw_uid, user->pw_gid), 0);
  {
    AsUser now(user->pw_uid);
    EXPECT_EQ(problem_with(home / "share/vostel"), "");
  }
  // For the deeper path too, the message names the folder that exists, and nothing may be created
  // on the way to it.
  for (auto folder : {"share/vostel", "share/vostel/of/another/program"})
    EXPECT_EQ(problem_with(home / folder),
              fmt::format("The folder {} belongs to nobody. Start vostel as nobody, not as root.",
                          (home / "share/vostel").native()));
  EXPECT_FALSE(fs::exists(home / "share/vostel/of"));
}

TEST(DataFolder, MustNotBeOnAReadOnlyDisk) {
  auto is_named = [] {
    test::TempFolder folder;
    // A mount namespace of its own with private mounts keeps the read-only disk out of sight of
    // the rest of the system.
    if (unshare(CLONE_NEWNS) || mount("", "/", nullptr, MS_REC | MS_PRIVATE, nullptr) ||
        mount("tmpfs", folder.path().c_str(), "tmpfs", MS_RDONLY, "mode=700"))
      return true;  // only root can mount a disk
    auto problem = problem_with(folder.path());
    umount2(folder.path().c_str(), MNT_DETACH);
    return problem.ends_with("because its disk is read-only.");
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // starts the test in a new process
  // unshare() changes the whole process, hence the new one. A correct message makes is_named()
  // true and the exit code 0.
  EXPECT_EXIT(std::_Exit(!is_named()), testing::ExitedWithCode(0), "");
}

TEST(DataFolder, LosesOnlyWhatInterruptedRunsWereWriting) {
  test::TempFolder folder;
  std::string left = "a.json.new-0123456789ab";
  for (auto inside : {"backups", "session-logs", "vostel-edit"}) {
    fs::create_directory(folder / inside);
    test::must(write_file(folder / inside / left, {}));
  }
  test::must(write_file(folder / left, {}));
  test::must(write_file(folder / "backups/a.json", {}));
  remove_unfinished_data(folder.path());
  std::set<std::string> kept;
  for (auto& entry : fs::recursive_directory_iterator(folder.path()))
    if (entry.is_regular_file()) kept.insert(entry.path().lexically_relative(folder.path()));
  // The leftovers in the data folder itself and in backups are gone, while session-logs and
  // vostel-edit keep theirs. The set is sorted, so the order is fixed.
  EXPECT_THAT(kept, testing::ElementsAre("backups/a.json", "session-logs/" + left, "vostel-edit/" + left));
}

}  // namespace
}  // namespace vostel::app
