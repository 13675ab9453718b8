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

/// Why a file could not be used. Only `absent` means that there is no such file: whoever takes another
/// failure for it saves over what was there.
struct FileError {
  enum class Kind { absent, forbidden, too_large, other };
  Kind kind;
  std::string reason;  ///< the system's own words, as "Permission denied"
  operator Error() const { return {reason, reason}; }
};

inline constexpr size_t no_limit = SIZE_MAX;

/// Reads a whole file; more than `limit` bytes are refused before they are read, and so is what only looks
/// like a file: a pipe or a device may never end.
Result<Bytes, FileError> read_file(const fs::path& path, size_t limit = no_limit);

/// What is in a folder, by name; nothing when it can't be read.
std::vector<fs::path> paths_in(const fs::path& folder);

/// Puts a whole new file in place of the old one, or leaves the old one as it was: written beside, flushed,
/// renamed, the folder flushed. The folder must exist. Only the owner may read the file unless `mode` says
/// more.
Result<void, FileError> write_file(const fs::path& path, ByteView content, unsigned mode = 0600);

/// The same without waiting for the disk. What was written may be lost if the computer's power fails.
Result<void, FileError> write_file_unflushed(const fs::path& path, ByteView content);

/// The file that an interrupted call of write_file() was to write, by what it has left beside it. Nothing for
/// another file.
std::optional<fs::path> target_of_unfinished(const fs::path& left);

/// Removes what interrupted calls of write_file() have left in a folder. For who alone writes there.
void remove_unfinished_files(const fs::path& folder);

/// Holds a folder for one process: until it is dropped, or the process ends in whatever way.
class FolderLock {
 public:
  /// Nothing when another process holds it all this time: one that is ending takes a moment.
  static std::optional<FolderLock> take(const fs::path& folder,
                                        std::chrono::milliseconds patience = std::chrono::seconds(12));
  FolderLock(FolderLock&& other) noexcept : file_(std::exchange(other.file_, -1)) {}
  FolderLock& operator=(FolderLock&&) = delete;
  ~FolderLock();

 private:
  explicit FolderLock(int file) : file_(file) {}
  int file_;
};

/// Renames a file that can't be used to a free name beside it (`name.broken-1`, …), so that nothing saves
/// over it. Gives the new name.
Result<fs::path, FileError> set_aside(const fs::path& path);
/// What set_aside() has put beside a file.
std::vector<fs::path> files_set_aside(const fs::path& path);

/// Makes a folder, and those above it, that only the owner can enter; an existing one must be the owner's and
/// closed to writes of others.
Result<void, FileError> make_private_folder(const fs::path& path);

}  // namespace vostel
