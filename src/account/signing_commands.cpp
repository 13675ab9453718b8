#include "account/command_groups.h"
#include "account/key_manager.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "base/log.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

/// The session that a new key pair is created for. Fails if the page has named another account.
Result<const Session*> session_for_new_keys(const KeyManagerState& state,
                                            const std::optional<std::string>& expected_user) {
  if (!state.session()) return fail("DEK not loaded. Please login first.", "User not logged in");
  return expected_user ? state.require_user(*expected_user) : state.session();
}

Task<Result<crypto::GeneratedKeyPair>> km_generate_signing_keypair(
    KeyManagerState& state, std::optional<std::string> expectedUserId) {
  auto lock = co_await state.lock();
  auto* session = CO_TRY(session_for_new_keys(state, expectedUserId));
  auto pair = crypto::generate_signing_key(session->data_key);
  CO_TRY(state.set_signing_key({pair.encrypted_private_key, pair.private_key_nonce}));
  log.info("[KeyManager] km_generate_signing_keypair: Keypair generated and stored in state");
  co_return pair;
}

Task<Result<crypto::GeneratedKeyPair>> km_generate_x25519_keypair(KeyManagerState& state,
                                                                  std::optional<std::string> expectedUserId) {
  auto lock = co_await state.lock();
  auto* session = CO_TRY(session_for_new_keys(state, expectedUserId));
  auto pair = crypto::generate_exchange_key(session->data_key);
  log.info("[KeyManager] km_generate_x25519_keypair: Keypair generated successfully for user: {}",
           session->user_id);
  co_return pair;
}

Task<Result<void>> km_set_signing_key(KeyManagerState& state, std::string encryptedSigningKey,
                                      std::string signingKeyNonce,
                                      std::optional<std::string> signingPublicKey,
                                      std::optional<std::string> expectedUserId) {
  if (encryptedSigningKey.empty() || signingKeyNonce.empty()) co_return fail("Invalid signing key data");
  auto lock = co_await state.lock();
  if (state.session() && expectedUserId) CO_TRY(state.require_user(*expectedUserId));
  co_return state.set_signing_key({std::move(encryptedSigningKey), std::move(signingKeyNonce)},
                                  signingPublicKey.value_or(""));
}

Task<Result<crypto::SignedKeyList>> km_signed_key_list(KeyManagerState& state, std::string userId,
                                                       std::string encryptedX25519PrivateKey,
                                                       std::string x25519PrivateKeyNonce) {
  auto lock = co_await state.lock();
  auto* session = CO_TRY(state.require_user(userId));
  auto signing = CO_TRY(state.load_signing_key(userId));
  auto exchange = crypto::open_exchange_key(
      {std::move(encryptedX25519PrivateKey), std::move(x25519PrivateKeyNonce)}, session->data_key);
  if (!exchange) {
    log.warn("[KeyManager] km_signed_key_list: key exchange key does not open with this vault's key");
    co_return std::unexpected(Error(exchange.error()));
  }
  co_return crypto::sign_key_list(signing, *exchange, userId, now_ms() / 1000);
}

Task<Result<std::string>> km_sign_entry(KeyManagerState& state, std::string entryId, std::string userId,
                                        std::string cekVersion, std::string encryptedCek,
                                        std::string cekNonce, std::string encryptedPayload,
                                        std::string payloadNonce, std::string payloadAad) {
  auto lock = co_await state.lock();
  if (!state.session()) co_return fail("Not logged in");
  auto key = CO_TRY(state.load_signing_key(userId));
  co_return to_base64(crypto::sign_entry(
      key,
      {std::move(entryId), std::move(userId), std::move(cekVersion), std::move(encryptedCek),
       std::move(cekNonce), std::move(encryptedPayload), std::move(payloadNonce), std::move(payloadAad)}));
}

}  // namespace

void add_signing_commands(bridge::Commands& commands) {
  commands.add("km_generate_signing_keypair", bridge::main_window, km_generate_signing_keypair,
               {"expectedUserId"});
  commands.add("km_generate_x25519_keypair", bridge::main_window, km_generate_x25519_keypair,
               {"expectedUserId"});
  commands.add("km_set_signing_key", bridge::main_window, km_set_signing_key,
               {"encryptedSigningKey", "signingKeyNonce", "signingPublicKey", "expectedUserId"});
  commands.add("km_signed_key_list", bridge::main_window, km_signed_key_list,
               {"userId", "encryptedX25519PrivateKey", "x25519PrivateKeyNonce"});
  commands.add("km_sign_entry", bridge::all_windows, km_sign_entry,
               {"entryId", "userId", "cekVersion", "encryptedCek", "cekNonce", "encryptedPayload",
                "payloadNonce", "payloadAad"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  commands.add_error_log(log, "[KeyManager] {command}: Failed: {error}",
                         {"km_generate_signing_keypair", "km_generate_x25519_keypair", "km_set_signing_key",
                          "km_signed_key_list", "km_sign_entry"});
  commands.add_log(log,
                   {{"km_generate_signing_keypair", begins, info,
                     "[KeyManager] km_generate_signing_keypair: Generating Ed25519 keypair"},
                    {"km_generate_x25519_keypair", begins, info,
                     "[KeyManager] km_generate_x25519_keypair: Generating X25519 keypair"},
                    {"km_set_signing_key", begins, debug,
                     "[KeyManager] km_set_signing_key: Setting signing key in session"},
                    {"km_sign_entry", begins, debug, "[KeyManager] km_sign_entry: Signing entry: {entryId}"},
                    {"km_sign_entry", succeeds, debug,
                     "[KeyManager] km_sign_entry: Entry signed successfully: {entryId}"}});
}

}  // namespace vostel::account
