/*
 * Seals an account's data key into the form its server stores, opens it again, and checks a
 * password proof against it. Sealing and opening both take the user id and the key version, so
 * both must be the same on either side. Opening for a sign-in says exactly what failed; the proof
 * check tells the user much less.
 */
#include "account/server/encryption_data.h"

#include "base/log.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

Error explain_sealed_dek(crypto::SealedTextFault fault) {
  using enum crypto::SealedTextFault;
  if (fault == nonce_length)
    return crypto::CryptoError{crypto::Kind::invalid_nonce, "DEK nonce must be 12 bytes"};
  // The other faults count as bad base64. Anything but ciphertext_encoding is put down to the
  // nonce, so a broken ciphertext gives "Failed to decode encrypted_dek: " and then the detail.
  Error error = crypto::CryptoError{crypto::Kind::base64_decode, std::string(crypto::base64_fault)};
  error.detail = fmt::format("Failed to decode {}: {}",
                             fault == ciphertext_encoding ? "encrypted_dek" : "dek_nonce", error.detail);
  return error;
}

}  // namespace

Result<WrappedDekRecord> wrap_dek_with_export_key(const crypto::Key32& data_key, ByteView export_key,
                                                  std::string_view user_id, int32_t version) {
  auto sealed = TRY(crypto::wrap_data_key(data_key, export_key, user_id, version));
  return WrappedDekRecord{.encryptedDek = std::move(sealed.bytes), .dekNonce = sealed.nonce};
}

Result<crypto::Key32> open_data_key(const UserEncryptionData& data, ByteView export_key,
                                    std::string_view user_id) {
  auto sealed = crypto::from_text({data.encryptedDek, data.dekNonce});
  if (!sealed) return std::unexpected(explain_sealed_dek(sealed.error()));
  log.debug("[KeyManager] login_with_export_key: Deriving KEK with HKDF-SHA256(exportKey)");
  auto key = crypto::unwrap_data_key(*sealed, export_key, user_id, data.dekVersion);
  if (!key)
    return fail(key.error().user_text(), "Failed to derive KEK/unwrap DEK: " + key.error().description());
  return std::move(*key);
}

Result<void> verify_current_secret(const Session& session, std::string_view export_key,
                                   const ServerDekWrap& server) {
  auto secret = TRY(crypto::read_export_key(export_key));
  // One answer serves three cases: texts that don't decode, a key that doesn't open, and a key
  // that isn't the session's.
  auto not_confirmed = fail("Your password could not be confirmed");
  auto sealed = crypto::from_text({server.encryptedDek, server.dekNonce});
  if (!sealed) return not_confirmed;
  // ServerDekWrap carries no version, so the session's version is used to open it.
  auto key = crypto::unwrap_data_key(*sealed, secret, session.user_id, session.dek_version);
  if (!key) return not_confirmed;
  if (*key == session.data_key) return {};
  log.warn("[KeyManager] verify_current_secret: the proof opens another DEK");
  return not_confirmed;
}

}  // namespace vostel::account
