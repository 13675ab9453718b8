/*
 * Carries out file operations with direct calls to the system and turns `errno` into a
 * `FileFailure`. Apart from real_path() and flush(), operations on a path first go through
 * place(), which refuses them after stop() and, below `root_`, opens the parent folders one by one
 * without following links. read() gives out a `LocalSource`, while create() and overwrite() give
 * out a `LocalSink`; both work on an open descriptor and no longer need the path. They share the
 * counter `calls_` with their `LocalFiles`, and stuck() watches it to notice a drive that no
 * longer responds.
 */
#include "sessions/files/local_files.h"

#include <dirent.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <boost/asio/strand.hpp>
#include <cstring>
#include <set>
#include <unordered_map>

#include "rt/file_threads.h"
#include "sessions/files/names.h"

namespace vostel::sessions {
namespace {

// The default argument reads `errno` where failed() is called, so nothing that may change it can
// come between the failing call and this one. Errors outside the table become Kind::other.
std::unexpected<FileFailure> failed(int error = errno) {
  using Kind = FileFailure::Kind;
  static constexpr std::pair<int, Kind> kinds[] = {
      {ENOENT, Kind::absent},    {EACCES, Kind::refused},  {EPERM, Kind::refused},
      {EBUSY, Kind::refused},  // a mount point: the file can be overwritten but not replaced
      {EXDEV, Kind::other_disk}, {ENOSPC, Kind::no_space}, {EDQUOT, Kind::no_space},
  };
  auto known = std::ranges::find(kinds, error, &std::pair<int, Kind>::first);
  return std::unexpected(
      FileFailure{known == std::end(kinds) ? Kind::other : known->second, std::strerror(error)});
}

FileResult<void> done(int result) {
  if (result != 0) return failed();
  return {};
}

// Fits times into 32 bits: one before 1970 becomes 0, and one beyond 4294967295, in 2106, becomes
// that maximum.
uint32_t seconds(const timespec& time) { return uint32_t(std::clamp<int64_t>(time.tv_sec, 0, UINT32_MAX)); }

// `permissions` holds the whole `st_mode`, including the file type, so code that sets permissions
// masks them with 07777.
Attributes attributes_of(const struct stat& status) {
  return {.size = uint64_t(status.st_size),
          .owner = Attributes::Owner{status.st_uid, status.st_gid},
          .permissions = status.st_mode,
          .times = Attributes::Times{seconds(status.st_atim), seconds(status.st_mtim)}};
}

/// Looks up the names of accounts, each only once.
class Accounts {
 public:
  std::optional<std::string> name(uid_t uid) {
    auto [place, is_new] = names_.try_emplace(uid);
    // A failed lookup is remembered too, as null: a thousand files of a deleted account cost one
    // lookup.
    if (is_new) place->second = look_up(uid);
    return place->second;
  }

 private:
  static std::optional<std::string> look_up(uid_t uid) {
    passwd account, *found = nullptr;
    std::array<char, 16 * 1024> buffer;
    if (getpwuid_r(uid, &account, buffer.data(), buffer.size(), &found) != 0 || !found) return std::nullopt;
    return found->pw_name;
  }
  std::unordered_map<uid_t, std::optional<std::string>> names_;
};

/// Counts the calls to the system; see LocalFiles::stuck().
using Calls = std::shared_ptr<std::atomic<uint64_t>>;

class LocalSource final : public Source {
 public:
  LocalSource(Descriptor file, const struct stat& status, Calls calls)
      : file_(std::move(file)), first_(attributes_of(status)), calls_(std::move(calls)) {}

  // Returns 0 at the end of the file. A call that a signal interrupted is repeated.
  Task<FileResult<size_t>> read(std::span<uint8_t> into) override {
    ++*calls_;
    ssize_t count;
    do count = ::read(file_, into.data(), into.size());
    while (count < 0 && errno == EINTR);
    if (count < 0) co_return failed();
    co_return size_t(count);
  }

  Task<Change> change() override {
    struct stat status;
    // If the status can't be read, the file counts as unchanged.
    co_return ::fstat(file_, &status) == 0 ? change_between(first_, attributes_of(status)) : Change::none;
  }

  Task<bool> has(uint64_t offset, ByteView bytes) override {
    ++*calls_;
    Bytes now(bytes.size());
    // pread() leaves the position of read() alone. If the file ends too early, the count is short
    // and the answer false.
    ssize_t count = ::pread(file_, now.data(), now.size(), off_t(offset));
    co_return count == ssize_t(now.size()) && std::ranges::equal(now, bytes);
  }

 private:
  Descriptor file_;
  Attributes first_;
  Calls calls_;
};

class LocalSink final : public Sink {
 public:
  LocalSink(Descriptor file, Calls calls) : file_(std::move(file)), calls_(std::move(calls)) {}

  Task<FileResult<void>> write(ByteView bytes) override {
    // write() may take less than it is given: if it takes 6 of 10 bytes, the next round offers the
    // other 4.
    while (!bytes.empty()) {
      ++*calls_;
      ssize_t written = ::write(file_, bytes.data(), bytes.size());
      if (written < 0 && errno == EINTR) continue;
      if (written < 0) co_return failed();
      bytes = bytes.subspan(size_t(written));
      waiting_ += size_t(written);
    }
    if (waiting_ >= most_waiting) begin_to_store();
    co_return FileResult<void>();
  }

  Task<FileResult<void>> set_attributes(Attributes changes) override {
    // The owner comes first because fchown() can clear the set-user-ID and set-group-ID bits,
    // which fchmod() then sets again. If the owner can't be changed, the permissions stay as they
    // are.
    if (changes.owner) {
      auto given = done(::fchown(file_, changes.owner->uid, changes.owner->gid));
      if (!given) co_return given;
    }
    if (changes.permissions) co_return done(::fchmod(file_, *changes.permissions & 07777));
    co_return FileResult<void>();
  }

  Task<FileResult<void>> flush() override {
    ++*calls_;
    // Cuts off what is left of a longer old file: after 60 bytes written over 100, `end` is 60 and
    // the last 40 go. Call this after the last write, since the position is then at the old end,
    // 100.
    off_t end = ::lseek(file_, 0, SEEK_CUR);
    if (::lseek(file_, 0, SEEK_END) > end) CO_TRY(done(::ftruncate(file_, end)));
    co_return flushed(::fdatasync(file_));
  }

  /// No check is needed: the system reports every byte that it couldn't write.
  Task<FileResult<bool>> holds(crypto::Digest, Progress&) override { co_return true; }

  Task<FileResult<void>> close() override {
    begin_to_store();
    // Some file systems, such as NFS, may report a failed write only on closing.
    co_return done(file_.close());
  }

 private:
  /// Lets the system write to the disk what it would hold back for up to half a minute. A slow disk then has
  /// little left to do at the end, and a power cut hardly ever leaves an empty file.
  void begin_to_store() {
    ++*calls_;
    ::sync_file_range(file_, 0, 0, SYNC_FILE_RANGE_WRITE);
    waiting_ = 0;
  }

  // With writes of 1 MiB, every eighth one starts storing.
  static constexpr size_t most_waiting = 8 * 1024 * 1024;
  size_t waiting_ = 0;
  Descriptor file_;
  Calls calls_;
};

}  // namespace

FileResult<void> flushed(int result) {
  // `errno` only matters if the call failed: EINVAL from fdatasync() then counts as success, but
  // EIO stays an error.
  bool is_unsupported = errno == EINVAL || errno == ENOSYS || errno == EOPNOTSUPP;
  return result != 0 && is_unsupported ? FileResult<void>() : done(result);
}

// Tries three ways. Where RENAME_NOREPLACE is unknown, a second hard link also fails if the name
// is taken, and the old name is then removed. Folders and some file systems allow no hard links,
// so the last way looks for the name first and then renames. Callers find the reason for -1 in
// `errno`, hence the EEXIST set by hand.
int rename_to_free_name(int from_folder, const char* from, int to_folder, const char* to) {
  if (::renameat2(from_folder, from, to_folder, to, RENAME_NOREPLACE) == 0) return 0;
  if (errno != EINVAL && errno != ENOSYS) return -1;
  if (::linkat(from_folder, from, to_folder, to, 0) == 0) return ::unlinkat(from_folder, from, 0);
  if (errno == EEXIST) return -1;
  struct stat taken;
  if (::fstatat(to_folder, to, &taken, AT_SYMLINK_NOFOLLOW) == 0) {
    errno = EEXIST;
    return -1;
  }
  return ::renameat(from_folder, from, to_folder, to);
}

rt::Executor file_strand() { return rt::new_file_strand(); }

// place() expects a slash right after `root_`, so "/a/b/" is kept as "/a/b".
LocalFiles::LocalFiles(std::string root) : root_(std::move(root)) {
  while (root_.ends_with('/')) root_.pop_back();
}

Task<> LocalFiles::stuck(std::chrono::steady_clock::duration limit) const {
  auto calls = calls_;
  // The start value differs from any real count, so at least one `limit` passes. Ends once the
  // count stays the same over a whole interval: with 5 seconds, a call that begins at second 1 and
  // hangs is noticed at second 10. The copied pointer keeps the counter alive without this object.
  for (uint64_t seen = UINT64_MAX; seen != *calls;) {
    seen = *calls;
    co_await rt::sleep_for(limit);
  }
}

// Without an open folder, `name` is the full path, which the system resolves as usual from
// AT_FDCWD.
int LocalFiles::FolderEntry::folder() const { return opened < 0 ? AT_FDCWD : int(opened); }

// With the root "/data/in", "/data/in/a/b" opens "/data/in", then "a" in it, and returns that
// folder with the name "b". As each step starts from an open descriptor, swapping a parent for a
// link meanwhile can't redirect it. The last name isn't opened, so callers decide about links
// there. The root itself and "/data/input" aren't below the root and come back as full paths.
FileResult<LocalFiles::FolderEntry> LocalFiles::place(std::string_view path) const {
  path = without_slashes(path);
  ++*calls_;
  if (stopped_) return other_failure("Stopped");
  bool is_below = !root_.empty() && path.starts_with(root_) && path.substr(root_.size()).starts_with('/');
  if (!is_below) return FolderEntry{Descriptor(-1), std::string(path)};

  auto rest = path.substr(root_.size() + 1);
  std::string walked = root_;
  Descriptor folder(::open(root_.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  while (folder >= 0) {
    std::string name(rest.substr(0, rest.find('/')));
    if (name.size() == rest.size()) return FolderEntry{std::move(folder), std::move(name)};
    rest.remove_prefix(name.size() + 1);
    // Skips doubled slashes, as in "a//b".
    if (name.empty()) continue;
    walked += "/" + name;
    folder = Descriptor(::openat(folder, name.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  }
  // Saved before lstat() can change it. A link and a plain file both fail here with ENOTDIR, so
  // lstat() finds out which it was.
  int error = errno;
  struct stat status;
  if (::lstat(walked.c_str(), &status) == 0 && S_ISLNK(status.st_mode))
    return other_failure("Refusing to download through a symbolic link: " + walked);
  return failed(error);
}

FileResult<Attributes> LocalFiles::look(const std::string& path, int flags) const {
  auto entry = TRY(place(path));
  struct stat status;
  if (::fstatat(entry.folder(), entry.name.c_str(), &status, flags) != 0) return failed();
  return attributes_of(status);
}

Task<FileResult<Attributes>> LocalFiles::stat(std::string path) { co_return look(path, 0); }

Task<FileResult<Attributes>> LocalFiles::lstat(std::string path) {
  co_return look(path, AT_SYMLINK_NOFOLLOW);
}

Task<FileResult<void>> LocalFiles::set_attributes(std::string path, Attributes changes) {
  auto entry = CO_TRY(place(path));
  if (changes.permissions)
    co_return done(::fchmodat(entry.folder(), entry.name.c_str(), *changes.permissions & 07777, 0));
  co_return FileResult<void>();
}

Task<FileResult<std::string>> LocalFiles::real_path(std::string path) {
  std::unique_ptr<char, decltype(&free)> real(::realpath(path.c_str(), nullptr), free);
  if (!real) co_return failed();
  co_return std::string(real.get());
}

Task<FileResult<std::string>> LocalFiles::read_link(std::string path) {
  auto entry = CO_TRY(place(path));
  std::string target(PATH_MAX, '\0');
  ssize_t size = ::readlinkat(entry.folder(), entry.name.c_str(), target.data(), target.size());
  if (size < 0) co_return failed();
  // readlinkat() adds no zero at the end, so its result is the only sign of the length.
  target.resize(size_t(size));
  co_return target;
}

Task<FileResult<std::vector<Entry>>> LocalFiles::list(std::string folder) {
  auto place = CO_TRY(this->place(folder));
  // place() leaves the last name unopened and returns the root as a full path, so both still need
  // protection from links here.
  int follow = !root_.empty() && folder.starts_with(root_) ? O_NOFOLLOW : 0;
  int file = ::openat(place.folder(), place.name.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | follow);
  if (file < 0) co_return failed();
  std::unique_ptr<DIR, decltype(&closedir)> opened(::fdopendir(file), closedir);
  std::vector<Entry> entries;
  Accounts accounts;
  while (true) {
    ++*calls_;
    // readdir() returns null both at the end and on failure; only `errno` tells them apart.
    errno = 0;
    dirent* next = ::readdir(opened.get());
    if (!next && errno != 0) co_return failed();
    if (!next) break;
    std::string_view name = next->d_name;
    if (name == "." || name == "..") continue;
    struct stat status;
    Entry entry{std::string(name), {}};
    if (::fstatat(::dirfd(opened.get()), next->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0) {
      entry.attributes = attributes_of(status);
      entry.owner = accounts.name(status.st_uid);
    } else if (errno == ENOENT) {
      continue;  // removed since it was listed
    }
    // An entry whose attributes can't be read for another reason is still listed, without them.
    entries.push_back(std::move(entry));
  }
  co_return entries;
}

Task<FileResult<void>> LocalFiles::make_folder(std::string path, Attributes attributes) {
  auto entry = CO_TRY(place(path));
  // The process's umask takes away further bits: 0777 becomes 0755 with a umask of 022.
  co_return done(::mkdirat(entry.folder(), entry.name.c_str(), attributes.permissions.value_or(0777) & 0777));
}

Task<FileResult<void>> LocalFiles::remove_folder(std::string path) {
  auto entry = CO_TRY(place(path));
  co_return done(::unlinkat(entry.folder(), entry.name.c_str(), AT_REMOVEDIR));
}

Task<FileResult<void>> LocalFiles::remove(std::string path) {
  auto entry = CO_TRY(place(path));
  co_return done(::unlinkat(entry.folder(), entry.name.c_str(), 0));
}

void LocalFiles::discard(const std::string& path) {
  if (auto entry = place(path)) ::unlinkat(entry->folder(), entry->name.c_str(), 0);
}

Task<FileResult<void>> LocalFiles::rename(std::string from, std::string to) {
  auto old_entry = CO_TRY(place(from)), new_entry = CO_TRY(place(to));
  co_return done(rename_to_free_name(old_entry.folder(), old_entry.name.c_str(), new_entry.folder(),
                                     new_entry.name.c_str()));
}

Task<FileResult<void>> LocalFiles::replace(std::string from, std::string to) {
  auto old_entry = CO_TRY(place(from)), new_entry = CO_TRY(place(to));
  co_return done(
      ::renameat(old_entry.folder(), old_entry.name.c_str(), new_entry.folder(), new_entry.name.c_str()));
}

// A single file is flushed by itself, then its folder, which holds its name. For several, syncfs()
// runs once per disk: 500 files in 3 folders of one disk open 3 folders but cause one syncfs().
Task<FileResult<void>> LocalFiles::flush(std::vector<std::string> paths) {
  bool is_alone = paths.size() == 1;  // then it needn't wait for all that other programs write to the disk
  if (is_alone) {
    ++*calls_;
    Descriptor file(::open(paths[0].c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    if (file >= 0) CO_TRY(flushed(::fdatasync(file)));
  }
  std::set<std::string> folders;
  std::set<dev_t> disks;
  for (auto& path : paths) {
    auto [folder, is_new] = folders.insert(path.substr(0, name_begins(path)));
    if (!is_new) continue;
    ++*calls_;
    Descriptor opened(::open(folder->c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct stat status;
    if (opened < 0 || ::fstat(opened, &status) != 0) continue;  // deleted meanwhile
    if (disks.insert(status.st_dev).second) CO_TRY(flushed(is_alone ? ::fsync(opened) : ::syncfs(opened)));
  }
  // No folder could be opened. EACCES is no failure, since a folder may allow new files without
  // letting its list be read.
  if (disks.empty() && errno != EACCES) co_return failed();  // the disk was removed
  co_return FileResult<void>();
}

Task<FileResult<std::unique_ptr<Source>>> LocalFiles::read(std::string path, std::optional<uint64_t>) {
  auto entry = CO_TRY(place(path));
  // Without O_NONBLOCK, opening a pipe without a writer would block the thread.
  Descriptor file(::openat(entry.folder(), entry.name.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
  struct stat status;
  if (file < 0 || ::fstat(file, &status) != 0) co_return failed();
  // Folders, pipes and devices can be opened for reading too, so the type must be checked.
  if (!S_ISREG(status.st_mode)) co_return other_failure(not_a_file);
  co_return std::make_unique<LocalSource>(std::move(file), status, calls_);
}

// O_NONBLOCK makes opening a pipe without a reader fail instead of blocking the thread, and
// O_NOFOLLOW refuses a link as the last name. `mode` only matters with O_CREAT.
FileResult<std::unique_ptr<Sink>> LocalFiles::open_sink(const std::string& path, int flags, unsigned mode) {
  auto entry = TRY(place(path));
  flags |= O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
  Descriptor file(::openat(entry.folder(), entry.name.c_str(), flags, mode));
  if (file < 0) return failed();
  return std::make_unique<LocalSink>(std::move(file), calls_);
}

Task<FileResult<std::unique_ptr<Sink>>> LocalFiles::create(std::string path, Attributes attributes,
                                                           std::optional<uint64_t>) {
  co_return open_sink(path, O_CREAT | O_EXCL, attributes.permissions.value_or(0666) & 0777);
}

Task<FileResult<void>> LocalFiles::check_writable(std::string path) {
  // Without O_TRUNC, opening and closing the file leaves its content alone.
  CO_TRY(open_sink(path, 0, 0));
  co_return FileResult<void>();
}

// Returns true, with nothing copied, if `from` has more hard links: replacing it would leave the
// old content under its other names. Otherwise copies what extended attributes it can and ignores
// failures, also when a file can't be opened.
Task<FileResult<bool>> LocalFiles::copy_attributes(std::string from, std::string to) {
  auto open = [&](const std::string& path) {
    auto entry = place(path);
    if (!entry) return Descriptor(-1);
    constexpr int flags = O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    return Descriptor(::openat(entry->folder(), entry->name.c_str(), flags));
  };
  Descriptor old_file = open(from), new_file = open(to);
  struct stat status;
  if (old_file < 0 || new_file < 0 || ::fstat(old_file, &status) != 0) co_return false;
  if (status.st_nlink > 1) co_return true;
  ::fremovexattr(new_file, "system.posix_acl_access");  // it may have the folder's default
  std::string names(XATTR_LIST_MAX, '\0'), value(XATTR_SIZE_MAX, '\0');
  ssize_t length = ::flistxattr(old_file, names.data(), names.size());
  // The names follow each other, each ended by a zero: for "user.a" and "user.b", `length` is 14
  // and `at` goes 0, 7, 14. A failed listing gives -1 and skips the loop.
  for (ssize_t at = 0; at < length; at += ssize_t(std::strlen(&names[size_t(at)])) + 1) {
    const char* name = &names[size_t(at)];
    if (std::string_view(name).starts_with("security.")) continue;  // these belong to the content
    ssize_t size = ::fgetxattr(old_file, name, value.data(), value.size());
    if (size >= 0) ::fsetxattr(new_file, name, value.data(), size_t(size), 0);
  }
  co_return false;
}

Task<FileResult<std::unique_ptr<Sink>>> LocalFiles::overwrite(std::string path, uint64_t) {
  // The old content isn't cut off on opening; LocalSink::flush() removes what remains beyond the
  // new end.
  co_return open_sink(path, 0, 0);
}

}  // namespace vostel::sessions
