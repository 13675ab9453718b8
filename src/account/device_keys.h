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
  CachedDeviceKeys(const rt::Executor& back_end, Keychain& keychain)
      : deriving_(back_end), keychain_(keychain) {}

  /// Fails while the credential store is locked or out of reach; a later call tries again.
  Task<cache::CacheResult<DeviceKeys>> get();

 private:
  rt::Mutex deriving_;
  Keychain& keychain_;
  DeviceKeys keys_;
};

/// What the database takes from this device; both must outlive it.
cache::Device device_of(CachedDeviceKeys& keys, Keychain& keychain);

}  // namespace vostel::account
