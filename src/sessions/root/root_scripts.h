#pragma once

#include "sessions/files/changes.h"

namespace vostel::sessions {

// Scripts for a host's shell to run as root, in folders that other accounts may change at the same time. When
// they fail, they print an error for the user. `signed_in_as_root` decides what it advises.

/// Deletes an entry with everything in it. Deletes links, not their targets.
SftpResult<std::string> delete_as_root(const std::string& path, bool signed_in_as_root);

/// Like `change_permissions`. `listed_uid` is the owner that the user saw.
SftpResult<std::string> chmod_as_root(const std::string& path, PermissionChange change,
                                      std::optional<uint32_t> listed_uid, bool signed_in_as_root);

/// The error when a folder's path leads elsewhere than when it was listed. Scripts get it as $folder_moved.
inline constexpr std::string_view folder_moved =
    "The folder is not where it was when it was listed: something on its path was replaced by a link. List "
    "it "
    "again, then try again.";

/// An absolute path without "." and "..", split into folder and name.
struct RootPath {
  std::string parent, name;
};
std::optional<RootPath> parse_root_path(std::string_view path);

/// Returns an error that says what the host lacks and what the user can do: "Drop root to delete it as your
/// user."
std::string missing_tools(std::string_view needs, std::string_view action, bool signed_in_as_root);

/// The beginning of every such script. Enters the folder $parent. Needs $folder_moved.
extern const std::string_view enter_folder_script;
/// Functions for scripts on hosts without Python.
extern const std::string_view guards_script;
/// Functions for Python programs.
extern const std::string_view ownership_program;

}  // namespace vostel::sessions
