#pragma once

#include "sessions/files/page_path.h"

namespace vostel::sessions {

/// One member of an archive.
struct ArchiveEntry {
  PagePath path;
  bool isDir;
  std::optional<uint64_t> size = {};  ///< known of this computer's archives

  json::value to_json() const {
    json::object object{{"path", path.to_json()}, {"isDir", isDir}};
    if (size) object["size"] = *size;
    return object;
  }
};

}  // namespace vostel::sessions
