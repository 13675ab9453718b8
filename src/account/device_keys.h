#pragma once

#include <memory>

#include "account/keychain.h"
#include "cache/cache.h"
#include "crypto/device_keys.h"
#include "rt/mutex.h"

namespace vostel::account {

using cache::DeviceKeys;

/// The keys of this device, derived at the first call and kept until the program ends. Hold them only as long
/// as they are needed. Used on the back end's thread.
class CachedDeviceKeys {
 public:
  /// `data_folder` has the database that is encrypted with these keys.
  CachedDeviceKeys(const rt::Executor& back_end, Keychain& keychain, fs::path data_folder)
      : deriving_(back_end), keychain_(keychain), data_folder_(std::move(data_folder)) {}

  /// Fails while the credential store is locked or out of reach, or lacks the key to a database that exists;
  /// a later call tries again.
  Task<cache::CacheResult<DeviceKeys>> get();

  /// Makes new keys if the credential store lacks the old ones, though a database needs them.
  Task<cache::CacheResult<void>> start_over();

 private:
  rt::Mutex deriving_;
  Keychain& keychain_;
  const fs::path data_folder_;
  DeviceKeys keys_;
};

/// What the database takes from this device; both must outlive it.
cache::Device device_of(CachedDeviceKeys& keys, Keychain& keychain);

}  // namespace vostel::account
