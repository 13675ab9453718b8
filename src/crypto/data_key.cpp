/*
 * Encrypts the data key for each place where it is stored, and recovers it. Every wrapping is
 * bound to a text that names its purpose, in most cases with the account, and unwrapping must
 * rebuild the same text or it fails. The server's copy uses a key derived from the export key, the
 * session's copy uses the session key directly. A local vault uses Argon2id on the password or
 * else the device key, and the type of VaultLock records which.
 */
#include "crypto/data_key.h"

#include <fmt/format.h>

#include "base/encoding.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/hash.h"
#include "crypto/labels.h"

namespace vostel::crypto {
namespace {

// Counts decoded bytes: 32 of them take 43 characters in unpadded base64.
constexpr size_t shortest_export_key = 32;

// The id and the version end up in one text, so the id may not contain characters that could blur
// where it ends. "a:1" is refused, and so is version 0.
Result<std::string, CryptoError> wrap_binding(std::string_view user_id, int64_t version) {
  if (user_id.empty() || user_id.find_first_of("|:") != user_id.npos)
    return refuse(Kind::encryption_failed, "A vault key is bound to a plain account id");
  if (version < 1) return refuse(Kind::encryption_failed, "A vault key is bound to a positive version");
  return fmt::format(label::data_key_wrap, user_id, version);
}

Result<Key32, CryptoError> key_from_export_key(ByteView export_key) {
  if (export_key.empty()) return refuse(Kind::key_derivation_failed, "exportKey must not be empty");
  return derive_key(export_key, label::vault_kek);
}

}  // namespace

Result<SecretBytes> read_export_key(std::string_view text) {
  auto bytes = from_base64(text, Base64::url_unpadded);
  if (!bytes) {
    CryptoError error{Kind::base64_decode, std::string(base64_fault)};
    return fail(error.user_text(), "Failed to decode export_key: " + error.description());
  }
  // Moved before the length check, so that a key that is too short is also held as SecretBytes.
  SecretBytes key(std::move(*bytes));
  if (key.size() < shortest_export_key) {
    auto reason =
        fmt::format("exportKey too short (got {} bytes, expected >= {})", key.size(), shortest_export_key);
    return fail(reason, reason);
  }
  return key;
}

Result<Sealed, CryptoError> wrap_data_key(const Key32& data_key, ByteView export_key,
                                          std::string_view user_id, int64_t version) {
  // Comes first, so a bad id or version is reported before any key is derived.
  auto binding = TRY(wrap_binding(user_id, version));
  return seal(data_key, TRY(key_from_export_key(export_key)), binding);
}

Result<Key32, CryptoError> unwrap_data_key(const Sealed& wrapped, ByteView export_key,
                                           std::string_view user_id, int64_t version) {
  auto binding = TRY(wrap_binding(user_id, version));
  return open_key(wrapped, TRY(key_from_export_key(export_key)), binding);
}

Sealed wrap_for_session(const Key32& data_key, const Key32& session_key) {
  return seal(data_key, session_key, label::key_wrap);
}

Result<Key32, CryptoError> unwrap_for_session(const Sealed& wrapped, const Key32& session_key) {
  return open_key(wrapped, session_key, label::key_wrap);
}

Result<VaultLock> lock_vault(const Key32& data_key, const std::optional<SecureString>& password,
                             std::string_view user_id, const Key32& device_key, Argon2Cost cost) {
  if (!password)
    return DeviceLock{seal(data_key, device_key, fmt::format(label::vault_device_wrap, user_id))};
  // Runs before the costly Argon2 step, so a password that isn't acceptable fails early.
  TRY(check_new_password(*password));
  auto salt = random_array<std::tuple_size_v<Salt>>();
  auto key = TRY(derive_from_password(*password, salt, cost));
  // The salt and the cost are stored with the key, because unlock_vault() needs both to derive the
  // same key, even after the default cost has changed.
  return PasswordLock{seal(data_key, key, fmt::format(label::vault_password_wrap, user_id)), salt, cost};
}

Result<Key32> unlock_vault(const VaultLock& lock, const std::optional<SecureString>& password,
                           std::string_view user_id, const Key32& device_key) {
  auto wrong_password = [](std::string detail = {}) {
    return std::unexpected(Error{"Wrong password", std::move(detail), ErrorKind::wrongPassword});
  };
  if (auto* device = std::get_if<DeviceLock>(&lock)) {
    // A password for a vault without one is refused, not ignored.
    if (password) return wrong_password();
    auto data_key = open_key(device->wrapped, device_key, fmt::format(label::vault_device_wrap, user_id));
    // No password was involved, so this isn't reported as a wrong one.
    if (!data_key) return fail("This vault does not open on this device", data_key.error().description());
    return std::move(*data_key);
  }
  if (!password) return fail("This vault is protected by a password");
  auto& locked = std::get<PasswordLock>(lock);
  auto key = derive_from_password(*password, locked.salt, locked.cost);
  // Only an Argon2 error is reported as a wrong password, with its description as the detail;
  // other kinds are passed on as they are.
  if (!key && key.error().kind != Kind::argon2) return std::unexpected(Error(key.error()));
  if (!key) return wrong_password(key.error().description());
  auto data_key = open_key(locked.wrapped, *key, fmt::format(label::vault_password_wrap, user_id));
  if (!data_key) return wrong_password(data_key.error().description());
  return std::move(*data_key);
}

}  // namespace vostel::crypto
