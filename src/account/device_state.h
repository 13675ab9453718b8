#pragma once

#include "cache/keychain.h"
#include "cache/sql.h"
#include "crypto/device_keys.h"

/// Which account is active on this device. The credential store knows the highest revision that was ever
/// written, so an older copy of the database is noticed.
namespace vostel::cache {

struct DeviceState {
  std::optional<std::string> activeUserId;  ///< none, too, when it can't be trusted
  bool tampered = false;
};

CacheResult<DeviceState> load_device_state(Database& db, const crypto::DeviceKeys& keys, Keychain& keychain);

CacheResult<void> write_device_state(Database& db, const crypto::DeviceKeys& keys, Keychain& keychain,
                                     const std::optional<std::string>& active_user);

}  // namespace vostel::cache
