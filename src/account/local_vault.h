#pragma once

#include "account/held_database.h"
#include "account/key_manager.h"
#include "account/store/local_vault_rows.h"
#include "cache/cache.h"

/// Opens and locks the vaults of accounts without a server. The data key never changes; a new password only
/// wraps it again.
namespace vostel::account {

/// A vault as it is stored, with the device's key, which opens vaults without a password.
struct LocalVault {
  LocalVaultRecord record;
  crypto::Key32 device_key;
};
using LocalVaultPtr = std::shared_ptr<const LocalVault>;  ///< shared with the work on the blocking pool

Task<Result<LocalVaultPtr>> load_local_vault(cache::Cache& cache, std::string user_id);

/// Fails if another account is open, as only one can be at a time. The caller holds the lock of `state`.
Result<void> require_no_other(const KeyManagerState& state, std::string_view user_id);

/// Loads a vault that the user wants to open. Fails while another account is open, and for an account that
/// has moved to a server.
Task<Result<LocalVaultPtr>> load_vault_to_open(KeyManagerState& state, cache::Cache& cache,
                                               std::string user_id);

/// A password as the user typed it. An empty one means that there is none.
using TypedPassword = std::optional<SecureString>;

/// Rejects a new password that is too short, before any expensive work.
Result<void> check_new_password(const TypedPassword& password);

/// Both take a second or more when there is a password.
Task<Result<crypto::Key32>> open_data_key(LocalVaultPtr vault, TypedPassword password);
Task<Result<crypto::VaultLock>> lock_data_key(LocalVaultPtr vault, crypto::Key32 data_key,
                                              TypedPassword password);

/// Checks that the caller knows the password of the open vault. Returns the lock of `state`; while it is
/// held, the vault stays open under that password.
Task<Result<HeldDatabase>> confirm_password(KeyManagerState& state, cache::Cache& cache, std::string user_id,
                                            TypedPassword password);

/// The session of an opened vault.
Session session_of(const LocalVaultRecord& vault, crypto::Key32 data_key);

/// Returns the changed vault, or an error if the account has none.
Result<LocalVaultRecord> changed_vault(std::optional<LocalVaultRecord> vault);

}  // namespace vostel::account
