#pragma once

#include "account/store/keychain.h"
#include "cache/sql.h"
#include "crypto/device_keys.h"

/// Which account is active on this device. The credential store keeps the highest revision that was ever
/// written, so that an older copy of the database is detected.
namespace vostel::account {

struct DeviceState {
  std::optional<std::string> activeUserId;  ///< also empty when the stored value can't be trusted
  bool tampered = false;
};

cache::CacheResult<DeviceState> load_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                                  Keychain& keychain);

/// Returns the revision that the row has now. The caller must pass it to raise_revision_floor(), but need not
/// wait for that: only then are older rows rejected.
cache::CacheResult<int64_t> write_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                               Keychain& keychain,
                                               const std::optional<std::string>& active_user);
/// May block until the user unlocks the credential store.
void raise_revision_floor(Keychain& keychain, int64_t revision);

/// Prepares a new database. If the credential store has a revision from an earlier one, the missing row would
/// look like tampering, so this writes a row without an active account.
cache::CacheResult<void> begin_device_state(cache::Database& db, const crypto::DeviceKeys& keys,
                                            Keychain& keychain);

}  // namespace vostel::account
