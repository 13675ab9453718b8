#pragma once

#include "sessions/files/transfer_queue.h"

namespace vostel::sessions {

/// A folder that is to be copied, looked through: what pages get to see of it, and its files for the queue.
struct FolderTransfer {
  TransferBatch batch;
  std::vector<QueuedFile> files;
};

// Each looks through the whole source first and then makes the folders on the other side, so that the files
// only need to be copied. When one fails, nothing was made or only folders. They run on a file_strand().

/// Refuses a tree with links in it.
Task<SftpResult<FolderTransfer>> prepare_folder_upload(std::shared_ptr<Files> remote, std::string session_id,
                                                       std::string local_root, std::string remote_root);

/// Follows links to files, and no others.
Task<SftpResult<FolderTransfer>> prepare_folder_download(std::shared_ptr<Files> remote,
                                                         std::string session_id, std::string remote_root,
                                                         std::string local_root);

/// Fails when a destination climbs out of a folder by "..".
SftpResult<void> reject_parent_traversal(const std::string& destination);

}  // namespace vostel::sessions
