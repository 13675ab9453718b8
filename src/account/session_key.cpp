#include "account/session_key.h"

#include "account/command_groups.h"
#include "account/held_database.h"
#include "account/key_manager.h"
#include "account/store/registry.h"
#include "base/encoding.h"
#include "base/log.h"
#include "crypto/data_key.h"
#include "rt/file_threads.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::sek_manager"};

Result<std::optional<SecretBytes>> read_sek(Keychain& keychain, const std::string& user_id,
                                            const AccountSlotOwner& owner) {
  auto vault = TRY(keychain.read_unified_vault());
  auto* entry = lookup_account_entry(*vault, user_id, owner);
  if (!entry || !entry->sek) return std::nullopt;
  auto decoded = from_base64(entry->sek->view());
  if (!decoded) return fail(fmt::format("Invalid SEK base64: {}", crypto::base64_fault));
  return SecretBytes(std::move(*decoded));
}

Error explain_sealed_session(crypto::SealedTextFault fault) {
  using enum crypto::SealedTextFault;
  if (fault == nonce_length) {
    log.error("[SEK Manager] sek_load_session: Invalid nonce length (expected 12 bytes)");
    return crypto::CryptoError{crypto::Kind::invalid_nonce, "Invalid nonce length - must be 12 bytes"};
  }
  log.error("[SEK Manager] sek_load_session: Failed to decode {}: {}",
            fault == ciphertext_encoding ? "encrypted DEK" : "SEK nonce", crypto::base64_fault);
  return crypto::CryptoError{crypto::Kind::base64_decode, std::string(crypto::base64_fault)};
}

}  // namespace

Task<Result<AccountSlotOwner>> read_account_slot(cache::Cache& cache, std::string user_id) {
  return cache.use([user_id = std::move(user_id)](cache::Database& db, const crypto::DeviceKeys& keys) {
    return lookup_account_slot_owner(db, keys, user_id);
  });
}

Task<Result<crypto::Key32>> sek_load_session(Keychain& keychain, std::string user_id, AccountSlotOwner owner,
                                             SekSession session) {
  log.info("[SEK Manager] sek_load_session: Starting auto-login for user: {}", user_id);
  log.debug("[SEK Manager] sek_load_session: DEK version: {}", session.dekVersion);
  log.debug("[SEK Manager] sek_load_session: Loading SEK from OS Keychain (unified vault)");
  auto sek = co_await rt::run_abandonable(
      [&keychain, user_id, owner = std::move(owner)] { return read_sek(keychain, user_id, owner); });
  if (!sek) {
    log.error("[SEK Manager] sek_load_session: Failed to load SEK from keychain: {}", sek.error().text);
    co_return fail("Failed to load SEK from keychain: " + sek.error().text);
  }
  if (!*sek) {
    log.error("[SEK Manager] sek_load_session: SEK not found in keychain");
    co_return fail("SEK not found in keychain");
  }
  auto session_key = CO_TRY(crypto::Key32::from(**sek));
  auto sealed = crypto::from_text({session.encryptedDekLocal, session.sekNonce});
  if (!sealed) co_return std::unexpected(explain_sealed_session(sealed.error()));
  auto data_key = crypto::unwrap_for_session(*sealed, session_key);
  if (!data_key) {
    log.error("[SEK Manager] sek_load_session: Failed to unwrap DEK with SEK: {}",
              data_key.error().description());
    co_return std::unexpected(Error(data_key.error()));
  }
  log.debug("[SEK Manager] sek_load_session: DEK unwrapped successfully");
  co_return std::move(*data_key);
}

Task<Result<void>> forget_session_key(cache::Cache& cache, Keychain& keychain, std::string user_id) {
  auto owner = CO_TRY(co_await read_account_slot(cache, user_id));
  auto deleted = co_await rt::run_abandonable(
      [&keychain, user_id, owner = std::move(owner)] { return keychain.delete_sek(user_id, owner); });
  if (deleted) co_return deleted;
  log.error("[SEK Manager] Failed to remove SEK of user {}: {}", user_id, deleted.error().text);
  co_return fail("Automatic unlock could not be turned off: " + deleted.error().text);
}

namespace {

Task<Result<SekSession>> sek_store_session(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                           std::string userId) {
  auto owner = CO_TRY(co_await read_account_slot(cache, userId));
  auto sek = crypto::Key32::random();
  SekSession remembered;
  {
    auto lock = co_await state.lock();
    if (!state.session()) co_return fail("Cannot store SEK session: User not logged in");
    auto* session = CO_TRY(state.require_user(userId));
    log.debug("[SEK Manager] sek_store_session: DEK version: {}", session->dek_version);
    auto [ciphertext, nonce] = crypto::to_text(crypto::wrap_for_session(session->data_key, sek));
    remembered = {std::move(ciphertext), std::move(nonce), session->dek_version};
  }

  log.debug("[SEK Manager] sek_store_session: Storing SEK in OS Keychain (unified vault)");
  auto stored =
      co_await rt::run_abandonable([&keychain, userId, owner = std::move(owner), sek = std::move(sek)] {
        return keychain.store_sek(userId, owner, sek);
      });
  if (!stored) co_return fail("Failed to store SEK in keychain: " + stored.error().text);
  co_return remembered;
}

Task<Result<void>> sek_clear_session(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                     std::string userId) {
  {
    auto lock = co_await state.lock();
    CO_TRY(state.require_user_or_signed_out(userId));
    state.end_session();
  }
  CO_TRY(co_await forget_session_key(cache, keychain, userId));
  co_return Result<void>();
}

Task<Result<void>> sek_disable_auto_unlock(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                           std::string userId) {
  {
    auto lock = co_await state.lock();
    CO_TRY(state.require_user_or_signed_out(userId));
  }
  CO_TRY(co_await forget_session_key(cache, keychain, userId));
  co_return Result<void>();
}

}  // namespace

void add_session_key_commands(bridge::Commands& commands) {
  commands.add("sek_store_session", bridge::main_window, sek_store_session, {"userId"});
  commands.add("sek_clear_session", bridge::main_window, sek_clear_session, {"userId"});
  commands.add("sek_disable_auto_unlock", bridge::main_window, sek_disable_auto_unlock, {"userId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_error_log(log, "[SEK Manager] {command}: {error}",
                         {"sek_store_session", "sek_clear_session", "sek_disable_auto_unlock"});
  commands.add_log(log,
                   {{"sek_store_session", begins, info,
                     "[SEK Manager] sek_store_session: Starting session store for user: {userId}"},
                    {"sek_store_session", succeeds, info,
                     "[SEK Manager] sek_store_session: Successfully stored SEK session for user: {userId}"},
                    {"sek_clear_session", begins, info,
                     "[SEK Manager] sek_clear_session: Clearing session for user: {userId}"},
                    {"sek_clear_session", succeeds, info,
                     "[SEK Manager] sek_clear_session: Session cleared for user: {userId}"},
                    {"sek_disable_auto_unlock", begins, info,
                     "[SEK Manager] sek_disable_auto_unlock: Removing SEK for user: {userId}"},
                    {"sek_disable_auto_unlock", succeeds, info,
                     "[SEK Manager] sek_disable_auto_unlock: SEK removed from keychain for user: {userId}"}});
}

}  // namespace vostel::account
