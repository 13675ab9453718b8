#pragma once

#include <optional>

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

// For the built-in editor. Both run on a file_strand().

/// The whole text of a file of at most 5 MiB. Fails for what isn't text.
Task<SftpResult<std::string>> read_text_file(std::shared_ptr<Files> files, std::string path);

/// Permissions to give to a file that is written. Empty ones leave it to the umask, or as it was.
struct FilePermissions {
  std::optional<uint32_t> of_new, of_old;
};

/// Puts a text in the place of a file's old content, through a link to the file that it leads to. Owner and
/// permissions stay unless others are given; see put_file().
Task<SftpResult<void>> write_text_file(std::shared_ptr<Files> files, std::string path, std::string content,
                                       FilePermissions permissions = {});

}  // namespace vostel::sessions
