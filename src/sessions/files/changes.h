#pragma once

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

// The user's changes to the entries of a folder. All run on a file_strand().

Task<SftpResult<void>> make_folder(std::shared_ptr<Files> files, std::string path);
/// Creates an empty file. Fails if the path exists.
Task<SftpResult<void>> create_file(std::shared_ptr<Files> files, std::string path);
/// Whether nothing but `from` itself can be in the way of `to`: a disk that ignores case takes them for the
/// same.
Task<bool> changes_only_case(Files& files, const std::string& from, const std::string& to);
Task<SftpResult<void>> rename_entry(std::shared_ptr<Files> files, std::string from, std::string to);

/// A change of read, write and execute permissions.
struct PermissionChange {
  uint32_t mode = 0;
  /// Which of them change. The others stay as they are.
  uint32_t mask = 0777;
};
/// Folders keep their other bits, such as set-group-ID, and files lose them.
Task<SftpResult<void>> change_permissions(std::shared_ptr<Files> files, std::string path,
                                          PermissionChange change);

/// Fails for an empty path, for the root folder and for paths with "." or ".." in them.
SftpResult<void> check_deletable(const std::string& path);
/// Deletes a file, or a folder with everything in it. Deletes links, not their targets.
Task<SftpResult<void>> delete_entry(std::shared_ptr<Files> files, std::string path);

}  // namespace vostel::sessions
