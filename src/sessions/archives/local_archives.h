#pragma once

#include <map>
#include <memory>
#include <stop_token>

#include "rt/race.h"
#include "sessions/archives/archive_entry.h"
#include "sessions/archives/archive_names.h"

namespace vostel::sessions {

/// Counts the archives on this computer that are being created or extracted, and stops them when the program
/// ends.
class ArchiveWork {
 public:
  /// To be held by whoever creates or extracts an archive.
  using Turn = std::shared_ptr<const std::stop_source>;
  Turn begin() const { return turn_; }
  size_t count() const { return size_t(turn_.use_count()) - 1; }
  void stop() { turn_->request_stop(); }

  /// What stops listing an archive, by its session (empty for this computer) and path.
  std::multimap<std::pair<std::string, std::string>, rt::Cancel> listings;

 private:
  std::shared_ptr<std::stop_source> turn_ = std::make_shared<std::stop_source>();
};

// Archives on this computer. These functions block.

/// Packs entries of a folder into a new archive there, in one of the formats of ArchiveFormat. Links are
/// stored as links; devices, pipes and sockets are left out. Leaves no file behind when it fails or is
/// stopped.
SftpResult<void> pack(const std::string& folder, const std::vector<std::string>& names,
                      const std::string& format, const std::string& archive_name,
                      const std::stop_token& stop);

SftpResult<std::vector<ArchiveEntry>> list_archive(const std::string& path, const std::stop_token& stop);

/// Extracts an archive into a new folder. Never writes outside that folder, whatever the archive contains,
/// and leaves nothing behind when it fails or is stopped.
SftpResult<void> unpack(const std::string& path, const std::string& destination, const std::stop_token& stop);

}  // namespace vostel::sessions
