#pragma once

#include <optional>
#include <variant>

#include "crypto/password.h"
#include "crypto/seal.h"

/// The account's data key is the root of its vault. It is stored only wrapped: for the server under a key
/// that follows from the password's export key, on this device under the session key or a local vault's lock.
namespace vostel::crypto {

/// The export key as the front end sends it: URL-safe base64 without padding, at least 32 bytes. The error's
/// detail goes into the log behind the name of the operation.
Result<SecretBytes> read_export_key(std::string_view text);

/// Binds the wrap to one account and one version of its key: neither another account's record nor an older
/// one opens in its place.
Result<Sealed, CryptoError> wrap_data_key(const Key32& data_key, ByteView export_key,
                                          std::string_view user_id, int64_t version);
Result<Key32, CryptoError> unwrap_data_key(const Sealed& wrapped, ByteView export_key,
                                           std::string_view user_id, int64_t version);

/// For the automatic unlock: the session key stays in the credential store, the wrap in the database.
Sealed wrap_for_session(const Key32& data_key, const Key32& session_key);
Result<Key32, CryptoError> unwrap_for_session(const Sealed& wrapped, const Key32& session_key);

/// How a local vault's data key is kept: under a password, or under this device's key for a vault without
/// one.
struct PasswordLock {
  Sealed wrapped;
  Salt salt;
  Argon2Cost cost;
};
struct DeviceLock {
  Sealed wrapped;
};
using VaultLock = std::variant<PasswordLock, DeviceLock>;

/// What new passwords of local vaults cost.
inline constexpr Argon2Cost local_vault_cost{.memory_kib = 262144, .passes = 3, .lanes = 2};

/// Refuses a new password that is too short. lock_vault() does so, too; ask first when something slow comes
/// before it.
Result<void> check_new_password(std::string_view password);

/// Both run Argon2id when there is a password: for the blocking pool. `device_key` is
/// DeviceKeys::local_vault.
Result<VaultLock> lock_vault(const Key32& data_key, const std::optional<SecureString>& password,
                             std::string_view user_id, const Key32& device_key,
                             Argon2Cost cost = local_vault_cost);
Result<Key32> unlock_vault(const VaultLock& lock, const std::optional<SecureString>& password,
                           std::string_view user_id, const Key32& device_key);

}  // namespace vostel::crypto
