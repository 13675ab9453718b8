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
  bool wait_for_name = false;                ///< and then until the disk has the file under its name
};

/// Creates or replaces a file as a whole, or changes nothing: writes the content to the sibling, a temporary
/// file in the same folder, checks it and renames it. Overwrites an old file in place only if it is known to
/// have other names (hard links) or an owner that the new one can't have, or if it can't be replaced.
///
/// Fails for an old file that the user may not write to, even if its folder would allow replacing it. Never
/// replaces a file that was created at `path` meanwhile. Cancelling removes the sibling; a lost connection
/// may leave it behind. Returns the checksum of the file's new content.
///
/// If overwriting in place fails, the old content is written back. If that fails, too, or if there are more
/// than 5 MiB, the error says that the file may be damaged. When cancelled, it gets 5 seconds to complete.
Task<Result<crypto::Digest, PutError>> put_file(std::shared_ptr<Files> to, NewFile file,
                                                std::shared_ptr<Progress> progress);

/// Returns the permissions for the copy of a file or folder: those of its source, extended so that the owner
/// can always use it. Empty if those of the source are unknown.
std::optional<uint32_t> permissions_for_copy(const Attributes& source);

/// Returns a unique hidden path in the same folder, for a temporary file.
std::string sibling_of(std::string_view path);
bool is_sibling(std::string_view name);  ///< whether this is the name of such a temporary file
bool is_sibling_of(std::string_view name, std::string_view path);  ///< the same, for this path
/// Returns the end of an error's text if the copy has stopped while the file was overwritten in place.
std::string_view describe_damage(const Progress& progress);

}  // namespace vostel::sessions
