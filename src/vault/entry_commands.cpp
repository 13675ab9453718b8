/*
 * Seals a new vault entry for the signed-in account and opens that account's synchronized settings
 * record. Both commands wait for the key manager's lock, check that the session belongs to the
 * expected user, and use that session's data key together with an entry id. Each sealed payload is
 * tied to a binding text made from the user id, the entry id and a payload type, so sealing and
 * opening must build that text alike. Failures are logged here before they go back to the caller
 * as an Error.
 */
#include "account/key_manager.h"
#include "base/log.h"
#include "base/text.h"
#include "crypto/entry_binding.h"
#include "crypto/entry_seal.h"
#include "vault/command_groups.h"
#include "vault/payload_text.h"

namespace vostel::vault {

namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};
constexpr Log settings_log{"vostel_lib::settings_sync"};

/// The settings that an account carries from device to device.
struct EncryptedSettingsRecord : crypto::SealedFields {
  static constexpr std::string_view field_order[] = {"userId"};
  std::string userId;
};
BOOST_DESCRIBE_STRUCT(EncryptedSettingsRecord, (crypto::SealedFields), (userId))

Task<Result<crypto::SealedFields>> km_create_vault_entry(account::KeyManagerState& state,
                                                         SecureString payloadJson, std::string entryId,
                                                         std::string expectedUserId,
                                                         std::optional<std::string> personalWorkspaceId) {
  log.info("[KeyManager] km_create_vault_entry: Creating vault entry: {}", entryId);
  auto lock = co_await state.lock();
  auto* session = CO_TRY(state.require_user(expectedUserId));
  auto owner = crypto::EntryOwner::personal(session->data_key, entryId);
  // The binding takes its type from the payload itself and then gets the workspace added. A
  // missing workspace id is passed on as an empty string.
  auto bound_to = CO_TRY(crypto::bind_personal_workspace(
      CO_TRY(crypto::personal_binding(session->user_id, entryId, payload_type(payloadJson))),
      personalWorkspaceId.value_or("")));
  auto entry = crypto::seal_entry(as_bytes(payloadJson), bound_to, owner);
  if (!entry) {
    log.error("[KeyManager] km_create_vault_entry: Failed to wrap CEK: {}", entry.error().description());
    co_return std::unexpected(Error(entry.error()));
  }
  // The binding is moved into the result last, because seal_entry above still reads it. The reader
  // needs the same text to open the payload.
  co_return crypto::to_fields(*entry, std::move(bound_to));
}

std::unexpected<VaultError> refuse(VaultError::Kind kind, std::string detail) {
  return std::unexpected(VaultError{kind, std::move(detail)});
}

/// `name` is what messages call the sealed value.
Result<crypto::Sealed, VaultError> read_sealed(const crypto::SealedText& text, std::string_view name) {
  auto sealed = crypto::from_text(text);
  if (sealed) return std::move(*sealed);
  using enum crypto::SealedTextFault;
  // With the name "CEK", a bad nonce encoding gives "Invalid CEK nonce Base64: ...", and bad
  // ciphertext gives "Invalid CEK Base64: ...". A nonce that decodes to the wrong length has its
  // own message.
  auto reason = sealed.error() == nonce_length
                    ? fmt::format("Invalid {} nonce length", name)
                    : fmt::format("Invalid {}{} Base64: {}", name,
                                  sealed.error() == nonce_encoding ? " nonce" : "", crypto::base64_fault);
  return refuse(VaultError::Kind::InvalidPayload, std::move(reason));
}

// Checks who owns the record before decoding or decrypting any of it, so a record of another
// account ends with a clear message and not with a decryption failure.
Result<SecureString, VaultError> open_settings_record(const EncryptedSettingsRecord& record,
                                                      const account::Session& session) {
  using enum VaultError::Kind;
  if (record.userId != session.user_id) return refuse(Crypto, "Settings record belongs to another account");
  // The id is derived and not read from the record: user "u1" has the settings entry
  // "settings-u1". The binding and the key owner below both use it, so changing the prefix would
  // make existing records unreadable.
  auto entry_id = "settings-" + session.user_id;
  if (record.payloadAad != crypto::personal_binding(session.user_id, entry_id, "settings"))
    return refuse(Crypto, "Entry is not this account's settings record");

  auto key = TRY(read_sealed({record.encryptedCek, record.cekNonce}, "CEK"));
  auto payload = TRY(read_sealed({record.encryptedPayload, record.payloadNonce}, "payload"));
  auto opened = crypto::open_entry({std::move(key), std::move(payload)}, record.payloadAad,
                                   crypto::EntryOwner::personal(session.data_key, entry_id));
  if (!opened) {
    auto& [at, cause] = opened.error();
    // A failure at the entry key is reported as Crypto, and one at the payload as
    // VaultDecryptionFailed, so callers can tell the two steps apart.
    return refuse(at == crypto::EntryError::At::key ? Crypto : VaultDecryptionFailed, cause.description());
  }
  // Decryption yields plain bytes. They are checked here because the result is handed on as text.
  if (!is_utf8(opened->payload)) return refuse(InvalidPayload, "Invalid UTF-8 in decrypted payload");
  return SecureString::copy_of(as_text(opened->payload));
}

Task<Result<SecureString>> settings_decrypt(account::KeyManagerState& state, EncryptedSettingsRecord record,
                                            std::string expectedUserId) {
  // The lock stays held until the command returns, since the session pointer below refers into the
  // locked state.
  auto lock = co_await state.lock();
  auto* session = CO_TRY(state.require_user(expectedUserId));
  auto settings = open_settings_record(record, *session);
  if (settings) co_return std::move(*settings);
  settings_log.warn("[SettingsSync] settings_decrypt: {}", settings.error().description());
  co_return std::unexpected(Error(settings.error()));
}

}  // namespace

void add_entry_commands(bridge::Commands& commands) {
  commands.add("km_create_vault_entry", bridge::all_windows, km_create_vault_entry,
               {"payloadJson", "entryId", "expectedUserId", "personalWorkspaceId"});
  commands.add("settings_decrypt", bridge::main_window, settings_decrypt, {"record", "expectedUserId"});
}

}  // namespace vostel::vault
