// Archives on this computer, through the commands that pages use.
#include <fcntl.h>
#include <sys/file.h>

#include <random>

#include "archives.h"
#include "base/descriptor.h"
#include "sessions/archives/archive_names.h"
#include "sessions/files/put_file.h"
#include "support/backend.h"
#include "support/dead_folder.h"
#include "support/must.h"

namespace vostel {
namespace {

using test::contents, test::must;
using testing::HasSubstr;

class LocalArchives : public testing::Test {
 protected:
  void create(std::string name, const char* format) {
    backend.call("local_create_archive", {{"baseDir", folder.path().string()},
                                          {"sourceNames", {"tree"}},
                                          {"outputName", name},
                                          {"format", format}});
  }
  json::object to_new_folder(std::string archive) {
    return {{"archivePath", at(archive)}, {"destinationDir", at("new/folder")}};
  }
  std::string at(const std::string& name) { return folder / name; }
  /// Whether an archive is being written: as a hidden file, or as one without a name, which is shown as "#1".
  bool is_packing() {
    std::error_code closed;
    return std::ranges::any_of(fs::directory_iterator("/proc/self/fd"), [&](auto& file) {
      auto path = fs::read_symlink(file, closed).string();
      return (path.starts_with(at("#")) || path.starts_with(at("."))) && fs::file_size(file, closed) > 0;
    });
  }

  test::Backend backend;
  test::TempFolder folder;
};

TEST_F(LocalArchives, RestoreTheSameFilesWhenExtracted) {
  test::make_tree(folder / "tree", 300);
  for (auto [format, file] : {std::pair("zip", "a.zip"), std::pair("tar.gz", "a.tar.gz")}) {
    create("a", format);
    backend.call("local_extract_archive", to_new_folder(file));
    EXPECT_EQ(contents(folder / "tree"), contents(folder / "new/folder/tree"));
    auto listing = backend.call("local_list_archive_contents", {{"archivePath", at(file)}}).as_array();
    EXPECT_EQ(listing.size(), contents(folder / "tree").size() + 1);
    EXPECT_THAT(json::serialize(listing), HasSubstr(R"({"path":"tree/ -rf it's *","isDir":false,"size":3})"));
    std::string last;
    for (auto& entry : listing) {
      auto path = std::string(entry.at("path").as_string());
      auto folder = path.substr(0, path.rfind('/', path.size() - 2) + 1);
      EXPECT_TRUE(last.starts_with(folder)) << path << " is too late for a write-protected folder";
      last = path;
    }
    EXPECT_EQ(backend.error_of("local_extract_archive", to_new_folder(file)),
              "Filesystem error: Destination already exists: " + at("new/folder"));
    fs::remove_all(folder / "new");
  }
}

TEST_F(LocalArchives, ReportADriveThatDoesNotRespond) {
  test::DeadFolder dead(folder / "dead");
  if (!dead.is_there) GTEST_SKIP() << "requires root, to mount";
  json::object pack{{"baseDir", at("dead")}, {"sourceNames", {"a"}}, {"outputName", "a"}, {"format", "zip"}};
  std::vector calls{backend.begin("local_list_archive_contents", {{"archivePath", at("dead/a.zip")}}),
                    backend.begin("local_extract_archive", to_new_folder("dead/a.zip")),
                    backend.begin("local_create_archive", pack)};
  for (auto& call : calls) EXPECT_THAT(backend.wait(call).error().text, HasSubstr("does not respond"));
}

TEST_F(LocalArchives, StopAndLeaveNothingWhenTheProgramEndsOrIsKilled) {
  std::ofstream(folder / "large").close();
  fs::resize_file(folder / "large", 1ull << 40);
  for (auto format : {"zip", "tar.gz"}) {
    auto creating = backend.begin("local_create_archive", {{"baseDir", folder.path().string()},
                                                           {"sourceNames", {"large"}},
                                                           {"outputName", "a"},
                                                           {"format", format}});
    while (!is_packing()) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_THAT(paths_in(folder.path()), testing::ElementsAre(folder / "large")) << "would stay after a kill";
    auto begin = std::chrono::steady_clock::now();
    backend.restart();
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8)) << format;
    EXPECT_THAT(paths_in(folder.path()), testing::ElementsAre(folder / "large"));
  }
}

TEST_F(LocalArchives, AreNoLongerReadWhenListingIsStopped) {
  test::make_long_archive(folder / "a.tar.gz");
  json::object archive{{"archivePath", at("a.tar.gz")}};
  auto listing = backend.begin("local_list_archive_contents", archive);
  ASSERT_TRUE(test::becomes_open(folder / "a.tar.gz", true));
  backend.call("archive.stop_listing", archive);
  EXPECT_EQ(backend.wait(listing).error().kind, ErrorKind::cancelled);
  EXPECT_TRUE(test::becomes_open(folder / "a.tar.gz", false));
}

TEST_F(LocalArchives, EscapeNamesInZipFilesThatArentText) {
  fs::create_directory(folder / "tree");
  std::ofstream(folder / "tree/caf\xc3\xa9 \xff\xc3(") << "x";
  create("a", "zip");
  backend.call("local_extract_archive", to_new_folder("a.zip"));
  EXPECT_TRUE(fs::exists(folder / "new/folder/tree/caf\xc3\xa9 \\xff\\xc3("));
}

TEST_F(LocalArchives, KeepBackslashesInNamesWithoutASlash) {
  std::ofstream(folder / "back\\slash") << "x";
  fs::create_directory(folder / "fol\\der");
  std::ofstream(folder / "fol\\der/file") << "x";
  backend.call("local_create_archive", {{"baseDir", folder.path().string()},
                                        {"sourceNames", {"back\\slash", "fol\\der"}},
                                        {"outputName", "a"},
                                        {"format", "zip"}});
  backend.call("local_extract_archive", to_new_folder("a.zip"));
  for (auto name : {"back\\slash", "fol\\der/file"}) EXPECT_TRUE(fs::exists(folder / "new/folder" / name));
}

TEST_F(LocalArchives, LoseNoFileWhoseNameDiffersOnlyInHowAccentsAreStored) {
  test::run_program({"/usr/bin/python3", "-c", R"(
import os, sys, tarfile, zipfile
os.chdir(sys.argv[1])
with zipfile.ZipFile("a.zip", "w") as zip, tarfile.open("a.tar", "w", format=tarfile.PAX_FORMAT) as tar:
    for name in "caf\u00e9", "cafe\u0301", "\U0001f600":
        open(name, "w").write(name)
        zip.write(name)
        tar.add(name)
        os.remove(name)
)",
                     folder.path()});
  backend.call("local_extract_archive", to_new_folder("a.tar"));
  for (std::string name : {"caf\u00e9", "cafe\u0301", "\U0001f600"})
    EXPECT_EQ(test::contents(folder / "new/folder").at(name).substr(6), name);
  fs::remove_all(folder / "new");
  EXPECT_EQ(backend.error_of("local_extract_archive", to_new_folder("a.zip")),
            "Filesystem error: Archive contains files whose names look the same on this disk: caf\u00e9");
  EXPECT_FALSE(fs::exists(folder / "new/folder"));
}

TEST_F(LocalArchives, AreNotExtractedIfTheyAreDamaged) {
  fs::create_directory(folder / "tree");
  std::mt19937 random;
  std::ofstream file(folder / "tree/photo");
  for (int i = 0; i < 100'000; ++i) file << char(random());
  file.close();
  for (auto [format, name] : {std::pair("zip", "a.zip"), std::pair("tar.gz", "a.tar.gz")}) {
    create("a", format);
    auto bytes = must(read_file(folder / name));
    bytes[bytes.size() / 2] ^= 1;
    must(write_file(folder / name, bytes));
    backend.error_of("local_extract_archive", to_new_folder(name));
    EXPECT_TRUE(paths_in(folder / "new").empty()) << name;
  }
}

TEST_F(LocalArchives, LeaveOutPipesAndWhatIsLinkedToThem) {
  test::make_archive(folder / "a.tar.gz", {{"pipe", AE_IFIFO}, {"same", AE_IFREG, "", "pipe"}, {"file"}});
  backend.call("local_extract_archive", to_new_folder("a.tar.gz"));
  EXPECT_THAT(paths_in(folder / "new/folder"), testing::ElementsAre(folder / "new/folder/file"));
}

TEST_F(LocalArchives, RemoveWhatAKilledProgramHasExtractedForTheSameFolder) {
  test::make_archive(folder / "a.tar.gz", {{"file"}});
  auto of_killed = sessions::sibling_of(at("new/folder")),
       of_running = sessions::sibling_of(at("new/folder"));
  fs::create_directories(of_killed + "/part");
  fs::create_directories(of_running);
  Descriptor running(open(of_running.c_str(), O_RDONLY));
  flock(running, LOCK_EX);
  backend.call("local_extract_archive", to_new_folder("a.tar.gz"));
  EXPECT_THAT(paths_in(folder / "new"), testing::UnorderedElementsAre(of_running, at("new/folder")));
}

TEST_F(LocalArchives, FailWhenAFileIsTruncatedWhilePacking) {
  fs::create_directory(folder / "tree");
  std::string text(40'000'000, ' ');
  for (size_t i = 0; i < text.size(); ++i) text[i] = char(i * i >> 7);
  std::ofstream(folder / "tree/file") << text;
  auto packing = backend.begin("local_create_archive", {{"baseDir", folder.path().string()},
                                                        {"sourceNames", {"tree"}},
                                                        {"outputName", "a"},
                                                        {"format", "tar.gz"}});
  while (!is_packing()) std::this_thread::yield();
  fs::resize_file(folder / "tree/file", 10);
  EXPECT_EQ(backend.wait(packing).error().text,
            "Filesystem error: The file became shorter while it was being archived: tree/file");
  EXPECT_FALSE(fs::exists(folder / "a.tar.gz"));
}

TEST_F(LocalArchives, AreOnlyForThoseWhoCanReadAllOfTheirFiles) {
  test::make_tree(folder / "tree", 1);
  create("open", "zip");
  fs::permissions(folder / "tree/empty", fs::perms(0700));
  create("closed", "zip");
  EXPECT_EQ(fs::status(folder / "open.zip").permissions(), fs::perms(0644));
  EXPECT_EQ(fs::status(folder / "closed.zip").permissions(), fs::perms(0600));
}

TEST_F(LocalArchives, OverwriteNoFileThatTheyHaveJustExtracted) {
  // As on a disk that doesn't tell the names apart.
  test::make_archive(folder / "a.tar.gz", {{"a/b"}, {"a//b"}});
  EXPECT_EQ(backend.error_of("local_extract_archive", to_new_folder("a.tar.gz")),
            "Filesystem error: Archive contains files whose names look the same on this disk: a/b, a//b");
  EXPECT_TRUE(fs::is_empty(folder / "new"));
  for (std::string archive : {"a.tar.gz", "a.zip"}) {
    test::make_archive(folder / archive, {{"a", AE_IFREG, "", "", 0600}, {"b"}, {"a"}});  // as tar -r does
    backend.call("local_extract_archive", to_new_folder(archive));
    EXPECT_EQ(contents(folder / "new/folder").size(), 2);
    fs::remove_all(folder / "new");
  }
}

TEST_F(LocalArchives, BecomeTheFolderThatHasTheirName) {
  for (auto& [members, folder_name] : test::single_folders) {
    test::make_archive(folder / "site.tar.gz", members);
    backend.call("local_extract_archive", to_new_folder("site.tar.gz"));
    EXPECT_TRUE(fs::exists(folder / "new/folder" / folder_name / "file")) << members[0].path;
    EXPECT_EQ(paths_in(folder / "new").size(), 1) << "something was left behind";
    fs::permissions(folder / "new/folder" / folder_name, fs::perms::all);  // one was write-protected
    fs::remove_all(folder / "new");
  }
}

TEST_F(LocalArchives, OverwriteNothingAndLeaveNothingWhenCreatingFails) {
  test::make_tree(folder / "tree", 1);
  std::ofstream(folder / "a.zip") << "mine";
  EXPECT_EQ(backend.error_of("local_create_archive", {{"baseDir", folder.path().string()},
                                                      {"sourceNames", {"tree"}},
                                                      {"outputName", "a.zip"},
                                                      {"format", "zip"}}),
            "Filesystem error: Archive already exists: a.zip");
  EXPECT_THAT(backend.error_of("local_create_archive", {{"baseDir", folder.path().string()},
                                                        {"sourceNames", {"tree", "none"}},
                                                        {"outputName", "b"},
                                                        {"format", "zip"}}),
              HasSubstr("No such file or directory"));
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path()), {}), 2) << "something was left behind";
}

TEST_F(LocalArchives, NeverWriteOutsideTheDestination) {
  fs::create_directory(folder / "outside");
  std::ofstream(folder / "outside/file") << "kept";
  auto before = contents(folder / "outside");
  for (auto& [attempt, members] : test::hostile_archives(at("outside")))
    for (auto file : {"evil.tar.gz", "evil.zip"}) {
      if (!test::make_archive(folder / file, members)) continue;
      auto done = backend.wait(backend.begin("local_extract_archive", to_new_folder(file)));
      EXPECT_EQ(contents(folder / "outside"), before) << attempt << " in " << file;
      EXPECT_EQ(fs::exists(folder / "new/folder"), done.has_value()) << attempt;
      if (done)
        for (auto& entry : fs::recursive_directory_iterator(folder / "new/folder")) {
          EXPECT_FALSE(entry.is_character_file()) << attempt;
          EXPECT_EQ(entry.symlink_status().permissions() & fs::perms(06000), fs::perms()) << attempt;
        }
      fs::remove_all(folder / "new");
    }
}

TEST(ArchiveNames, AreCheckedAndDetermineTheKind) {
  using sessions::archive_kind, sessions::validate_archive_name, sessions::ArchiveFormat;
  EXPECT_EQ(archive_kind("/a/B.TGZ/").value().name, "tgz");
  EXPECT_EQ(archive_kind("x.tar.bz2").value().name, "tar.bz2");
  EXPECT_EQ(archive_kind("/a/X.Rar").error().message, "Unsupported archive type: X.Rar");
  EXPECT_EQ(archive_kind("/").error().message, "Archive path must reference a file.");

  EXPECT_EQ(validate_archive_name(ArchiveFormat::zip, "A.ZIP").value(), "A.ZIP");
  EXPECT_EQ(validate_archive_name(ArchiveFormat::zip, " a ").value(), " a .zip");
  EXPECT_EQ(validate_archive_name(ArchiveFormat::tar_gz, "a.tar").value(), "a.tar.tar.gz");
  EXPECT_EQ(validate_archive_name(ArchiveFormat::zip, "a\\b").value(), "a\\b.zip");
  for (auto name : {"", " ", ".", "..", "a/b"})
    EXPECT_FALSE(validate_archive_name(ArchiveFormat::zip, name)) << name;
}

}  // namespace
}  // namespace vostel
