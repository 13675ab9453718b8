#pragma once

#include "cache/connection.h"

namespace vostel::cache {

/// What is left of a database of which some pages are damaged, in a file beside it that lives as long as this
/// object. What stood on a damaged page is lost, no more: rows are found by their own pages, also where those
/// are lost that led to them.
class MendedCopy {
 public:
  explicit MendedCopy(const fs::path& db);
  ~MendedCopy();
  MendedCopy(const MendedCopy&) = delete;
  MendedCopy& operator=(const MendedCopy&) = delete;

  /// Fails with CorruptionDetected when this key never opened the file.
  CacheResult<Database> open(const crypto::DeviceKeys& keys);

 private:
  fs::path db_, copy_, blank_;
};

}  // namespace vostel::cache
