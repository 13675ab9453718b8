#pragma once

#include "sessions/files/transfer_queue.h"

namespace vostel::sessions {

/// A folder that is ready to be copied: its record for pages, and its files for the queue.
struct FolderTransfer {
  TransferBatch batch;
  std::vector<QueuedFile> files;
};

struct FolderToCopy {
  std::string session_id;
  TransferDirection direction;
  std::string local_path, remote_path;
  /// Whether a link to upload, or a subfolder that can't be read or created, becomes a failed job. Otherwise
  /// it stops the whole transfer.
  bool parts_may_fail = false;
  std::shared_ptr<Files> local = {};  ///< how to access this computer's files; null for the default
  bool is_part = false;               ///< of another folder; then it must not be a link
};

/// Reads the whole source tree, then creates the folders at the destination, so that only the files remain to
/// be copied. If it fails, it has created nothing but folders. Runs on a file_strand().
///
/// Uploads copy no links. Downloads follow links to files and skip all other links.
Task<SftpResult<FolderTransfer>> prepare_folder(std::shared_ptr<Files> remote, FolderToCopy folder);

/// Fails for a destination with ".." in its path.
SftpResult<void> reject_parent_traversal(const std::string& destination);

}  // namespace vostel::sessions
