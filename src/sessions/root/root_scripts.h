#pragma once

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

// Scripts that a host's shell runs as root, in folders that other accounts may change at the same time. What
// they print when they fail is for the user. `signed_in_as_root` decides what that advises.

/// Deletes an entry with all that is in it; links go as links.
SftpResult<std::string> delete_as_root(const std::string& path, bool signed_in_as_root);

/// Sets the nine bits of an entry's rights. `listed_uid` is the owner that the user saw.
SftpResult<std::string> chmod_as_root(const std::string& path, uint32_t mode,
                                      std::optional<uint32_t> listed_uid, bool signed_in_as_root);

/// What root says when a listed folder's path leads elsewhere by now. Scripts get it as $folder_moved.
inline constexpr std::string_view folder_moved =
    "The folder is not where it was when it was listed: something on its path was replaced by a link. List "
    "it "
    "again, then try again.";

/// An absolute path without "." and "..", split.
struct RootPath {
  std::string parent, name;
};
std::optional<RootPath> parse_root_path(std::string_view path);

/// What a host lacks, and what the user can do about it: "drop root to delete it".
std::string missing_tools(std::string_view needs, std::string_view wish, bool signed_in_as_root);

/// The beginning of every such script: goes into the folder $parent. Needs $folder_moved.
extern const std::string_view enter_folder_script;
/// Functions for those that must do without Python.
extern const std::string_view guards_script;
/// Functions for Python programs.
extern const std::string_view ownership_program;

}  // namespace vostel::sessions
