#pragma once

#include <functional>
#include <memory>
#include <span>

#include "crypto/hash.h"
#include "rt/task.h"
#include "sessions/files/progress.h"
#include "wire/sftp/attributes.h"

namespace vostel::sessions {

using wire::sftp::Attributes;
using wire::sftp::Entry;

/// Why something couldn't be done with a file.
struct FileFailure {
  enum class Kind {
    absent,       ///< there is no such file
    refused,      ///< the user lacks the permission
    unsupported,  ///< this server or file system can't do it at all
    too_large,    ///< a folder with too many entries to list
    timed_out,    ///< the host stopped responding
    lost,         ///< the connection to it was lost
    unexplained,  ///< a server that says no more than "Failure"
    changed,      ///< a file was changed while it was being read
    other_disk,   ///< this computer can't rename a file into a folder on another disk
    no_space,     ///< the disk or the user's quota is full
    password,     ///< sudo no longer accepts the one that the user gave
    other,
  };
  Kind kind;
  std::string reason;  ///< the system's or the server's own text

  /// Whether this is the host's answer. Otherwise it is unknown whether it has done what was asked.
  bool is_answer() const { return kind != Kind::timed_out && kind != Kind::lost; }
  /// Whether another way to do the same may work.
  bool is_refusal() const { return kind == Kind::refused || kind == Kind::unsupported; }
};
/// Fails for a reason that has no kind of its own.
inline std::unexpected<FileFailure> other_failure(std::string_view reason) {
  return std::unexpected(FileFailure{FileFailure::Kind::other, std::string(reason)});
}
template <class T>
using FileResult = std::expected<T, FileFailure>;

/// The error for everything but files: opening a pipe, for example, could block forever.
inline constexpr std::string_view not_a_file = "Not a regular file";

/// Files up to this size share a slot of the transfer queue. A larger one has a slot to itself.
inline constexpr uint64_t small_file = 2 * 1024 * 1024;

/// How a file has changed between two looks.
enum class Change {
  none,
  growth,  ///< a log has more lines, or a file was saved anew and is longer than before
  other,
};
inline Change change_between(const Attributes& first, const Attributes& last) {
  // Files that the system generates have no size.
  if (first.size.value_or(0) == 0 || !last.size) return Change::none;
  if (*last.size > *first.size) return Change::growth;
  bool is_newer = first.times && last.times && first.times->modified != last.times->modified;
  return *last.size < *first.size || is_newer ? Change::other : Change::none;
}

/// A file that is read from front to back.
class Source {
 public:
  virtual ~Source() = default;
  /// Returns the number of bytes read; 0 at the end.
  virtual Task<FileResult<size_t>> read(std::span<uint8_t> into) = 0;
  /// How the file has changed since the first read. Call this at the end. Hosts are only asked about files
  /// that are larger than 256 KiB.
  virtual Task<Change> change() { co_return Change::none; }
  /// Whether the file has these bytes there now.
  virtual Task<bool> has(uint64_t /*offset*/, ByteView /*bytes*/) { co_return true; }
};

/// A file that is written from front to back. Dropping it closes it.
class Sink {
 public:
  virtual ~Sink() = default;
  /// Accepts bytes for writing. A later call may return the error if writing them fails.
  virtual Task<FileResult<void>> write(ByteView bytes) = 0;
  /// Changes only what is set.
  virtual Task<FileResult<void>> set_attributes(Attributes changes) = 0;
  /// Returns once everything is written, and is on the disk as far as can be known.
  virtual Task<FileResult<void>> flush() = 0;
  /// Whether flush() also stores the file's new name if it's renamed before it is closed.
  virtual bool stores_name() const { return false; }
  /// Whether the file's content has this checksum.
  virtual Task<FileResult<bool>> holds(crypto::Digest sha256, Progress& progress) = 0;
  virtual Task<FileResult<void>> close() = 0;
};

/// The files of this computer or of a host. All code for files uses this interface, so that it works the same
/// in both directions.
///
/// Paths are bytes. Make every call on a file_strand(), since calls for this computer's files block.
class Files {
 public:
  virtual ~Files() = default;

  virtual Task<FileResult<Attributes>> stat(std::string path) = 0;   ///< follows links
  virtual Task<FileResult<Attributes>> lstat(std::string path) = 0;  ///< does not
  virtual Task<FileResult<void>> set_attributes(std::string path, Attributes changes) = 0;
  virtual Task<FileResult<std::string>> real_path(std::string path) = 0;
  /// Returns the target as the link names it.
  virtual Task<FileResult<std::string>> read_link(std::string path) = 0;
  /// Whether a link with these attributes may decide which file is written.
  virtual bool may_follow(const Attributes&) const { return true; }

  /// Returns all entries except "." and "..", in no particular order. Has the attributes of links, not of
  /// their targets.
  virtual Task<FileResult<std::vector<Entry>>> list(std::string folder) = 0;
  virtual Task<FileResult<void>> make_folder(std::string path, Attributes attributes) = 0;
  virtual Task<FileResult<void>> remove_folder(std::string path) = 0;

  virtual Task<FileResult<void>> remove(std::string path) = 0;
  /// Removes a file and ignores errors. For destructors.
  virtual void discard(const std::string& path) = 0;

  /// Fails if rename() would rename what the link `from` leads to, or replace `to`, as some servers do.
  virtual Task<FileResult<void>> check_rename(std::string /*from*/, std::string /*to*/) {
    co_return FileResult<void>();
  }
  /// Fails if `to` exists.
  virtual Task<FileResult<void>> rename(std::string from, std::string to) = 0;
  /// Atomically replaces the file at `to` by `from`.
  virtual Task<FileResult<void>> replace(std::string from, std::string to) = 0;
  /// Returns once the disk has these files, which were just written, under their names. For this computer's:
  /// over SFTP, only open files can be flushed.
  virtual Task<FileResult<void>> flush(std::vector<std::string> /*paths*/) { co_return FileResult<void>(); }

  /// `size` is the expected size, and may be wrong.
  virtual Task<FileResult<std::unique_ptr<Source>>> read(std::string path, std::optional<uint64_t> size) = 0;
  /// Creates a file. Fails if it exists. `size` is its expected size.
  virtual Task<FileResult<std::unique_ptr<Sink>>> create(std::string path, Attributes attributes,
                                                         std::optional<uint64_t> size) = 0;
  /// Fails if the user may not write to an existing file. Opens it for writing, and a few servers empty it
  /// then.
  virtual Task<FileResult<void>> check_writable(std::string path) = 0;
  /// Saves time if copy_attributes() will soon follow.
  virtual void expect_copying_attributes() {}
  /// Gives the new file `to` the access control list and further attributes of `from`, as far as possible.
  /// Returns whether `from` has other names, too (hard links), as far as is known. Only fails if the user can
  /// change that.
  virtual Task<FileResult<bool>> copy_attributes(std::string from, std::string to) = 0;
  /// Opens an existing file, to replace its content in place. It stays as it is until the first bytes of the
  /// new content arrive. `size` is the expected size.
  virtual Task<FileResult<std::unique_ptr<Sink>>> overwrite(std::string path, uint64_t size) = 0;
};

/// Finds the files of a session by its id.
using FilesOf = std::function<std::shared_ptr<Files>(const std::string& session_id)>;

/// Returns a new strand for work with files, which may block. Tasks on the same strand never run at the same
/// time.
rt::Executor file_strand();

}  // namespace vostel::sessions
