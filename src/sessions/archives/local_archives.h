#pragma once

#include "sessions/archives/archive_entry.h"
#include "sessions/archives/archive_names.h"

namespace vostel::sessions {

// Archives on this computer. These functions block.

/// Packs entries of a folder into a new file there. Links are stored as links; devices, pipes and sockets are
/// left out. Leaves no file behind when it fails.
SftpResult<void> pack(const std::string& folder, const std::vector<std::string>& names, ArchiveFormat format,
                      const std::string& new_file);

SftpResult<std::vector<ArchiveEntry>> list_archive(const std::string& path);

/// Extracts an archive into a new folder. Never writes outside that folder, whatever the archive contains,
/// and leaves nothing behind when it fails.
SftpResult<void> unpack(const std::string& path, const std::string& destination);

}  // namespace vostel::sessions
