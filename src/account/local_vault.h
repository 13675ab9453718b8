#pragma once

#include "account/held_database.h"
#include "account/key_manager.h"
#include "account/local_vault_rows.h"
#include "cache/cache.h"

/// Opening and locking the vaults of accounts that have no server. The data key stays the same for good; a
/// new password only wraps it anew.
namespace vostel::account {

/// A vault as it is stored, with the device's key for those that have no password.
struct LocalVault {
  LocalVaultRecord record;
  crypto::Key32 device_key;
};
using LocalVaultPtr = std::shared_ptr<const LocalVault>;  ///< shared with the work on the blocking pool

Task<Result<LocalVaultPtr>> load_local_vault(cache::Cache& cache, std::string user_id);

/// Under the lock of `state`: only one account is open at a time. The same one again is fine.
Result<void> require_no_other(const KeyManagerState& state, std::string_view user_id);

/// The vault of somebody who wants to open it. Refused while another account is open, and for an account that
/// has moved to a server.
Task<Result<LocalVaultPtr>> load_vault_to_open(KeyManagerState& state, cache::Cache& cache,
                                               std::string user_id);

/// The passwords of these functions are as somebody typed them: an empty one is none.
using TypedPassword = std::optional<SecureString>;

/// Refuses a new password that is too short, before any work is done for it.
Result<void> check_new_password(const TypedPassword& password);

/// Both take a second or more when there is a password.
Task<Result<crypto::Key32>> open_data_key(LocalVaultPtr vault, TypedPassword password);
Task<Result<crypto::VaultLock>> lock_data_key(LocalVaultPtr vault, crypto::Key32 data_key,
                                              TypedPassword password);

/// Makes sure that who asks knows the password of the open vault. What comes back is the lock of `state`, in
/// which the vault is open under that password.
Task<Result<HeldDatabase>> confirm_password(KeyManagerState& state, cache::Cache& cache, std::string user_id,
                                            TypedPassword password);

/// The session of an opened vault.
Session session_of(const LocalVaultRecord& vault, crypto::Key32 data_key);

/// What a change gave; no vault is an error here.
Result<LocalVaultRecord> changed_vault(std::optional<LocalVaultRecord> vault);

}  // namespace vostel::account
