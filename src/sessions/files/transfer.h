#pragma once

#include <variant>

#include "sessions/files/sftp_error.h"
#include "sessions/files/transfer_records.h"

namespace vostel::sessions {

/// One run of a transfer job: its source, its target and what is known about both.
struct Transfer {
  std::shared_ptr<Files> from, to;
  TransferDirection direction;
  std::string source, target;
  std::optional<ConflictPolicy> policy;
  std::optional<Attributes> source_attributes = {};  ///< from a listing, to save a request
  bool target_is_new = false;               ///< its folder was just created, so no file can be in the way
  std::vector<std::string> leftovers = {};  ///< temporary files that earlier runs may have left
  std::string sibling = {};                 ///< see NewFile
  bool is_alone = false;                    ///< no other file will wait for the disk after this one
  /// Whether to create the target's folder if it's missing. Its disk may only have been unmounted, so the
  /// user must have asked for another try.
  bool may_restore_folder = false;
};

/// The outcomes of a run that wasn't cancelled.
struct Copied {
  std::string target;                          ///< differs from the requested one if the file was renamed
  std::optional<crypto::Digest> content = {};  ///< the checksum of the file; none for a folder
};
struct Skipped {};
struct InTheWay {
  ConflictFileInfo source, target;
};
struct Stalled {};  ///< the host stopped responding
using TransferOutcome = std::variant<Copied, Skipped, InTheWay, Stalled, SftpError>;

/// Checks the target for an existing file, applies the conflict policy and copies. Runs on a file_strand().
Task<TransferOutcome> run_transfer(Transfer transfer, std::shared_ptr<Progress> progress);

/// Creates the folder of a target, and those above it, where someone has deleted them. They get the
/// permissions of the source's folders if they have the same names. If this fails, so will the next step.
/// Returns the length of the path of the topmost folder that it has created, or 0.
Task<size_t> restore_folder(Files& from, std::string source, Files& to, std::string target);

}  // namespace vostel::sessions
