// The scripts that run as root, with the tools that different hosts have.
#include "sessions/root/root_scripts.h"

#include <gmock/gmock.h>
#include <sys/stat.h>

#include "host_tools.h"
#include "support/must.h"
#include "swapper.h"

namespace vostel::sessions {
namespace {

namespace fs = std::filesystem;
using test::must;
using test::Printed;
using test::run_shell;
using testing::HasSubstr;

/// The owner of the folder in which root works.
constexpr uid_t alice = 5001;

// ReportMissingTools builds its own shorter list, without awk and cat.
const std::vector<std::string> basics{"uname", "grep", "awk", "cat"};
std::vector<std::string> with_basics(std::vector<std::string> names) {
  names.insert(names.end(), basics.begin(), basics.end());
  return names;
}
/// Hosts with different shells, and with different tools for deleting and for changing permissions.
struct Host {
  // Ends up in the test's name, where GoogleTest accepts only letters, digits and underscores;
  // hence "busybox_and_dash".
  const char* name;
  std::vector<std::string> tools, shell;
};
// These hosts have no Python, so the scripts must manage with busybox's programs. Like `basics`,
// this has to stay above `hosts`, which copies it: globals in one file are initialized from top to
// bottom.
const auto busybox = with_basics({"busybox/rm", "busybox/rmdir", "busybox/ls", "busybox/ln", "busybox/mkdir",
                                  "busybox/chmod", "busybox/id"});
const Host hosts[] = {
    {"GNU", with_basics({"rm", "python3.11", "python3"}), {"/bin/dash"}},
    {"Python", with_basics({"busybox/rm", "python3.11", "python3"}), {"/bin/bash", "--posix"}},
    {"busybox", busybox, {"/bin/busybox", "sh"}},
    {"busybox_and_dash", busybox, {"/bin/dash"}},
    {"busybox_and_bash", busybox, {"/bin/bash", "--posix"}},
};

// Follows links, and keeps the setuid, setgid and sticky bits, so results can be compared with
// values like 03775.
mode_t rights(const fs::path& path) { return mode_t(fs::status(path).permissions()); }

// Each test runs on every host in `hosts`, with new folders. The scripts may change entries in
// `folder`, while `outside` holds what they must leave alone even if a link leads there.
class RootScripts : public testing::TestWithParam<Host> {
 protected:
  // GTEST_SKIP returns from here, and the test's body then doesn't run. With 0755, accounts other
  // than root can reach the folders in `top` but can't replace them.
  void SetUp() override {
    if (geteuid() != 0) GTEST_SKIP() << "only root can try this";
    fs::permissions(top.path(), fs::perms(0755));
    make_folder(folder);
    make_folder(outside);
  }

  void make_folder(const fs::path& path, uid_t owner = alice) {
    fs::create_directories(path);
    own(path, owner);
  }
  // The tests compare with 0640 later to see that a file wasn't touched, so it's set explicitly
  // and doesn't depend on the umask.
  void make_file(const fs::path& path, uid_t owner = alice) {
    std::ofstream(path) << "text";
    fs::permissions(path, fs::perms(0640));
    own(path, owner);
  }
  // lchown changes a link itself, not its target. The number serves as both user and group.
  static void own(const fs::path& path, uid_t owner) {
    if (lchown(path.c_str(), owner, owner)) throw std::runtime_error("can't give a file away");
  }

  Printed run(SftpResult<std::string> script) {
    return run_shell(GetParam().shell, tools.path(), must(std::move(script)));
  }
  Printed remove(const fs::path& path) { return run(delete_as_root(path, false)); }
  // `listed` is the owner that an earlier listing showed, or empty if it showed none.
  Printed chmod(const fs::path& path, mode_t mode, std::optional<uid_t> listed = alice) {
    return run(chmod_as_root(path, {mode}, listed, false));
  }

  test::Tools tools{GetParam().tools};
  test::TempFolder top;
  // Links in the temporary folder's own path are resolved first, because the scripts refuse a path
  // that leads through a link. `top` must be declared before these two, as members are initialized
  // in that order.
  fs::path folder = fs::canonical(top.path()) / "folder", outside = fs::canonical(top.path()) / "outside";
};

// The names are hard for shell scripts: spaces, a quote, a line break at the end, and a dash that
// looks like an option. A plain * misses ".hidden", and .[!.]* misses "..odd" too.
TEST_P(RootScripts, DeleteTreesAndLinksButNotTheLinksTargets) {
  make_file(outside / "kept");
  make_folder(folder / "tree/ deep er/-f");
  make_file(folder / "tree/ deep er/.hidden");
  make_file(folder / "tree/..odd\n");
  fs::create_symlink(outside, folder / "tree/link");
  fs::create_symlink(outside, folder / "-r it's");
  for (auto name : {"tree", "-r it's"}) {
    auto done = remove(folder / name);
    EXPECT_EQ(done.status, 0) << done.output;
    // Looks at the entry itself, so a link that stayed behind would count even if its target were
    // gone.
    EXPECT_FALSE(fs::exists(fs::symlink_status(folder / name)));
  }
  EXPECT_TRUE(fs::exists(outside / "kept"));
  EXPECT_EQ(remove(folder / "none").output,
            "No such file or directory: " + (folder / "none").string() + "\n");
}

TEST_P(RootScripts, RefuseFoldersThatWereReplacedByLinks) {
  make_file(outside / "kept");
  fs::create_symlink(outside, folder / "sub");
  // "sub" is a link, so both paths really lead to outside/kept.
  for (auto& done : {remove(folder / "sub/kept"), chmod(folder / "sub/kept", 0777)}) {
    EXPECT_EQ(done.status, 4);
    EXPECT_THAT(done.output, HasSubstr("The folder is not where it was when it was listed"));
  }
  // Also notices a deletion: for a missing file, status() gives perms::unknown, which isn't 0640.
  EXPECT_EQ(rights(outside / "kept"), 0640);
}

TEST_P(RootScripts, ChangeOnlyPermissionsOfListedEntries) {
  make_file(folder / "it's\n");
  make_folder(folder / "sub");
  EXPECT_EQ(chmod(folder / "it's\n", 04755).output, "");
  // The setuid bit was asked for with 04755 but isn't given to a file.
  EXPECT_EQ(rights(folder / "it's\n"), 0755);
  EXPECT_EQ(chmod(folder / "sub", 0700).output, "");
  EXPECT_EQ(rights(folder / "sub"), 0700);

  struct Refusal {
    const char* name;
    std::optional<uid_t> listed;
    // In these cases, 2 means that the entry is missing, 4 that it differs from the listing, and 5
    // that it's of a kind the script won't change.
    int status;
    const char* words;
  };
  make_file(folder / "planted", 0);
  make_file(folder / "linked");
  fs::create_hard_link(folder / "linked", folder / "twice");
  fs::create_symlink(outside, folder / "link");
  mkfifo((folder / "pipe").c_str(), 0600);
  // The owner is compared both ways: "planted" is root's but was listed as alice's, and "sub" is
  // alice's but was listed as root's.
  for (auto& [name, listed, status, words] : std::initializer_list<Refusal>{
           {"planted", alice, 4, "The entry's owner is not the one that was listed"},
           {"sub", 0, 4, "The entry's owner is not the one that was listed"},
           {"linked", {}, 5, "more than one hard link whose owner was not listed: "},
           {"link", alice, 5, "Refusing to change the permissions of a symbolic link: "},
           {"pipe", alice, 5, "As root, permissions are changed on files and folders only: "},
           {"none", alice, 2, "No such file or directory: "}}) {
    auto done = chmod(folder / name, 0777, listed);
    EXPECT_EQ(done.status, status) << name;
    EXPECT_THAT(done.output, HasSubstr(words));
  }
  // Only root and alice could have created that link, unless other accounts can change the folder.
  EXPECT_EQ(chmod(folder / "linked", 0600).output, "");
  // Both names are the same file, so the change made through "linked" shows here.
  EXPECT_EQ(rights(folder / "twice"), 0600);
  fs::permissions(folder, fs::perms(0777));
  EXPECT_THAT(chmod(folder / "linked", 0777).output,
              HasSubstr("in a folder that other accounts can change: "));
  EXPECT_EQ(rights(folder / "twice"), 0600);
  // The seven are "it's\n", "sub", "planted", "linked", "twice", "link" and "pipe"; "none" was
  // never created.
  EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 7) << "something was left behind";
}

TEST_P(RootScripts, ChangeSinglePermissions) {
  make_file(folder / "file");
  make_folder(folder / "shared");
  fs::permissions(folder / "file", fs::perms(04601));
  fs::permissions(folder / "shared", fs::perms(03755));
  for (auto name : {"file", "shared"})
    EXPECT_EQ(run(chmod_as_root(folder / name, {.mode = 0020, .mask = 0020}, alice, false)).output, "");
  // Only the bit in `mask` is set, but a file loses setuid as well: 04601 becomes 0601, and with
  // 0020 that is 0621.
  EXPECT_EQ(rights(folder / "file"), 0621);
  EXPECT_EQ(rights(folder / "shared"), 03775);
  EXPECT_EQ(chmod(folder / "shared", 0700).output, "");
  // Folders differ from files: a full mode of 0700 keeps the setgid and sticky bits of 03775,
  // which gives 03700.
  EXPECT_EQ(rights(folder / "shared"), 03700);
}

TEST_P(RootScripts, ChangeNothingElsewhereWhenFilesAreSwappedForLinks) {
  make_file(outside / "file", 0);
  make_folder(outside / "sub", 0);
  make_file(outside / "sub/file", 0);
  fs::permissions(outside, fs::perms(0711));
  for (int i = 0; i < 3; ++i) {
    make_folder(folder / "tree/sub");
    for (int file = 0; file < 20; ++file) make_file(folder / "tree/sub" / std::to_string(file));
    make_file(folder / "tree/file");
    for (auto name : {"file", "sub"}) {
      fs::create_symlink(outside / name, folder / "tree" / (name + std::string(".link")));
      own(folder / "tree" / (name + std::string(".link")), alice);
    }
    test::Swapper files(alice, folder / "tree/file", folder / "tree/file.link");
    test::Swapper folders(alice, folder / "tree/sub", folder / "tree/sub.link");
    // What these four calls print and return is ignored; the checks below look only at `outside`.
    chmod(folder / "tree/file", 0777);
    chmod(folder / "tree/sub", 0777);
    remove(folder / "tree/sub");
    remove(folder / "tree");
    ASSERT_EQ(rights(outside / "file"), 0640);
    ASSERT_EQ(rights(outside / "sub"), 0755);
    ASSERT_TRUE(fs::exists(outside / "sub/file"));
    fs::remove_all(folder / "tree");
  }
}

INSTANTIATE_TEST_SUITE_P(Hosts, RootScripts, testing::ValuesIn(hosts),
                         [](auto& info) { return std::string(info.param.name); });

// A plain TEST without the fixture, so it runs once and isn't skipped for other accounts. The
// tools lack awk, cat and anything that deletes. The `true` goes with the words about being signed
// in as root; the fixture passes `false`.
TEST(RootScripts, ReportMissingTools) {
  test::Tools tools({"grep", "uname"});
  auto refused = run_shell({"/bin/dash"}, tools.path(), must(delete_as_root("/usr/bin", true)));
  EXPECT_EQ(refused.status, 3);
  EXPECT_THAT(refused.output, HasSubstr("You are signed in as root, so there is no root to drop"));
}

TEST(RootScripts, AcceptOnlyAbsolutePathsWithoutDots) {
  EXPECT_EQ(parse_root_path("/a//b/").value().parent, "/a");
  EXPECT_EQ(parse_root_path("/a//b/").value().name, "b");
  EXPECT_EQ(parse_root_path("/x").value().parent, "/");
  // "/" and "//" are refused because they leave no name for an entry.
  for (auto path : {"", "x", "/", "//", "/a/../b", "/a/."}) EXPECT_FALSE(parse_root_path(path)) << path;
}

TEST(RootScripts, PassShellcheck) {
  // Checked together, as they run together.
  auto folder = fs::path(VOSTEL_SOURCE_DIR) / "src/sessions";
  std::vector<std::string> command{"shellcheck"};
  // Scripts in deeper folders aren't found, as directory_iterator doesn't descend.
  for (auto part : {"root", "archives"})
    for (auto& file : fs::directory_iterator(folder / part))
      if (file.path().extension() == ".sh") command.push_back(file.path());
  EXPECT_NO_THROW(test::run_program(command));
}

}  // namespace
}  // namespace vostel::sessions
