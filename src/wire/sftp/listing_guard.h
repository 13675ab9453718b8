#pragma once

#include <string_view>

#include "wire/sftp/packet_reader.h"

namespace vostel::wire::sftp {

/// Counts what a server sends about one open directory, so that a hostile server or a folder of millions of
/// files can't exhaust the memory.
class ListingGuard {
 public:
  static constexpr uint64_t most_entries = 100'000 + 2;  ///< with "." and ".."
  static constexpr uint64_t most_bytes = 64 * 1024 * 1024;
  static constexpr uint64_t most_replies = 4'096;  ///< OpenSSH needs 1,000 for the most entries

  /// The message of the failure when a limit is exceeded. A failure from the server never has it.
  static constexpr std::string_view message = "vostel: directory listing too large";

  /// Called for each answer before it is stored. Returns false for the one that exceeds a limit and for all
  /// after it.
  bool admits(const PacketReader::Start& answer);

 private:
  uint64_t entries_ = 0, bytes_ = 0, replies_ = 0;
  bool stopped_ = false;
};

}  // namespace vostel::wire::sftp
