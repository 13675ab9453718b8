#pragma once

#include "sessions/files/files.h"
#include "wire/sftp/client.h"

namespace vostel::sessions {

/// A host's files as root works with them. Other accounts may change folders meanwhile, and put a link where
/// a folder or a file was, to have root change something else. So nothing is made, moved or removed unless
/// the folder's path still leads where it says; no file is written over in place; and links to files are
/// followed only where root has made them.
///
/// Where others could change a folder's path between that look and the change, root works in the folder
/// itself, through HeldFolders. Hosts without Linux's /proc have none, and there that moment remains. Rights
/// and whole trees are not changed here but by scripts on the host; see root_scripts.h.
std::shared_ptr<Files> files_for_root(std::shared_ptr<Files> files,
                                      std::shared_ptr<wire::sftp::Client> client);

}  // namespace vostel::sessions
