/*
 * Creates recovery words for a data key, turns such words back into the key, and signs challenges
 * with a key derived from it. The data key comes from one of two places: the signed-in session,
 * read under the key manager's lock, or the pending store, where it lies under a flow id and needs
 * no session. On the second path km_recover_dek_into_pending must run before
 * km_sign_recovery_proof_pending, with the same flow id.
 */
#include "account/pending_export_keys.h"
#include "account/server/account_server.h"
#include "account/server/command_groups.h"
#include "account/store/keychain.h"
#include "base/encoding.h"
#include "base/log.h"
#include "crypto/recovery.h"
#include "wire/web/https_client.h"

namespace vostel::account {

namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

/// The recovery words are shown once. The front end stores the blob and its nonce on the account's server,
/// and fetches them when the words are used.
struct RecoveryKeyResult {
  SecureString recovery_key_mnemonic;
  // Blob and nonce belong together: km_recover_dek_into_pending needs both, with the words, to get
  // the data key back.
  Bytes recovery_blob;
  crypto::Nonce recovery_nonce;
};
BOOST_DESCRIBE_STRUCT(RecoveryKeyResult, (), (recovery_key_mnemonic, recovery_blob, recovery_nonce))

struct BoundRecoveryProofKey {
  std::string publicKey;
  // Null if the session has no signing key or the key can't be loaded.
  record::Nullable<std::string> signature;
};
BOOST_DESCRIBE_STRUCT(BoundRecoveryProofKey, (), (publicKey, signature))

Task<Result<RecoveryKeyResult>> km_generate_recovery_key(KeyManagerState& state, cache::Cache& cache,
                                                         Keychain& keychain, wire::web::HttpsClient& https,
                                                         std::optional<CurrentSecretProof> current,
                                                         std::optional<std::string> setupFlowId) {
  auto user_id = CO_TRY(co_await state.signed_in_user_id());
  // Exactly one proof must be given. With both or neither, the two has_value() results are equal
  // and the request is refused; with just one they differ and it goes on.
  if (current.has_value() == setupFlowId.has_value()) co_return fail("Your password could not be confirmed");
  SecureString secret;
  if (current) {
    secret = std::move(current->exportKey);
  } else {
    // This lock ends with the block, so it isn't held during the request to the server.
    auto lock = co_await state.lock();
    // The grant comes from km_login_with_pending_export_key, which leaves a copy of the export key
    // after the first sign-in of a new account. It spares the user typing the password again, and
    // it is asked for by both flow and user.
    auto granted = state.take_setup_grant(*setupFlowId, user_id);
    if (!granted) co_return fail("Confirm your password to create your recovery key");
    secret = std::move(*granted);
  }
  auto server = CO_TRY(co_await fetch_server_dek_wrap(cache, keychain, https, user_id));

  auto lock = co_await state.lock();
  // The session is looked up only now, because the user may have signed out or changed during the
  // fetch. The pointer is used while the lock is held.
  auto* session = CO_TRY(state.require_user(user_id));
  // An export key from a grant goes through the same check as one from the page, so neither route
  // gives out recovery words unless it opens the server's current key.
  CO_TRY(verify_current_secret(*session, secret, server));
  auto [words, wrapped] = crypto::make_recovery_key(session->data_key);
  log.info("[KeyManager] km_generate_recovery_key: Recovery key generated for user: {}", user_id);
  co_return RecoveryKeyResult{std::move(words), std::move(wrapped.bytes), wrapped.nonce};
}

Result<void> km_recover_dek_into_pending(PendingExportKeyStore& pending, std::string flowId,
                                         SecureString recoveryKeyMnemonic, Bytes recoveryBlob,
                                         Bytes recoveryNonce) {
  // The nonce arrives as bytes of any length and must become a fixed array of 12; with 11 or 13
  // bytes the command ends before the words are tried.
  auto nonce = crypto::nonce_from(recoveryNonce);
  if (!nonce) return fail("Nonce must be exactly 12 bytes");
  // TRY returns before put_recovered is called if the words don't open the blob, so a failed
  // attempt stores nothing.
  pending.put_recovered(std::move(flowId), TRY(crypto::open_recovery_key(recoveryKeyMnemonic,
                                                                         {std::move(recoveryBlob), *nonce})));
  return {};
}

// The proof key is derived from the data key and the user id, so it need not be stored: the same
// pair leads to the same key, and a key recovered from the words can sign for it too.
Task<Result<std::string>> km_recovery_proof_public_key(KeyManagerState& state, std::string userId) {
  auto lock = co_await state.lock();
  auto* session = CO_TRY(state.require_user(userId));
  co_return to_base64(crypto::recovery_proof_key(session->data_key, userId).public_key());
}

// Gives the same public key as km_recovery_proof_public_key, and adds a signature over it by the
// account's signing key where there is one.
Task<Result<BoundRecoveryProofKey>> km_bound_recovery_proof_public_key(KeyManagerState& state,
                                                                       std::string userId) {
  auto lock = co_await state.lock();
  auto* session = CO_TRY(state.require_user(userId));
  auto proof_key = crypto::recovery_proof_key(session->data_key, userId).public_key();
  BoundRecoveryProofKey bound{to_base64(proof_key), {}};
  if (!session->signing_key) co_return bound;
  // A signing key that doesn't load is only logged, and the page still gets the public key without
  // a signature. If the key loads but signing fails, CO_TRY below fails the whole command.
  auto signing_key = state.load_signing_key(userId);
  if (!signing_key) {
    log.warn("[KeyManager] km_bound_recovery_proof_public_key: signing key unusable: {}",
             signing_key.error().detail);
    co_return bound;
  }
  bound.signature = {to_base64(CO_TRY(crypto::sign_recovery_proof_key(*signing_key, userId, proof_key)))};
  co_return bound;
}

Task<Result<std::string>> km_sign_recovery_proof(KeyManagerState& state, std::string userId,
                                                 std::string purpose, std::string challenge) {
  auto lock = co_await state.lock();
  auto* session = CO_TRY(state.require_user(userId));
  co_return to_base64(CO_TRY(crypto::sign_recovery_proof(session->data_key, userId, purpose, challenge)));
}

// The counterpart of km_sign_recovery_proof for a user who isn't signed in: the data key is the
// one recovered in this flow. It is read through a pointer and stays in the store, where
// km_rewrap_dek_with_pending_export_key looks for it later.
Result<std::string> km_sign_recovery_proof_pending(PendingExportKeyStore& pending, std::string flowId,
                                                   std::string userId, std::string purpose,
                                                   std::string challenge) {
  auto* data_key = TRY(pending.recovered(flowId));
  return to_base64(TRY(crypto::sign_recovery_proof(*data_key, userId, purpose, challenge)));
}

}  // namespace

void add_recovery_commands(bridge::Commands& commands) {
  // The names are those of the arguments that the page sends, in the order of the function's last
  // parameters. Parameters before them, such as the state and the cache, aren't listed.
  commands.add("km_generate_recovery_key", bridge::main_window, km_generate_recovery_key,
               {"current", "setupFlowId"});
  commands.add("km_recover_dek_into_pending", bridge::main_window, km_recover_dek_into_pending,
               {"flowId", "recoveryKeyMnemonic", "recoveryBlob", "recoveryNonce"});
  commands.add("km_recovery_proof_public_key", bridge::main_window, km_recovery_proof_public_key, {"userId"});
  commands.add("km_bound_recovery_proof_public_key", bridge::main_window, km_bound_recovery_proof_public_key,
               {"userId"});
  commands.add("km_sign_recovery_proof", bridge::main_window, km_sign_recovery_proof,
               {"userId", "purpose", "challenge"});
  commands.add("km_sign_recovery_proof_pending", bridge::main_window, km_sign_recovery_proof_pending,
               {"flowId", "userId", "purpose", "challenge"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // km_generate_recovery_key is absent here because it has a failure line of its own below; in
  // both lists its errors would be logged twice.
  commands.add_error_log(
      log, "[KeyManager] {command}: {error}",
      {"km_recover_dek_into_pending", "km_recovery_proof_public_key", "km_bound_recovery_proof_public_key",
       "km_sign_recovery_proof", "km_sign_recovery_proof_pending"});
  // Of the arguments, these lines print only the flow id, so neither the recovery words nor the
  // blob reach the log.
  commands.add_log(log, {{"km_generate_recovery_key", begins, info,
                          "[KeyManager] km_generate_recovery_key: Starting recovery key generation"},
                         {"km_generate_recovery_key", fails, error,
                          "[KeyManager] km_generate_recovery_key: Failed to generate recovery key: {error}"},
                         {"km_recover_dek_into_pending", begins, info,
                          "[KeyManager] km_recover_dek_into_pending: flow_id={flowId}"}});
}

}  // namespace vostel::account
