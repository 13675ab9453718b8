#pragma once

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

// What users do to the entries of a folder. All run on a file_strand().

Task<SftpResult<void>> make_folder(std::shared_ptr<Files> files, std::string path);
/// Makes an empty file where there is none.
Task<SftpResult<void>> create_file(std::shared_ptr<Files> files, std::string path);
Task<SftpResult<void>> rename_entry(std::shared_ptr<Files> files, std::string from, std::string to);

/// Sets who may read, write and execute; the other bits go.
Task<SftpResult<void>> change_permissions(std::shared_ptr<Files> files, std::string path, uint32_t mode);

/// Fails for what nobody means to delete.
SftpResult<void> check_deletable(const std::string& path);
/// Deletes a file or a folder with all that is in it; links go as links.
Task<SftpResult<void>> delete_entry(std::shared_ptr<Files> files, std::string path);

}  // namespace vostel::sessions
