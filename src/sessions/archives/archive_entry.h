#pragma once

#include "record/record.h"
#include "sessions/files/page_path.h"

namespace vostel::sessions {

/// One member of an archive.
struct ArchiveEntry {
  PagePath path;
  bool isDir;
  std::optional<uint64_t> size = {};  ///< known of this computer's archives
};
BOOST_DESCRIBE_STRUCT(ArchiveEntry, (), (path, isDir, size))

}  // namespace vostel::sessions
