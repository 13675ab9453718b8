#pragma once

#include <variant>

#include "sessions/files/sftp_error.h"
#include "sessions/files/transfer_records.h"

namespace vostel::sessions {

/// One run of a transfer job: which file goes where, and what is known of both.
struct Transfer {
  std::shared_ptr<Files> from, to;
  TransferDirection direction;
  std::string source, target;
  std::optional<ConflictPolicy> policy;
  std::optional<Attributes> source_attributes = {};  ///< as a listing told them; saves a question
  bool target_is_new = false;               ///< its folder was just made: there is nothing to look for
  std::vector<std::string> leftovers = {};  ///< the siblings of the runs before, which may still be there
  std::string sibling = {};                 ///< see NewFile
};

/// How a run ended that nobody cancelled.
struct Copied {
  std::string target;                          ///< another than was wished when the file got a new name
  std::optional<crypto::Digest> content = {};  ///< the checksum of the file; none for a folder
};
struct Skipped {};
struct InTheWay {
  ConflictFileInfo source, target;
};
struct Stalled {};  ///< the host stopped responding
using TransferOutcome = std::variant<Copied, Skipped, InTheWay, Stalled, SftpError>;

/// Many files up to this size travel side by side; a larger one fills the line alone.
inline constexpr uint64_t small_file = 2 * 1024 * 1024;

/// Looks what is in the way, decides by the policy, and copies. Runs on a file_strand().
Task<TransferOutcome> run_transfer(Transfer transfer, std::shared_ptr<Progress> progress);

}  // namespace vostel::sessions
