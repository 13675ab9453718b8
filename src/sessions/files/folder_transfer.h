#pragma once

#include "sessions/files/transfer_queue.h"

namespace vostel::sessions {

/// A folder that is to be copied, looked through: what pages get to see of it, and its files for the queue.
struct FolderTransfer {
  TransferBatch batch;
  std::vector<QueuedFile> files;
};

struct FolderToCopy {
  std::string session_id;
  TransferDirection direction;
  std::string local_path, remote_path;
  /// A folder in it that can't be read is a file of the transfer that has failed. Otherwise it stops all.
  bool parts_may_fail = false;
  std::shared_ptr<Files> local = {};  ///< this computer's files, if not all may be used
};

/// Looks through the whole source first and then makes the folders on the other side, so that the files only
/// need to be copied. When it fails, nothing was made or only folders. It runs on a file_strand().
///
/// An upload refuses a tree with links in it; a download follows links to files, and no others.
Task<SftpResult<FolderTransfer>> prepare_folder(std::shared_ptr<Files> remote, FolderToCopy folder);

/// Fails when a destination climbs out of a folder by "..".
SftpResult<void> reject_parent_traversal(const std::string& destination);

}  // namespace vostel::sessions
