#pragma once

#include "account/store/secure_rows.h"
#include "crypto/data_key.h"
#include "record/record.h"

/// Accounts that exist only on this device: one row of `local_vault` each, with the account's data key sealed
/// by the vault's lock.
namespace vostel::account {

struct LocalVaultRecord {
  std::string userId;
  std::optional<std::string> displayName;
  crypto::VaultLock protection;
  int32_t dekVersion;
  crypto::Sealed recovery;  ///< the data key under the recovery words
  bool recoveryConfirmed;
  std::string signingPublicKey;
  crypto::SealedText signingKey;
  int64_t createdAt, updatedAt;

  bool has_password() const { return std::holds_alternative<crypto::PasswordLock>(protection); }
};

struct LocalVaultSummary {
  std::string userId;
  record::Nullable<std::string> displayName;
  bool hasPassword, recoveryConfirmed;
  int64_t createdAt, updatedAt;
};
BOOST_DESCRIBE_STRUCT(LocalVaultSummary, (),
                      (userId, displayName, hasPassword, recoveryConfirmed, createdAt, updatedAt))

cache::CacheResult<std::optional<LocalVaultRecord>> read_local_vault(cache::Database& db,
                                                                     const crypto::DeviceKeys& keys,
                                                                     std::string_view user_id);

/// Sorted by age. Vaults with an invalid MAC or unreadable columns are left out, with a warning.
cache::CacheResult<std::vector<LocalVaultSummary>> list_local_vaults(cache::Database& db,
                                                                     const crypto::DeviceKeys& keys);

/// Those whose account has no server yet.
cache::CacheResult<std::vector<LocalVaultSummary>> list_unregistered_local_vaults(
    cache::Database& db, const crypto::DeviceKeys& keys);

/// Fails when the account already has a vault.
cache::CacheResult<void> store_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                           const LocalVaultRecord& vault);
cache::CacheResult<void> update_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                            const LocalVaultRecord& vault);

/// The functions that change a vault return its new record, or nothing when the account has none.
using LocalVaultChange = cache::CacheResult<std::optional<LocalVaultRecord>>;

LocalVaultChange rename_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                    std::string_view user_id, std::optional<std::string> display_name);
/// Called after a new password or a recovery. Fails with ConflictDetected if the stored lock is no longer
/// `opened`; the error's detail is then the message for the user.
LocalVaultChange swap_local_vault_key(cache::Database& db, const crypto::DeviceKeys& keys,
                                      std::string_view user_id, const crypto::VaultLock& opened,
                                      crypto::VaultLock fresh);
LocalVaultChange confirm_local_vault_recovery(cache::Database& db, const crypto::DeviceKeys& keys,
                                              std::string_view user_id);
LocalVaultChange replace_local_vault_recovery(cache::Database& db, const crypto::DeviceKeys& keys,
                                              std::string_view user_id, crypto::Sealed recovery);

/// Deletes the vault of an account that has moved to a server, unless the server has another key. Returns
/// whether it did.
cache::CacheResult<bool> drop_superseded_local_vault(cache::Database& db, const crypto::DeviceKeys& keys,
                                                     std::string_view user_id, const crypto::Key32& data_key);

}  // namespace vostel::account
