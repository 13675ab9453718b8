#pragma once

#include <optional>

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

// For the built-in editor. Both functions run on a file_strand().

/// Returns the text of a file of at most 5 MiB. Fails if it isn't text.
Task<SftpResult<std::string>> read_text_file(std::shared_ptr<Files> files, std::string path);

/// The permissions for a saved file. By default the umask decides for new files, and existing ones keep
/// theirs.
struct FilePermissions {
  std::optional<uint32_t> of_new, of_old;
};

enum class Links { follow, refuse };

/// Replaces the content of a file, or of the file that a link leads to. Keeps the owner, and the permissions
/// unless others are given; see put_file().
Task<SftpResult<void>> write_text_file(std::shared_ptr<Files> files, std::string path, std::string content,
                                       FilePermissions permissions = {}, Links links = Links::follow);

}  // namespace vostel::sessions
