#pragma once

#include <memory>

#include "account/store/keychain.h"
#include "cache/cache.h"
#include "crypto/device_keys.h"
#include "rt/mutex.h"

namespace vostel::account {

using cache::DeviceKeys;

/// The keys of this device, derived on the first call and kept until the program ends. Callers should hold
/// them only while they use them. Used on the back end's thread.
class CachedDeviceKeys {
 public:
  /// `data_folder` contains the database that is encrypted with these keys.
  CachedDeviceKeys(Keychain& keychain, fs::path data_folder)
      : keychain_(keychain), data_folder_(std::move(data_folder)) {}

  /// Fails while the credential store is locked or unavailable, or if it lacks the key to an existing
  /// database. A later call tries again.
  Task<cache::CacheResult<DeviceKeys>> get();

  /// Creates new keys if the credential store has lost the old ones or if they are damaged, even though a
  /// database needs them.
  Task<cache::CacheResult<void>> start_over();

 private:
  rt::Mutex deriving_;
  Keychain& keychain_;
  const fs::path data_folder_;
  DeviceKeys keys_;
};

/// What the database needs from this device. Both arguments must outlive it.
cache::Device device_of(CachedDeviceKeys& keys, Keychain& keychain);

}  // namespace vostel::account
