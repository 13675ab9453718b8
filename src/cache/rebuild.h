#pragma once

#include "cache/carried_rows.h"
#include "cache/connection.h"
#include "cache/files.h"

/// Two ways to restore rows that only this device has from an earlier database.
namespace vostel::cache {

/// Builds a database of the current schema beside the old one, carries those rows over and replaces the old
/// one. If this is interrupted at any point, the next start finishes or repeats it, and nothing is lost. The
/// report names the groups that remain in the old database, which is then set aside. `left_before` names
/// groups that are known to remain there. Fails with CorruptionDetected and changes nothing if pages of the
/// old database are damaged, unless `left_before` says that it was repaired.
CacheResult<std::pair<Database, CacheOpenReport>> rebuild_cache(Database old, const fs::path& db,
                                                                const crypto::DeviceKeys& keys,
                                                                std::vector<std::string> left_before = {});

/// Restores the rows that are still in copies, and deletes copies without any. Returns the groups that still
/// can't be restored.
std::vector<std::string> take_in_rows_left_behind(Database& live, const fs::path& db,
                                                  const crypto::DeviceKeys& keys);

}  // namespace vostel::cache
