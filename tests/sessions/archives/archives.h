#pragma once

#include <archive.h>
#include <archive_entry.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>

#include <fstream>
#include <map>

#include "support/sshd.h"

namespace vostel::test {

namespace fs = std::filesystem;

/// A member of a crafted archive.
struct Member {
  std::string path;
  unsigned type = AE_IFREG;
  std::string target = {};     ///< of a link
  std::string hard_link = {};  ///< the target of a hard link, which may be outside the archive
  unsigned rights = 0644;
};

/// Writes an archive without the usual safety checks. The extension decides the format. Returns false if the
/// format doesn't support one of the members.
inline bool make_archive(const fs::path& path, const std::vector<Member>& members) {
  std::unique_ptr<archive, int (*)(archive*)> writer(archive_write_new(), archive_write_free);
  if (path.extension() == ".zip") {
    archive_write_set_format_zip(writer.get());
  } else {
    archive_write_set_format_gnutar(writer.get());
    archive_write_add_filter_gzip(writer.get());
  }
  archive_write_open_filename(writer.get(), path.c_str());
  for (auto& member : members) {
    std::unique_ptr<archive_entry, void (*)(archive_entry*)> entry(archive_entry_new(), archive_entry_free);
    archive_entry_set_pathname(entry.get(), member.path.c_str());
    archive_entry_set_filetype(entry.get(), member.type);
    archive_entry_set_perm(entry.get(), member.rights);
    std::string content = member.type == AE_IFREG && member.hard_link.empty() ? "evil" : "";
    archive_entry_set_size(entry.get(), int64_t(content.size()));
    if (!member.target.empty()) archive_entry_set_symlink(entry.get(), member.target.c_str());
    if (!member.hard_link.empty()) archive_entry_set_hardlink(entry.get(), member.hard_link.c_str());
    if (member.type == AE_IFCHR) archive_entry_set_rdev(entry.get(), makedev(1, 3));
    if (archive_write_header(writer.get(), entry.get()) < ARCHIVE_WARN) return false;
    archive_write_data(writer.get(), content.data(), content.size());
  }
  if (archive_write_close(writer.get())) throw std::runtime_error("can't write a test's archive");
  return true;
}

/// Contents of an archive "site", with the folder in which its "file" is after extracting it.
inline const std::vector<std::pair<std::vector<Member>, std::string>> single_folders{
    {{{"site/file"}}, ""},
    {{{"site", AE_IFDIR, "", "", 0500}, {"site/file"}}, geteuid() == 0 ? "" : "site"},  // can't be moved
    {{{"site/file"}, {"readme"}}, "site"},
    {{{"site-1.2/file"}}, "site-1.2"},
    {{{"site/site/file"}}, "site"},
};

/// Archives that try to write to the folder `outside`, or to create something dangerous, by the kind of
/// attempt.
inline std::map<std::string, std::vector<Member>> hostile_archives(const std::string& outside) {
  return {
      {"absolute", {{outside + "/new"}}},
      {"dots", {{"../outside/new"}}},
      {"dots inside", {{"a/"}, {"a/../../outside/new"}}},
      {"through a link", {{"link", AE_IFLNK, outside}, {"link/new"}}},
      {"through a link to the folder above", {{"link", AE_IFLNK, ".."}, {"link/outside/new"}}},
      {"through two links", {{"a", AE_IFLNK, "."}, {"a/b", AE_IFLNK, outside}, {"b/new"}}},
      {"over a link", {{"link", AE_IFLNK, outside + "/file"}, {"link"}}},
      {"hard link", {{"link", AE_IFREG, "", outside + "/file"}, {"link"}}},
      {"hard link by dots", {{"link", AE_IFREG, "", "../outside/file"}, {"link"}}},
      {"hard link through a link",
       {{"link", AE_IFLNK, outside}, {"file", AE_IFREG, "", "link/file"}, {"file"}}},
      {"device", {{"null", AE_IFCHR}}},
      {"somebody's rights", {{"program", AE_IFREG, "", "", 06755}}},
  };
}

/// Writes an archive that takes long to read: a file of 16 GiB.
inline void make_long_archive(const fs::path& path) {
  run_program({"/usr/bin/python3", "-c", R"(
import gzip, sys, tarfile
member = tarfile.TarInfo("file")
member.size = 1 << 34
zeros = gzip.compress(bytes(1 << 26))
with open(sys.argv[1], "wb") as archive:
    archive.write(gzip.compress(member.tobuf()))
    for _ in range(1 << 8):
        archive.write(zeros)
)",
               path});
}

/// Waits until a program has opened this file, or until none has it open. Returns false after 5 seconds.
inline bool becomes_open(const fs::path& path, bool open) {
  auto is_open = [&] {
    std::error_code gone;
    for (auto& process : fs::directory_iterator("/proc", gone))
      for (fs::directory_iterator file(process.path() / "fd", gone), end; !gone && file != end;
           file.increment(gone))
        if (fs::read_symlink(file->path(), gone) == path) return true;
    return false;
  };
  for (int look = 0; look < 500; ++look) {
    if (is_open() == open) return true;
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  return false;
}

/// Returns the entries of a tree for comparison: permissions and content, or the target of a link, by path.
inline std::map<std::string, std::string> contents(const fs::path& root) {
  std::map<std::string, std::string> all;
  for (auto& entry : fs::recursive_directory_iterator(root)) {
    auto& text = all[entry.path().lexically_relative(root)];
    struct stat found;
    lstat(entry.path().c_str(), &found);
    text = std::to_string(found.st_mode) + " ";
    if (entry.is_symlink())
      text += fs::read_symlink(entry.path());
    else if (entry.is_regular_file())
      text.append(std::istreambuf_iterator(*std::make_unique<std::ifstream>(entry.path())), {});
  }
  return all;
}

/// Creates a folder with many small files and some unusual names.
inline void make_tree(const fs::path& root, int files) {
  for (int i = 0; i < files; ++i) {
    auto folder = root / ("folder " + std::to_string(i % 10)) / std::to_string(i % 7);
    fs::create_directories(folder);
    std::ofstream(folder / (std::to_string(i) + " é.txt"))
        << std::string(size_t(i % 100) * 20, char('a' + i % 26));
  }
  std::ofstream(root / " -rf it's *") << "odd";
  fs::create_directory(root / "empty");
  fs::create_symlink("folder 1", root / "link");
  fs::permissions(root / " -rf it's *", fs::perms(0755));
}

}  // namespace vostel::test
