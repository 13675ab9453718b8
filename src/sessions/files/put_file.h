#pragma once

#include <functional>

#include "sessions/files/files.h"

namespace vostel::sessions {

/// The step at which put_file() failed, and why. Callers add their own texts.
struct PutError {
  enum class Step { permit, open, read, create, write, flush, check, close, move_aside, place };
  Step step;
  FileFailure cause;
};

/// A file to create or to replace at `path`.
struct NewFile {
  using Open = std::function<Task<FileResult<std::unique_ptr<Source>>>()>;

  Open content;  ///< opens its content; may be called twice
  std::optional<uint64_t> size;
  std::string path;
  std::string sibling;                       ///< see sibling_of()
  std::optional<Attributes> replaces = {};   ///< the old file: the new one gets its owner and permissions
  std::optional<uint32_t> permissions = {};  ///< for a new file, before the umask; usually 0666
  bool wait_for_disk = true;                 ///< even if nothing is replaced
  bool from_host = false;                    ///< the connection may be lost while the content is read
  bool is_edited = false;                    ///< the old file with the user's changes, not another one
};

/// Creates or replaces a file as a whole, or changes nothing. Writes the content to the sibling, a temporary
/// file in the same folder, checks it and renames it. Fails for an old file that the user may not write to,
/// even if its folder would allow replacing it.
///
/// The old file is overwritten in place if it has other names, too (hard links), if the new one can't have
/// its owner and group, if an edited file might lose its access control list, if the folder allows no new
/// files, or if the old file is a mount point. If that fails, its old content is written back. If that fails,
/// too, if there are more than 5 MiB, or if someone else may have written to the file meanwhile, the error
/// says that the file may be damaged, and where the complete sibling is. To replace such a large file, new
/// content from a host is first fetched as a whole. While one copy overwrites a file, others of it wait.
///
/// Never replaces a file that was created at `path` meanwhile. Cancelling removes the sibling; but a file
/// that is half overwritten gets 5 seconds to become complete, and if that isn't enough, the sibling stays. A
/// lost connection may leave it behind, too. Returns the checksum of the file's new content.
Task<Result<crypto::Digest, PutError>> put_file(std::shared_ptr<Files> to, NewFile file,
                                                std::shared_ptr<Progress> progress);

/// Returns the permissions for the copy of a file or folder: those of its source, extended so that the owner
/// can always use it. Empty if those of the source are unknown.
std::optional<uint32_t> permissions_for_copy(const Attributes& source);

/// Returns a unique hidden path in the same folder, for a temporary file.
std::string sibling_of(std::string_view path);
bool is_sibling(std::string_view name);  ///< whether this is the name of such a temporary file
/// Returns the path at which a complete sibling is kept while the target is overwritten in place.
std::string complete_copy(std::string_view sibling);
/// Returns the end of an error's text: ". The file may be damaged. The new version is at …". Empty if the
/// copy has stopped without such a risk.
std::string describe_damage(const Progress& progress, std::string_view sibling);

}  // namespace vostel::sessions
