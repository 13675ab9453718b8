#pragma once

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

// For the built-in editor. Both run on a file_strand().

/// The whole text of a file of at most 5 MiB. Fails for what isn't text.
Task<SftpResult<std::string>> read_text_file(std::shared_ptr<Files> files, std::string path);

/// Puts a text in the place of a file's old content, through a link to the file that it leads to. Owner and
/// rights stay; see put_file(). A new file gets `permissions`, see NewFile.
Task<SftpResult<void>> write_text_file(std::shared_ptr<Files> files, std::string path, std::string content,
                                       std::optional<uint32_t> permissions = {});

}  // namespace vostel::sessions
