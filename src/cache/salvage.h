#pragma once

#include "cache/connection.h"

namespace vostel::cache {

/// The readable part of a damaged database, in a temporary file beside it that is deleted with this object.
/// Only the rows on damaged pages are lost: the others are found even if the pages that led to them are
/// damaged.
class MendedCopy {
 public:
  explicit MendedCopy(const fs::path& db);
  ~MendedCopy();
  MendedCopy(const MendedCopy&) = delete;
  MendedCopy& operator=(const MendedCopy&) = delete;

  /// Fails with CorruptionDetected if the file wasn't encrypted with this key.
  CacheResult<Database> open(const crypto::DeviceKeys& keys);

 private:
  fs::path db_, copy_, blank_;
};

}  // namespace vostel::cache
