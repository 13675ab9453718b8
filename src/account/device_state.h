#pragma once

#include "account/keychain.h"
#include "cache/sql.h"
#include "crypto/device_keys.h"

/// Which account is active on this device. The credential store knows the highest revision that was ever
/// written, so an older copy of the database is noticed.
namespace vostel::account {

struct DeviceState {
  std::optional<std::string> activeUserId;  ///< none, too, when it can't be trusted
  bool tampered = false;
};

cache::CacheResult<DeviceState> load_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                                  Keychain& keychain);

cache::CacheResult<void> write_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                            Keychain& keychain,
                                            const std::optional<std::string>& active_user);

/// For a new database: when the credential store knows of an older one, the missing row would look like
/// somebody's work, so it says that no account is active.
cache::CacheResult<void> begin_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                            Keychain& keychain);

}  // namespace vostel::account
