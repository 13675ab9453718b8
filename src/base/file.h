#pragma once

#include <chrono>
#include <filesystem>
#include <optional>
#include <string>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"

namespace vostel {

namespace fs = std::filesystem;

/// Why a file couldn't be used. Only `absent` means that the file doesn't exist. A caller that treats another
/// failure as `absent` would overwrite existing data.
struct FileError {
  enum class Kind { absent, forbidden, too_large, other };
  Kind kind;
  std::string reason;  ///< the system's text, such as "Permission denied"
  operator Error() const { return {reason, reason}; }
};

inline constexpr size_t no_limit = SIZE_MAX;

/// Reads a whole file. Fails without reading if it has more than `limit` bytes, or if it is a pipe or a
/// device, which may never end.
Result<Bytes, FileError> read_file(const fs::path& path, size_t limit = no_limit);

/// The paths of a folder's entries, sorted by name; empty if the folder can't be read.
std::vector<fs::path> paths_in(const fs::path& folder);

/// Replaces a file completely, or leaves the old one unchanged: writes a new file next to it, flushes it,
/// renames it, and flushes the folder. The folder must exist. By default only the owner may read the file.
Result<void, FileError> write_file(const fs::path& path, ByteView content, unsigned mode = 0600);

/// The same without waiting for the disk. The new content may be lost if the power fails.
Result<void, FileError> write_file_unflushed(const fs::path& path, ByteView content);

/// Waits until renamed and new files have their names on the disk. Not every file system supports that.
void flush_folder(const fs::path& folder);

/// Returns the file that an interrupted call of write_file() was writing, if `left` is the unfinished file
/// that it left behind.
std::optional<fs::path> target_of_unfinished(const fs::path& left);

/// Removes the unfinished files that interrupted calls of write_file() have left in a folder. Call it only if
/// nothing else writes there.
void remove_unfinished_files(const fs::path& folder);

/// Locks a folder for one process, until the lock is destroyed or the process ends.
class FolderLock {
 public:
  /// Returns nothing if another process still holds the lock after `patience`. A process that is ending may
  /// need a moment.
  static std::optional<FolderLock> take(const fs::path& folder,
                                        std::chrono::milliseconds patience = std::chrono::seconds(12));
  FolderLock(FolderLock&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
  FolderLock& operator=(FolderLock&&) = delete;
  ~FolderLock();

 private:
  explicit FolderLock(int file) : file_(file) {}
  int file_;
};

/// Renames an unusable file to a free name next to it (`name.broken-1`, …), so that nothing overwrites it.
/// Returns the new path.
Result<fs::path, FileError> set_aside(const fs::path& path);
/// The files that set_aside() has made from this one.
std::vector<fs::path> files_set_aside(const fs::path& path);

/// Creates a folder, and its missing parents, that only the owner can access. An existing folder must belong
/// to the owner, and others must not be able to write to it.
Result<void, FileError> make_private_folder(const fs::path& path);

}  // namespace vostel
