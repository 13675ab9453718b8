#pragma once

#include "cache/carried_rows.h"
#include "cache/connection.h"
#include "cache/files.h"

/// Two ways in which rows that only this device has come out of a former database.
namespace vostel::cache {

/// Builds a database of the current schema beside the old one, takes those rows over and lets the files
/// change places. Stopped at any point, the next open finishes it or starts it over, and nothing is lost. The
/// report says which groups stayed behind in the old one, which is set aside then; `left_before` names what
/// is known to stay there anyway. Fails with CorruptionDetected, and leaves everything as it is, when pages
/// of the old one are damaged, unless `left_before` says that it was mended.
CacheResult<std::pair<Database, CacheOpenReport>> rebuild_cache(Database old, const fs::path& db,
                                                                const crypto::DeviceKeys& keys,
                                                                std::vector<std::string> left_before = {});

/// Fetches what copies set aside still hold, and deletes those that hold nothing more. Gives the groups that
/// still can't be had.
std::vector<std::string> take_in_rows_left_behind(Database& live, const fs::path& db,
                                                  const crypto::DeviceKeys& keys);

}  // namespace vostel::cache
