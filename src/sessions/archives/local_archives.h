#pragma once

#include "sessions/archives/archive_entry.h"
#include "sessions/archives/archive_names.h"

namespace vostel::sessions {

// Archives of this computer. These block.

/// Packs entries of a folder into a new file there. Links go in as links; what is no file, folder or link
/// stays out. A failure leaves nothing.
SftpResult<void> pack(const std::string& folder, const std::vector<std::string>& names, ArchiveFormat format,
                      const std::string& new_file);

SftpResult<std::vector<ArchiveEntry>> list_archive(const std::string& path);

/// Unpacks an archive into a folder that it makes. Nothing is ever written elsewhere, whatever the archive
/// says, and a failure leaves nothing.
SftpResult<void> unpack(const std::string& path, const std::string& destination);

}  // namespace vostel::sessions
