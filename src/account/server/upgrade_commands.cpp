/*
 * Prepares and completes the move of an open local vault to a server account. The page first has
 * km_local_vault_authorize_upgrade confirm the password, then gets everything the server must
 * store from km_local_vault_prepare_upgrade, and calls km_local_vault_finish_upgrade once the
 * server has the account. The first two are tied together by the flow id and the pending export
 * key, which each puts back for the next step. km_local_vault_server_matches changes nothing in
 * the vault and only compares keys.
 */
#include "account/held_database.h"
#include "account/local_vault.h"
#include "account/pending_export_keys.h"
#include "account/server/command_groups.h"
#include "account/server/encryption_data.h"
#include "account/store/registry.h"
#include "account/store/restore.h"
#include "base/encoding.h"
#include "base/log.h"
#include "crypto/recovery.h"
#include "rt/file_threads.h"

/// Turns a local vault into an account of a server. It keeps its data key, so all its entries stay readable.
/// The pages send the requests to the server; these commands prepare their contents.
namespace vostel::account {

struct LocalVaultUpgradeBundle {
  WrappedDekRecord encryption;
  // Must be the version that encryption was sealed with; km_local_vault_prepare_upgrade refuses to
  // build a bundle if the two differ.
  int32_t dekVersion;
  std::string recoveryBlob, recoveryNonce;
  bool recoveryConfirmed;
  std::string signingPublicKey, encryptedSigningKey, signingKeyNonce;
  std::string recoveryProofPublicKey, recoveryProofKeySignature;
};
BOOST_DESCRIBE_STRUCT(LocalVaultUpgradeBundle, (),
                      (encryption, dekVersion, recoveryBlob, recoveryNonce, recoveryConfirmed,
                       signingPublicKey, encryptedSigningKey, signingKeyNonce, recoveryProofPublicKey,
                       recoveryProofKeySignature))

namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

/// Whether the server's encryption data opens to the data key of the open vault.
Task<Result<bool>> km_local_vault_server_matches(KeyManagerState& state, PendingExportKeyStore& pending,
                                                 cache::Cache& cache, std::string userId, std::string flowId,
                                                 std::string encryptedDek, std::string dekNonce,
                                                 int32_t dekVersion) {
  auto held = CO_TRY(co_await state.lock(cache));
  auto* session = CO_TRY(held->require_user(userId));
  // The loaded vault isn't used. Loading it makes the command fail for an account whose local
  // vault can't be loaded.
  CO_TRY(co_await load_local_vault(cache, userId));
  auto sealed = crypto::from_text({std::move(encryptedDek), std::move(dekNonce)});
  // Texts that don't decode are an answer, not an error: such data can't belong to this vault.
  if (!sealed) co_return false;

  auto lease = CO_TRY(pending.take(flowId));
  auto export_key = crypto::read_export_key(lease.text());
  // Put back before the result is looked at, so that an export key that can't be read is returned
  // to the store as well.
  std::move(lease).put_back();
  if (!export_key) co_return std::unexpected(std::move(export_key.error()));
  auto data_key = crypto::unwrap_data_key(*sealed, *export_key, userId, dekVersion);
  // A key that doesn't open counts as no match. One that opens must also equal the session's,
  // since the same password could have sealed a different data key.
  co_return data_key && *data_key == session->data_key;
}

Task<Result<void>> km_local_vault_authorize_upgrade(KeyManagerState& state, PendingExportKeyStore& pending,
                                                    cache::Cache& cache, std::string userId,
                                                    std::string flowId, SecureString password) {
  // The returned lock is kept to the end, so the account can't change between the password check
  // and the record of it.
  auto lock = CO_TRY(co_await confirm_password(state, cache, std::move(userId), std::move(password)));
  auto lease = CO_TRY(pending.take(flowId));
  // Ties the permission to this flow and this export key. If another key is stored under the flow
  // id afterwards, it won't fit the permission in km_local_vault_prepare_upgrade.
  state.record_upgrade_authorization(std::move(flowId), lease.text());
  std::move(lease).put_back();
  co_return Result<void>();
}

Task<Result<LocalVaultUpgradeBundle>> km_local_vault_prepare_upgrade(KeyManagerState& state,
                                                                     PendingExportKeyStore& pending,
                                                                     cache::Cache& cache, std::string userId,
                                                                     std::string flowId, int32_t dekVersion) {
  auto held = CO_TRY(co_await state.lock(cache));
  // A reference into the session, not a copy; it is good only as long as held keeps the lock,
  // which here is until the function returns.
  const crypto::Key32& data_key = CO_TRY(held->require_user(userId))->data_key;
  auto lease = CO_TRY(pending.take(flowId));
  // The export key goes back on refusal, so the user can confirm the password and try again in the
  // same flow.
  if (!state.take_upgrade_authorization(flowId, lease.text())) {
    std::move(lease).put_back();
    co_return fail("Confirm this account's password to turn it into a cloud account");
  }
  auto vault = CO_TRY(co_await load_local_vault(cache, userId));
  const LocalVaultRecord& record = vault->record;
  // The server stores the version beside the sealed key, which is bound to it: if they differed, the key
  // could never be opened.
  if (dekVersion != record.dekVersion)
    co_return fail(
        fmt::format("The key of this vault has version {}, not {}", record.dekVersion, dekVersion));

  auto export_key = CO_TRY(crypto::read_export_key(lease.text()));
  auto encryption = CO_TRY(wrap_dek_with_export_key(data_key, export_key, userId, dekVersion));
  // The vault's signing key is opened only to sign the recovery proof key. The bundle passes on
  // its stored ciphertext and nonce unchanged, since the data key that seals them stays the same.
  auto signing_key = CO_TRY(crypto::open_signing_key(record.signingKey, data_key));
  auto proof_key = crypto::recovery_proof_key(data_key, userId).public_key();
  auto signature = CO_TRY(crypto::sign_recovery_proof_key(signing_key, userId, proof_key));
  std::move(lease).put_back();
  log.info("[KeyManager] km_local_vault_prepare_upgrade: local account {} wrapped for its server", userId);

  // The recovery blob is only turned into text, not made anew. It still holds the same data key,
  // so recovery words the user already has keep working.
  auto recovery = crypto::to_text(record.recovery);
  co_return LocalVaultUpgradeBundle{
      .encryption = std::move(encryption),
      .dekVersion = record.dekVersion,
      .recoveryBlob = std::move(recovery.ciphertext),
      .recoveryNonce = std::move(recovery.nonce),
      .recoveryConfirmed = record.recoveryConfirmed,
      .signingPublicKey = record.signingPublicKey,
      .encryptedSigningKey = record.signingKey.ciphertext,
      .signingKeyNonce = record.signingKey.nonce,
      .recoveryProofPublicKey = to_base64(proof_key),
      .recoveryProofKeySignature = to_base64(signature),
  };
}

/// Deletes the local vault after the account was recorded with its server.
Task<Result<void>> km_local_vault_finish_upgrade(KeyManagerState& state, cache::Cache& cache,
                                                 Keychain& keychain, std::string userId) {
  {
    // The block limits the lock to the database step; the registry and keychain work below runs
    // without it.
    auto held = CO_TRY(co_await state.lock(cache));
    auto data_key = CO_TRY(held->require_user(userId))->data_key.clone();
    // Two kinds of failure come back: CO_TRY passes on a database error, while a refusal is a
    // successful call that says why the vault must stay. A refusal ends the command before the
    // keychain is touched.
    auto refusal = CO_TRY(co_await held.use(
        [userId, data_key = std::move(data_key)](cache::Database& db, const crypto::DeviceKeys& keys) {
          return finish_local_upgrade(db, keys, userId, data_key);
        }));
    if (refusal) co_return fail(std::move(refusal->reason));
  }
  auto account = CO_TRY(co_await cache.use([userId](cache::Database& db, const crypto::DeviceKeys& keys) {
    return read_registry_entry(db, keys, userId);
  }));
  // The entry supplies the server's origin. Without an entry there is nowhere to move the
  // keychain's key, and the step is skipped.
  if (account) {
    // Runs on another thread because keychain calls can block. The user id and origin are the
    // job's own copies, but the keychain is held by reference and must outlive the job.
    CO_TRY(co_await rt::run_abandonable([&keychain, userId, origin = std::move(account->authOrigin)] {
      return keychain.move_sek_to_server(userId, origin);
    }));
  }
  log.info("[KeyManager] km_local_vault_finish_upgrade: {} now has a server", userId);
  co_return Result<void>();
}

}  // namespace

// The names must match what the pages send and follow the order of each function's last
// parameters; state, stores and cache are left out.
void add_upgrade_commands(bridge::Commands& commands) {
  commands.add("km_local_vault_server_matches", bridge::main_window, km_local_vault_server_matches,
               {"userId", "flowId", "encryptedDek", "dekNonce", "dekVersion"});
  commands.add("km_local_vault_authorize_upgrade", bridge::main_window, km_local_vault_authorize_upgrade,
               {"userId", "flowId", "password"});
  commands.add("km_local_vault_prepare_upgrade", bridge::main_window, km_local_vault_prepare_upgrade,
               {"userId", "flowId", "dekVersion"});
  commands.add("km_local_vault_finish_upgrade", bridge::main_window, km_local_vault_finish_upgrade,
               {"userId"});

  commands.add_error_log(log, "[KeyManager] {command}: {error}",
                         {"km_local_vault_server_matches", "km_local_vault_authorize_upgrade",
                          "km_local_vault_prepare_upgrade", "km_local_vault_finish_upgrade"});
}

}  // namespace vostel::account
