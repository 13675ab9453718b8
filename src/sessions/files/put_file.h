#pragma once

#include <functional>

#include "sessions/files/files.h"

namespace vostel::sessions {

/// What didn't work while a file was put in its place. Each caller has its own words for it.
struct PutError {
  enum class Step { open, read, create, write, flush, check, close, move_aside, place };
  Step step;
  FileFailure cause;
};

/// A file that shall be at `path`.
struct NewFile {
  using Open = std::function<Task<FileResult<std::unique_ptr<Source>>>()>;

  Open content;  ///< opens what it shall hold; may be called twice
  std::optional<uint64_t> size;
  std::string path;
  std::string sibling;                       ///< see sibling_of()
  std::optional<Attributes> replaces = {};   ///< the file there now: the new one gets its owner and rights
  std::optional<uint32_t> permissions = {};  ///< of one that replaces none, before the umask; usually 0666
  bool wait_for_disk = true;                 ///< also when nothing is replaced
};

/// Puts a whole new file in its place, or leaves what was there as it was. It is written beside, under the
/// sibling's name, checked, and renamed. Where the folder allows no sibling or the old file can't be
/// replaced, as when something is mounted on it, that is written over. Then a failure leaves a part of the
/// new one, and the sibling if there is one: the error says where.
///
/// A file that turned up at `path` while there was none is never replaced. Cancelling removes the sibling;
/// only a lost connection leaves it behind. Returns the checksum of what the file holds now.
Task<Result<crypto::Digest, PutError>> put_file(std::shared_ptr<Files> to, NewFile file,
                                                std::shared_ptr<Progress> progress);

/// The permissions with which the copy of a file or folder is created: those of its source, extended so that
/// the owner can always use it. Empty where the source tells none.
std::optional<uint32_t> permissions_for_copy(const Attributes& source);

/// A hidden name beside a path that nobody else has.
std::string sibling_of(std::string_view path);
bool is_sibling(std::string_view name);  ///< whether a file may be a part of one that was never finished

}  // namespace vostel::sessions
