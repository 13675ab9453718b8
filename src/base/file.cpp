/*
 * Reads whole files, replaces files through a temporary neighbour and a rename, locks folders and
 * moves unusable files out of the way. Both ways of writing go through put_in_place() and differ
 * in the flush function they pass and in whether the folder is flushed afterwards. The two name
 * marks connect the functions that create such files with those that look for them later, so
 * changing a mark would orphan files already on the disk. Failures of system calls are reported
 * through errno, which must be read before another call can overwrite it.
 */
#include "base/file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <thread>

#include "base/descriptor.h"
#include "base/encoding.h"
#include "base/random.h"

namespace vostel {
namespace {

// The default argument is evaluated anew at each call, so from_errno() picks up the errno of the
// system call just before it.
FileError from_errno(int error = errno) {
  auto kind = error == ENOENT                     ? FileError::Kind::absent
              : error == EACCES || error == EPERM ? FileError::Kind::forbidden
                                                  : FileError::Kind::other;
  return {kind, std::strerror(error)};
}

/// write_file() writes to a file whose name ends with this and random digits.
constexpr std::string_view unfinished = ".new-";

/// The name of a file that was set aside ends with this and a number.
constexpr std::string_view broken = ".broken-";

/// Writes a new file next to the old one, and renames it to the old one's name.
Result<void, FileError> put_in_place(const fs::path& path, ByteView content, unsigned mode,
                                     int (*flush)(int fd)) {
  fs::path beside = path;
  beside += unfinished;
  beside += to_hex(random_array<6>());
  // O_EXCL makes the call fail if the name is already taken, so two writers can't share an
  // unfinished file. The file lies in the same folder because rename() can't cross file systems.
  Descriptor file(::open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
  if (file < 0) return std::unexpected(from_errno());
  // The order protects the old file: the name changes only after the content has been written,
  // flushed and closed without an error. close() is checked too, because some file systems report
  // a failed write only there.
  if (!write_all(file, content) || flush(file) != 0 || file.close() != 0 ||
      ::rename(beside.c_str(), path.c_str()) != 0) {
    // Saved first, because unlink() may change errno.
    auto error = from_errno();
    ::unlink(beside.c_str());
    return std::unexpected(error);
  }
  return {};
}

}  // namespace

// write() may accept only a part of the bytes, so the loop continues with the rest. After a
// failure, errno still tells the reason, which put_in_place() reads, and some bytes may already
// have been written.
bool write_all(int fd, ByteView bytes) {
  while (!bytes.empty()) {
    ssize_t written = ::write(fd, bytes.data(), bytes.size());
    if (written < 0 && errno == EINTR) continue;
    if (written < 0) return false;
    bytes = bytes.subspan(static_cast<size_t>(written));
  }
  return true;
}

Result<Bytes, FileError> read_file(const fs::path& path, size_t limit) {
  Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // a pipe would wait for a writer
  struct stat status;
  if (file < 0 || ::fstat(file, &status) != 0) return std::unexpected(from_errno());
  if (S_ISDIR(status.st_mode)) return std::unexpected(from_errno(EISDIR));
  if (!S_ISREG(status.st_mode)) return std::unexpected(FileError{FileError::Kind::other, "Not a file"});

  // The size is only an estimate: files under /proc report 0, and a file may grow while it is read.
  constexpr size_t step = 64 * 1024;
  // The extra byte leaves room for the read that finds the end of the file, and shows when the
  // limit is exceeded. With a limit of 10 and a file of 50 bytes, the buffer has 11 bytes; once
  // they are filled, 11 > 10 gives too_large.
  Bytes content(std::min<size_t>(static_cast<size_t>(status.st_size), limit) + 1);
  size_t filled = 0;
  for (;;) {
    ssize_t got = ::read(file, content.data() + filled, content.size() - filled);
    if (got < 0 && errno == EINTR) continue;
    if (got < 0) return std::unexpected(from_errno());
    if (got == 0) break;
    filled += static_cast<size_t>(got);
    if (filled > limit) return std::unexpected(FileError{FileError::Kind::too_large, std::strerror(EFBIG)});
    // The buffer must never be full at the next read(): a request for 0 bytes returns 0, which
    // would look like the end of the file.
    if (filled == content.size()) content.resize(filled + step);
  }
  content.resize(filled);
  return content;
}

std::vector<fs::path> paths_in(const fs::path& folder) {
  std::vector<fs::path> paths;
  std::error_code error;
  // The overloads with an error code don't throw. An error ends the loop, and the paths found
  // until then are kept.
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    paths.push_back(entry->path());
  std::ranges::sort(paths, {}, &fs::path::native);
  return paths;
}

Result<void, FileError> write_file(const fs::path& path, ByteView content, unsigned mode) {
  TRY(put_in_place(path, content, mode, ::fsync));
  // Comes after the rename, because flushing a file doesn't flush its name in the folder. A bare
  // file name has no parent path, so the current folder is flushed.
  flush_folder(path.has_parent_path() ? path.parent_path() : ".");
  return {};
}

void flush_folder(const fs::path& folder) {
  Descriptor opened(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (opened >= 0) ::fsync(opened);
}

Result<void, FileError> write_file_unflushed(const fs::path& path, ByteView content) {
  return put_in_place(path, content, 0600, [](int) { return 0; });
}

std::optional<fs::path> target_of_unfinished(const fs::path& left) {
  auto name = left.filename().native();
  // Searches from the end, because the target's own name may contain the mark:
  // "a.new-b.new-0123456789ab" belongs to "a.new-b".
  size_t end = name.rfind(unfinished);
  if (end == name.npos) return std::nullopt;
  return left.parent_path() / name.substr(0, end);
}

void remove_unfinished_files(const fs::path& folder) {
  for (auto& path : paths_in(folder))
    if (target_of_unfinished(path)) ::unlink(path.c_str());
}

std::optional<FolderLock> FolderLock::take(const fs::path& folder, std::chrono::milliseconds patience) {
  int file = ::open((folder / "lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  // If the file can't be created, or the file system doesn't support locks, the folder counts as free.
  auto end = std::chrono::steady_clock::now() + patience;
  // Tries at least once, even if `patience` is zero, then every 20 ms until the time is up. Only
  // EWOULDBLOCK means that someone else holds the lock.
  do {
    if (file < 0 || ::flock(file, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return FolderLock(file);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  } while (std::chrono::steady_clock::now() < end);
  ::close(file);
  return std::nullopt;
}

FolderLock::~FolderLock() {
  // Closing the descriptor releases the lock; the file named "lock" stays in the folder. The value
  // is -1 after a move, or if the file couldn't be opened.
  if (file_ >= 0) ::close(file_);
}

Result<fs::path, FileError> set_aside(const fs::path& path) {
  for (int number = 1;; ++number) {
    fs::path aside = path;
    aside += broken;
    aside += std::to_string(number);
    // RENAME_NOREPLACE would do this in one step, but not every file system supports it.
    struct stat taken;
    // lstat() doesn't follow symbolic links, so even a link that leads nowhere counts as a taken
    // name. If `.broken-1` exists, the next attempt is `.broken-2`.
    if (::lstat(aside.c_str(), &taken) == 0) continue;
    if (::rename(path.c_str(), aside.c_str()) != 0) return std::unexpected(from_errno());
    return aside;
  }
}

std::vector<fs::path> files_set_aside(const fs::path& path) {
  auto files = paths_in(path.parent_path());
  auto begin = path.filename().native() + std::string(broken);
  // The order is that of the names as text, so `.broken-10` comes before `.broken-2`.
  std::erase_if(files, [&](auto& file) { return !file.filename().native().starts_with(begin); });
  return files;
}

Result<void, FileError> make_private_folder(const fs::path& path) {
  std::error_code error;
  if (path.has_parent_path()) fs::create_directories(path.parent_path(), error);
  if (error) return std::unexpected(from_errno(error.value()));
  // mkdir() sets the mode as it creates the folder, so there is no moment with wider permissions.
  // Only an existing entry goes on to the checks below.
  if (::mkdir(path.c_str(), 0700) == 0) return {};
  if (errno != EEXIST) return std::unexpected(from_errno());

  struct stat status;
  if (::lstat(path.c_str(), &status) != 0) return std::unexpected(from_errno());
  // Since lstat() describes a link itself, a symbolic link to a folder is refused. 022 are the
  // write bits of the group and of others: mode 0755 passes, 0775 doesn't.
  if (!S_ISDIR(status.st_mode) || status.st_uid != ::geteuid() || (status.st_mode & 022) != 0)
    return std::unexpected(
        FileError{FileError::Kind::forbidden, path.string() + " is not a private folder of this user"});
  return {};
}

}  // namespace vostel
