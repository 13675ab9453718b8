#pragma once

#include <optional>
#include <variant>

#include "crypto/password.h"
#include "crypto/seal.h"

/// The account's data key is the root of its vault. It is stored only encrypted: on the server with a key
/// derived from the password's export key, on this device with the session key or by a local vault's lock.
namespace vostel::crypto {

/// Reads the export key that the front end sends: URL-safe base64 without padding, at least 32 bytes. The
/// error's detail is logged after the operation's name.
Result<SecretBytes> read_export_key(std::string_view text);

/// Binds the encrypted key to one account and one version, so that neither another account's record nor an
/// older one is accepted in its place.
Result<Sealed, CryptoError> wrap_data_key(const Key32& data_key, ByteView export_key,
                                          std::string_view user_id, int64_t version);
Result<Key32, CryptoError> unwrap_data_key(const Sealed& wrapped, ByteView export_key,
                                           std::string_view user_id, int64_t version);

/// For the automatic unlock: the session key is stored in the credential store, the encrypted data key in the
/// database.
Sealed wrap_for_session(const Key32& data_key, const Key32& session_key);
Result<Key32, CryptoError> unwrap_for_session(const Sealed& wrapped, const Key32& session_key);

/// How a local vault's data key is stored: encrypted with a password, or with this device's key if the vault
/// has no password.
struct PasswordLock {
  Sealed wrapped;
  Salt salt;
  Argon2Cost cost;
};
struct DeviceLock {
  Sealed wrapped;
};
using VaultLock = std::variant<PasswordLock, DeviceLock>;

/// Both run Argon2id if there is a password: call them on the blocking pool. `device_key` is
/// DeviceKeys::local_vault.
Result<VaultLock> lock_vault(const Key32& data_key, const std::optional<SecureString>& password,
                             std::string_view user_id, const Key32& device_key,
                             Argon2Cost cost = new_password_cost);
Result<Key32> unlock_vault(const VaultLock& lock, const std::optional<SecureString>& password,
                           std::string_view user_id, const Key32& device_key);

}  // namespace vostel::crypto
