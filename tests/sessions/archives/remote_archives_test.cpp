// Archives on hosts with different tools, through the commands that pages use.
#include "sessions/archives/remote_archives.h"

#include "../root/private_host.h"
#include "archives.h"
#include "support/terminal_page.h"

namespace vostel {
namespace {

using test::contents;
using testing::HasSubstr;

class RemoteArchives : public testing::Test {
 protected:
  void open(std::optional<uid_t> uid = {}) {
    page.emplace(test::SshdOptions{.uid = uid});
    session = page->backend.call("sftp_open_session", {{"input", {{"hostEntryId", "box"}}}}).at("sessionId");
    home = fs::canonical(page->server.home());
  }
  json::object with(json::object more) {
    more["sessionId"] = session;
    return more;
  }
  json::object creation(json::array names, std::string output, std::string format) {
    return with(
        {{"baseDir", home + "//"}, {"sourceNames", names}, {"outputName", output}, {"format", format}});
  }
  json::object extraction(std::string archive) {
    return with({{"archivePath", home + "/" + archive}, {"destinationDir", home + "/new/folder"}});
  }
  /// Packs the folder "tree", extracts it again and compares the two.
  void go_round(std::string format) {
    SCOPED_TRACE(format);
    std::string archive = "it's [1]." + format;
    page->backend.call("sftp_create_archive", creation({"tree", " lead "}, archive, format));
    page->backend.call("sftp_extract_archive", extraction(archive));
    EXPECT_EQ(contents(home + "/tree"), contents(home + "/new/folder/tree"));
    auto listing = page->backend.call("sftp_list_archive_contents", with({{"archivePath", archive}}));
    EXPECT_THAT(json::serialize(listing), HasSubstr(" lead \",\"isDir\":false}"));
    EXPECT_THAT(json::serialize(listing), HasSubstr("tree/folder 1/1/1 é.txt\""));
    EXPECT_EQ(page->backend.error_of("sftp_create_archive", creation({"tree"}, archive, format)),
              "Filesystem error: Archive already exists: " + archive);
    EXPECT_EQ(page->backend.error_of("sftp_extract_archive", extraction(archive)),
              "Filesystem error: Destination already exists: " + home + "/new/folder");
    fs::remove_all(home + "/new");
    fs::remove(home + "/" + archive);
    EXPECT_EQ(std::distance(fs::directory_iterator(home), {}), 2) << "something was left behind";
  }
  void make_sources() {
    test::make_tree(home + "/tree", 100);
    std::ofstream(home + "/ lead ") << "x";
  }

  std::optional<test::PrivateHost> host;
  std::optional<test::TerminalPage> page;
  json::value session;
  std::string home;
};

TEST_F(RemoteArchives, RestoreTheSameFilesWhenExtracted) {
  open();
  make_sources();
  go_round("tar.gz");
  go_round("zip");
  EXPECT_TRUE(
      page->backend.call("sftp_archive_probe_capabilities", with({})).at("canExtractTarXz").as_bool());
  EXPECT_EQ(page->backend.error_of("sftp_create_archive", creation({}, "a", "zip")),
            "Invalid input: Select at least one item to archive.");
}

TEST_F(RemoteArchives, KeepUnusualNamesApart) {
  open();
  fs::create_directory(home + "/tree");
  for (std::string name : {"a.jpg;1", "a.jpg;2", "a\nb", "ab", "back\\slash", "é"})
    std::ofstream(home + "/tree/" + name) << name;
  for (std::string format : {"zip", "tar.gz"}) {
    page->backend.call("sftp_create_archive", creation({"tree"}, "a\\b", format));
    fs::rename(home + "/a\\b." + format, home + "/a." + format);
    page->backend.call("sftp_extract_archive", extraction("a." + format));
    EXPECT_EQ(contents(home + "/tree"), contents(home + "/new/folder/tree")) << format;
    fs::remove_all(home + "/new");
  }
}

TEST_F(RemoteArchives, ReadTheNamesOfWindowsPrograms) {
  open();
  test::run_program({"/usr/bin/python3", "-c", R"(
import os, sys, zipfile
os.chdir(sys.argv[1])
with zipfile.ZipFile("a.zip", "w") as archive:
    for name in "caf\u00e9", "th?", "folder\\file":
        member = zipfile.ZipInfo(name)
        member.create_system = 0
        archive.writestr(member, "x")
with open("a.zip", "r+b") as archive:
    content = archive.read().replace(b"th?", b"th\x82")
    archive.seek(0)
    archive.write(content)
)",
                     home});
  page->backend.call("sftp_extract_archive", extraction("a.zip"));
  for (std::string name : {"caf\u00e9", "th\u00e9", "folder/file"})
    EXPECT_TRUE(fs::exists(home + "/new/folder/" + name)) << name;
}

TEST_F(RemoteArchives, KeepBackslashesInNamesWithoutASlash) {
  open();
  std::ofstream(home + "/back\\slash") << "x";
  page->backend.call("sftp_create_archive", creation({"back\\slash"}, "a", "zip"));
  page->backend.call("sftp_extract_archive", extraction("a.zip"));
  page->backend.call("local_extract_archive",
                     {{"archivePath", home + "/a.zip"}, {"destinationDir", home + "/here"}});
  for (std::string folder : {"/new/folder", "/here"}) EXPECT_TRUE(fs::exists(home + folder + "/back\\slash"));
}

TEST_F(RemoteArchives, LeaveOutSockets) {
  open();
  fs::create_directory(home + "/tree");
  std::ofstream(home + "/tree/file") << "x";
  for (auto path : {"/socket", "/tree/socket"}) mknod((home + path).c_str(), S_IFSOCK | 0666, 0);
  for (std::string format : {"zip", "tar.gz"}) {
    auto error = "Filesystem error: Only files, folders and links can be archived.";
    EXPECT_EQ(page->backend.error_of("sftp_create_archive", creation({"socket"}, "a", format)), error);
    EXPECT_EQ(page->backend.error_of("local_create_archive", creation({"socket"}, "a", format)), error);
    page->backend.call("sftp_create_archive", creation({"tree", "socket"}, "a", format));
    page->backend.call("sftp_extract_archive", extraction("a." + format));
    EXPECT_EQ(contents(home + "/new/folder").size(), 2) << "a folder and its file";
    fs::remove_all(home + "/new");
  }
}

TEST_F(RemoteArchives, OverwriteNoFileThatTheyHaveJustExtracted) {
  open();
  for (std::string archive : {"a.tar.gz", "a.zip"}) {
    test::make_archive(home + "/" + archive, {{"a/b"}, {"a//b"}});
    EXPECT_EQ(page->backend.error_of("sftp_extract_archive", extraction(archive)),
              "Filesystem error: Archive contains files whose names look the same on this disk: a/b, a//b");
    EXPECT_TRUE(fs::is_empty(home + "/new"));
  }
  std::ofstream(home + "/file") << "x";
  test::run_program({"tar", "-C", home, "-cf", home + "/a.tar", "-V", "label", "file", "file"});
  page->backend.call("sftp_extract_archive", extraction("a.tar"));
  EXPECT_EQ(contents(home + "/new/folder").size(), 1);

  fs::remove_all(home + "/new");
  fs::create_directory(home + "/tree");
  // Writes folders without a slash at the end.
  test::run_program({"perl", "-MArchive::Tar", "-e",
                     "chdir shift; Archive::Tar->create_archive('a.tar', 0, 'tree', 'file')", home});
  page->backend.call("sftp_extract_archive", extraction("a.tar"));
  EXPECT_EQ(contents(home + "/new/folder").size(), 2);
}

TEST_F(RemoteArchives, BecomeTheFolderThatHasTheirName) {
  open();
  for (auto& [members, folder_name] : test::single_folders) {
    test::make_archive(home + "/site.tar.gz", members);
    page->backend.call("sftp_extract_archive", extraction("site.tar.gz"));
    EXPECT_TRUE(fs::exists(fs::path(home) / "new/folder" / folder_name / "file")) << members[0].path;
    EXPECT_EQ(paths_in(home + "/new").size(), 1) << "something was left behind";
    fs::permissions(fs::path(home) / "new/folder" / folder_name, fs::perms::all);  // one was write-protected
    fs::remove_all(home + "/new");
  }
}

TEST_F(RemoteArchives, NameWhatCannotBeRead) {
  if (getuid() != 0) GTEST_SKIP() << "needs root, for another account";
  open(65534);
  fs::create_directories(home + "/folder/closed");
  fs::create_directory(home + "/file");
  std::ofstream(home + "/file/closed") << "x";
  for (std::string name : {"folder", "file"}) {
    fs::permissions(home + "/" + name + "/closed", fs::perms(0700));
    for (auto format : {"zip", "tar.gz"})
      EXPECT_THAT(page->backend.error_of("sftp_create_archive", creation({name}, "a", format)),
                  HasSubstr(name + "/closed"));
  }
  EXPECT_EQ(std::distance(fs::directory_iterator(home), {}), 2) << "something was left behind";
}

TEST_F(RemoteArchives, AreOnlyForThoseWhoCanReadAllOfTheirFiles) {
  if (test::PrivateHost::is_possible()) host.emplace();
  open();
  fs::create_directories(home + "/tree/closed");
  fs::permissions(home + "/tree/closed", fs::perms(0750));
  for (bool has_python : {true, false}) {
    if (!has_python && !host) break;
    if (!has_python) host->cover("/dev/null", "/usr/bin/python3");
    for (std::string format : {"zip", "tar.gz"}) {
      page->backend.call("sftp_create_archive", creation({"tree"}, "a", format));
      EXPECT_EQ(fs::status(home + "/a." + format).permissions(), fs::perms(0640));
      fs::remove(home + "/a." + format);
    }
  }
}

TEST_F(RemoteArchives, NameAMissingSourceForRootAndOtherUsers) {
  std::vector<std::optional<uid_t>> accounts{std::nullopt};
  if (getuid() == 0) accounts.push_back(65534);
  for (auto account : accounts) {
    open(account);
    for (auto format : {"zip", "tar.gz"})
      EXPECT_EQ(page->backend.error_of("sftp_create_archive", creation({"none"}, "a", format)),
                "Filesystem error: No such file or directory: none");
  }
}

TEST_F(RemoteArchives, ReportShellErrorsWithoutScriptLineNumbers) {
  open(getuid() == 0 ? std::optional<uid_t>(65534) : std::nullopt);
  auto impossible = creation({"version"}, "a", "tar.gz");
  impossible["baseDir"] = "/proc";
  EXPECT_THAT(page->backend.error_of("sftp_create_archive", impossible),
              testing::MatchesRegex("Filesystem error: [^:]*\\./\\.vostel-archive-.*"));
}

TEST_F(RemoteArchives, CanBeCreatedAsRootWithoutPython) {
  if (!test::PrivateHost::is_possible()) GTEST_SKIP() << "needs root and mounts of its own";
  host.emplace();
  host->cover("/dev/null", "/usr/bin/python3");
  host->cover("/bin/busybox", "/bin/sh");
  host->cover("/bin/busybox", "/bin/tar");
  open();
  make_sources();
  go_round("tar.gz");
}

TEST_F(RemoteArchives, LeaveOutHardLinksInSharedFoldersWhenSignedInAsRoot) {
  if (!test::PrivateHost::is_possible()) GTEST_SKIP() << "needs root and mounts of its own";
  open();
  for (auto folder : {"tree/shared", "tree/closed"}) {
    fs::create_directories(home + "/" + folder);
    std::ofstream(home + "/" + folder + "/file") << "x";
    fs::create_hard_link(home + "/" + folder + "/file", home + "/" + folder + "/twice");
  }
  fs::permissions(home + "/tree/shared", fs::perms(0777));
  for (bool has_python : {true, false}) {
    host.emplace();
    if (!has_python) host->cover("/dev/null", "/usr/bin/python3");
    page->backend.call("sftp_create_archive", creation({"tree"}, "a", "tar.gz"));
    auto listing = json::serialize(
        page->backend.call("sftp_list_archive_contents", with({{"archivePath", home + "/a.tar.gz"}})));
    EXPECT_THAT(listing, HasSubstr("tree/closed/twice"));
    EXPECT_THAT(listing, testing::Not(HasSubstr("tree/shared/twice")));
    fs::remove(home + "/a.tar.gz");
    host.reset();
  }
}

TEST_F(RemoteArchives, LeaveOutHardLinksInTheUsersFoldersWhenElevated) {
  if (!test::PrivateHost::is_possible()) GTEST_SKIP() << "needs root and mounts of its own";
  constexpr uid_t alice = 5001;
  host.emplace();
  host->add_account(alice);
  host->write("sudoers", "alice ALL=(ALL) NOPASSWD: ALL\n");
  open(alice);
  ASSERT_EQ(page->backend.call("sftp_enable_elevation", with({})).at("status"), "elevated");
  for (auto folder : {"tree/alice's", "tree/root's"}) {
    fs::create_directories(home + "/" + folder);
    for (auto file : {"once", "linked"}) std::ofstream(home + "/" + folder + "/" + file) << "x";
    fs::create_hard_link(home + "/" + folder + "/linked", home + "/" + folder + "/twice");
  }
  ASSERT_EQ(chown((home + "/tree/alice's").c_str(), alice, alice), 0);
  for (bool has_python : {true, false}) {
    if (!has_python) host->cover("/dev/null", "/usr/bin/python3");
    page->backend.call("sftp_create_archive", creation({"tree"}, "a", "tar.gz"));
    page->backend.call("sftp_extract_archive", extraction("a.tar.gz"));
    std::set<std::string> files;
    for (auto& [path, text] : contents(home + "/new/folder/tree")) files.insert(path);
    EXPECT_THAT(files, testing::ElementsAre("alice's", "alice's/once", "root's", "root's/linked",
                                            "root's/once", "root's/twice"));
    auto nothing = creation({"linked"}, "b", "tar.gz");
    nothing["baseDir"] = home + "/tree/alice's";
    EXPECT_THAT(page->backend.error_of("sftp_create_archive", nothing),
                testing::StartsWith("Filesystem error: Nothing was archived: as root, "));
    fs::remove_all(home + "/new");
    fs::remove(home + "/a.tar.gz");
  }
}

TEST_F(RemoteArchives, FailWhenTheirNameIsTakenWhilePacking) {
  if (!test::PrivateHost::is_possible()) GTEST_SKIP() << "needs root and mounts of its own";
  for (bool as_root : {false, true})
    for (std::string take : {"ln -s outside", "mkdir"}) {
      SCOPED_TRACE(take + (as_root ? " as root" : ""));
      host.emplace();
      if (as_root) host->cover("/dev/null", "/usr/bin/python3");
      open(as_root ? std::nullopt : std::optional<uid_t>(65534));
      fs::create_directory(home + "/outside");
      fs::permissions(home + "/outside", fs::perms(0777));
      std::ofstream(home + "/file") << "x";
      host->write("slow-tar",
                  "#!/bin/sh\n" + take + " '" + home + "/a.tar.gz'\nexec /bin/busybox tar \"$@\"\n", 0755);
      host->cover("/etc/slow-tar", "/usr/bin/tar");
      EXPECT_EQ(page->backend.error_of("sftp_create_archive", creation({"file"}, "a", "tar.gz")),
                "Filesystem error: Archive already exists: a.tar.gz");
      EXPECT_TRUE(fs::is_empty(home + "/a.tar.gz"));
      EXPECT_EQ(std::distance(fs::directory_iterator(home), {}), 3) << "something was left behind";
      host.reset();
    }
}

TEST_F(RemoteArchives, FailForPipesAndMissingFilesInsteadOfBlocking) {
  open();
  ASSERT_EQ(mkfifo((home + "/pipe.tar").c_str(), 0600), 0);
  std::ofstream(home + "/a.zip.zip");  // which unzip would open instead of a missing a.zip
  for (auto command : {"sftp_list_archive_contents", "sftp_extract_archive"}) {
    EXPECT_EQ(page->backend.error_of(command, extraction("pipe.tar")),
              "Filesystem error: Not a regular file: " + home + "/pipe.tar");
    EXPECT_EQ(page->backend.error_of(command, extraction("a.zip")),
              "Filesystem error: No such file or directory: " + home + "/a.zip");
  }
}

TEST_F(RemoteArchives, ListTheirMembersWithoutToolWarnings) {
  if (test::PrivateHost::is_possible()) host.emplace();
  open();
  auto list = [&](std::string archive) {
    std::string names;
    auto listing = page->backend.call("sftp_list_archive_contents", with({{"archivePath", archive}}));
    for (auto& entry : listing.as_array()) names.append(entry.at("path").as_string()) += "\n";
    return names;
  };
  auto write = [&](std::string archive, std::string content) {
    std::ofstream(home + "/" + archive) << content;
  };
  auto read = [&](std::string archive) {
    std::ifstream file(home + "/" + archive);
    return std::string(std::istreambuf_iterator(file), {});
  };

  test::make_archive(home + "/a.tar.gz", {{"/absolute"}, {"é"}});
  EXPECT_EQ(list("a.tar.gz"), "/absolute\né\n");
  test::make_archive(home + "/a.zip", {{"a  b/", AE_IFDIR}, {"a  b/c"}});
  write("program.zip", "#!/bin/sh\n" + read("a.zip"));
  write("empty.zip", "PK\5\6" + std::string(18, '\0'));
  write("broken.zip", read("a.zip").substr(0, 100));
  EXPECT_EQ(list("program.zip"), "a  b/\na  b/c\n");

  for (std::string tool : {"python", "unzip", "busybox"}) {
    if (tool != "python" && !host) break;
    if (tool == "unzip") host->cover("/dev/null", "/usr/bin/python3");
    if (tool == "busybox") host->cover("/bin/busybox", "/usr/bin/unzip");
    EXPECT_EQ(list("a.zip"), "a  b/\na  b/c\n") << tool;
    EXPECT_EQ(list("empty.zip"), "") << tool;
    for (auto command : {"sftp_list_archive_contents", "sftp_extract_archive"})
      EXPECT_THAT(page->backend.error_of(command, extraction("broken.zip")),
                  testing::AllOf(testing::StartsWith("Filesystem error: "), testing::Not(HasSubstr("a  b"))))
          << tool;
  }
}

TEST_F(RemoteArchives, AreNoLongerReadWhenListingIsStopped) {
  open(getuid() == 0 ? std::optional<uid_t>(65534) : std::nullopt);  // OpenSSH passes no signals on for root
  test::make_long_archive(home + "/a.tar.gz");
  auto archive = with({{"archivePath", home + "/a.tar.gz"}});
  auto listing = page->backend.begin("sftp_list_archive_contents", archive);
  ASSERT_TRUE(test::becomes_open(home + "/a.tar.gz", true));
  page->backend.call("archive.stop_listing", archive);
  EXPECT_EQ(page->backend.wait(listing).error().kind, ErrorKind::cancelled);
  EXPECT_TRUE(test::becomes_open(home + "/a.tar.gz", false));
}

/// Another account may have put a link into the destination's path.
TEST_F(RemoteArchives, CreateNoFoldersBehindLinksAsRoot) {
  if (getuid() != 0) GTEST_SKIP() << "needs root";
  open();
  test::make_archive(home + "/a.tar.gz", {{"file"}});
  fs::create_directory(home + "/outside");
  fs::create_directory_symlink(home + "/outside", home + "/new");
  auto deeper = extraction("a.tar.gz");
  deeper["destinationDir"] = home + "/new/folder/folder";
  EXPECT_THAT(page->backend.error_of("sftp_extract_archive", deeper), HasSubstr("replaced by a link"));
  EXPECT_TRUE(fs::is_empty(home + "/outside"));
  fs::remove(home + "/new");
  page->backend.call("sftp_extract_archive", deeper);
  EXPECT_TRUE(fs::exists(home + "/new/folder/folder/file"));
}

TEST_F(RemoteArchives, LeaveNothingBehindWhenABrokenOneIsExtracted) {
  open(getuid() == 0 ? std::optional<uid_t>(65534) : std::nullopt);
  std::vector<test::Member> members{{"closed", AE_IFDIR, "", "", 0500}, {"closed/file"}};
  // More names than fit into one command.
  for (int i = 0; i < 10'000; ++i) members.push_back({std::string(240, 'x') + std::to_string(i)});
  test::make_archive(home + "/a.tar.gz", members);
  fs::resize_file(home + "/a.tar.gz", fs::file_size(home + "/a.tar.gz") - 100);
  EXPECT_THAT(page->backend.error_of("sftp_extract_archive", extraction("a.tar.gz")), HasSubstr("nexpected"));
  EXPECT_FALSE(fs::exists(home + "/new/folder"));
}

/// Extracts all hostile archives with each tool that a host may have.
class HostileArchives : public RemoteArchives, public testing::WithParamInterface<const char*> {};

TEST_P(HostileArchives, CantWriteOutsideTheDestination) {
  std::string tool = GetParam();
  if (!test::PrivateHost::is_possible()) GTEST_SKIP() << "needs root and mounts of its own";
  host.emplace();
  if (tool == "busybox") host->cover("/bin/busybox", "/bin/tar");
  if (tool == "busybox_unzip") host->cover("/bin/busybox", "/usr/bin/unzip");
  if (tool.ends_with("unzip")) host->cover("/dev/null", "/usr/bin/python3");
  std::string file = tool == "tar" || tool == "busybox" ? "evil.tar.gz" : "evil.zip";
  open();
  fs::create_directory(home + "/outside");
  std::ofstream(home + "/outside/file") << "kept";
  auto before = contents(home + "/outside");
  for (auto& [attempt, members] : test::hostile_archives(home + "/outside")) {
    if (!test::make_archive(home + "/" + file, members)) continue;
    auto done = page->backend.wait(page->backend.begin("sftp_extract_archive", extraction(file)));
    EXPECT_EQ(contents(home + "/outside"), before) << attempt;
    EXPECT_EQ(fs::exists(home + "/new/folder"), done.has_value()) << attempt;
    if (done)
      for (auto& entry : fs::recursive_directory_iterator(home + "/new/folder")) {
        EXPECT_FALSE(entry.is_character_file()) << attempt;
        EXPECT_EQ(entry.symlink_status().permissions() & fs::perms(06000), fs::perms()) << attempt;
      }
    fs::remove_all(home + "/new");
  }
}
INSTANTIATE_TEST_SUITE_P(Tools, HostileArchives,
                         testing::Values("tar", "busybox", "unzip", "busybox_unzip", "python"),
                         [](auto& info) { return std::string(info.param); });

TEST(ArchiveProbe, DerivesCapabilitiesFromTheHostsTools) {
  using sessions::parse_archive_probe;
  auto found =
      parse_archive_probe("tar = 1 \r\ngzip=1\nzip=0\nzip=1\nunzip=01\npython=1\nuid=+7\nuid=1000\n", false);
  EXPECT_TRUE(found.can.canCreateZip && found.can.canCreateTarGz && found.can.canExtractZip);
  EXPECT_FALSE(found.can.unzip || found.can.canExtractTarXz || found.proc);
  EXPECT_EQ(found.uid, 1000);
  auto root = parse_archive_probe("tar=1\ngzip=1\nzip=1\npython=1\nuid=-1\n", true);
  EXPECT_FALSE(root.can.canCreateZip || root.can.canCreateTarGz || root.uid);
  EXPECT_TRUE(root.can.canExtractTarGz && root.can.canExtractZip);
}

}  // namespace
}  // namespace vostel
