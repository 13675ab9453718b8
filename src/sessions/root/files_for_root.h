#pragma once

#include "sessions/files/files.h"
#include "wire/sftp/client.h"

namespace vostel::sessions {

/// Returns a host's files, with protection for root against other accounts. They could replace a folder or a
/// file by a link at any moment, so that root changes something else. So nothing is created, moved or removed
/// if the folder's path has been redirected; files are not overwritten in place; and links to files are
/// followed only if root created them.
///
/// Where another account could redirect the path between the check and the change, root works in the folder
/// itself, through HeldFolders. That needs Linux's /proc; other hosts are not protected in that moment.
/// Permissions and whole trees are changed by scripts on the host; see root_scripts.h.
std::shared_ptr<Files> files_for_root(std::shared_ptr<Files> files,
                                      std::shared_ptr<wire::sftp::Client> client);

/// Whether only root can change the entries of the folder in which this file is, and lead its path elsewhere.
/// Then root can open the file in place. `path` must be an absolute path without links.
Task<bool> only_root_changes_folder_of(std::shared_ptr<Files> files, std::string path);

}  // namespace vostel::sessions
