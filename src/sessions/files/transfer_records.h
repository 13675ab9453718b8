#pragma once

#include "record/record.h"
#include "sessions/files/page_path.h"

// The records of transfers for pages.
namespace vostel::sessions {

enum class JobStatus { queued, running, paused, completed, failed, cancelled, conflict };
BOOST_DESCRIBE_ENUM(JobStatus, queued, running, paused, completed, failed, cancelled, conflict)

inline bool is_finished(JobStatus status) {
  return status == JobStatus::completed || status == JobStatus::failed || status == JobStatus::cancelled;
}

enum class TransferDirection { upload, download };
BOOST_DESCRIBE_ENUM(TransferDirection, upload, download)

/// What to do if the target exists.
enum class ConflictPolicy {
  overwrite,
  overwriteIfNewer,  ///< only if the source was modified later
  skip,
  rename,  ///< the new file gets another name
  ask,
};
BOOST_DESCRIBE_ENUM(ConflictPolicy, overwrite, overwriteIfNewer, skip, rename, ask)

/// One file that is copied.
struct TransferJob {
  std::string jobId, sessionId;
  TransferDirection direction;
  PagePath localPath, remotePath;
  JobStatus status = JobStatus::queued;
  std::optional<uint64_t> totalBytes;
  uint64_t transferredBytes = 0;
  std::optional<std::string> errorMessage;
  std::optional<ErrorKind> errorKind;
  std::optional<ConflictPolicy> conflictPolicy;
  std::optional<std::string> parentBatchId;
};
BOOST_DESCRIBE_STRUCT(TransferJob, (),
                      (jobId, sessionId, direction, localPath, remotePath, status, totalBytes,
                       transferredBytes, errorMessage, errorKind, conflictPolicy, parentBatchId))

/// A folder that is copied: its files are jobs that name it.
struct TransferBatch {
  std::string batchId, sessionId;
  TransferDirection direction;
  PagePath displayName, localRootPath, remoteRootPath;
  uint64_t totalFiles, totalDirectories, totalBytes;
  int64_t createdAt;
};
BOOST_DESCRIBE_STRUCT(TransferBatch, (),
                      (batchId, sessionId, direction, displayName, localRootPath, remoteRootPath, totalFiles,
                       totalDirectories, totalBytes, createdAt))

struct ConflictFileInfo {
  PagePath name, path;
  uint64_t size;
  std::optional<int64_t> modified;  ///< seconds since 1970
  bool isDir;
};
BOOST_DESCRIBE_STRUCT(ConflictFileInfo, (), (name, path, size, modified, isDir))

/// A file that would be copied, and the one that is in its way.
struct TransferConflict {
  std::string jobId;
  ConflictFileInfo source, target;
  std::optional<std::string> parentBatchId;
};
BOOST_DESCRIBE_STRUCT(TransferConflict, (), (jobId, source, target, parentBatchId))

}  // namespace vostel::sessions
