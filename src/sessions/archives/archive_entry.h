#pragma once

#include "record/record.h"
#include "sessions/files/page_path.h"

namespace vostel::sessions {

/// One member of an archive.
struct ArchiveEntry {
  PagePath path;
  bool isDir;
  std::optional<uint64_t> size = {};  ///< only known for archives on this computer
};
BOOST_DESCRIBE_STRUCT(ArchiveEntry, (), (path, isDir, size))

}  // namespace vostel::sessions
