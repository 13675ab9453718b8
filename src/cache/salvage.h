#pragma once

#include "cache/connection.h"

namespace vostel::cache {

/// Opens what is left of a database of which some pages are damaged. They are mended in `copy`, a file that
/// the caller removes: where a new, empty database has the same page, that one takes its place, so that the
/// other tables are found again. What stood on a damaged page is lost, no more.
///
/// Fails with CorruptionDetected when this key never opened the file.
CacheResult<Database> open_mended(const fs::path& db, const fs::path& copy, const crypto::DeviceKeys& keys);

}  // namespace vostel::cache
