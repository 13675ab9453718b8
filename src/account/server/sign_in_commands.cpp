/*
 * Signs accounts in with an export key, creates and re-wraps their data keys, and manages export
 * keys that wait under a flow id. A new account first runs
 * km_setup_encryption_with_pending_export_key, the page stores the wrapped key, and
 * km_login_with_pending_export_key then opens it. Both sign-in commands check the version floor,
 * take the key manager's lock, start the session, release the lock and only then write to the
 * database. Commands that use a pending key but are not the flow's last step put it back, so that
 * the next command finds it.
 */
#include "account/pending_export_keys.h"
#include "account/server/account_server.h"
#include "account/server/command_groups.h"
#include "account/store/keychain.h"
#include "account/store/local_vault_rows.h"
#include "base/log.h"
#include "cache/metadata.h"
#include "wire/web/https_client.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};
constexpr Log floor_log{"vostel_lib::crypto::dek_floor"};

/// Rejects a data key that is older than one this device has already used. If the floor can't be read, the
/// sign-in continues.
Task<Result<void>> check_floor(cache::Cache& cache, std::string user_id, int32_t offered) {
  auto floor = co_await cache.use(
      [user_id = std::move(user_id)](cache::Database& db) { return cache::read_dek_floor(db, user_id); });
  // A failed read becomes nullopt, which stands for no floor. With a readable floor of 4, an
  // offered version 3 is refused.
  if (!floor) floor_log.warn("[DekFloor] record unreadable; no floor: {}", floor.error().text);
  co_return cache::check_dek_floor(floor.value_or(std::nullopt), offered);
}

/// Signs the account in and returns its data key. Needs the lock. If the key doesn't open, nothing changes.
Task<Result<crypto::Key32>> login_with_export_key(KeyManagerState& state, SignInWish wish,
                                                  SecretBytes export_key, UserEncryptionData data,
                                                  std::string user_id) {
  // The wish dates from the start of the command, before its waits. It is checked here, under the
  // lock, so that a sign-in that is no longer wanted ends before it replaces the session.
  CO_TRY(state.require_wanted(wish));
  auto data_key = CO_TRY(open_data_key(data, export_key, user_id));
  // The session gets a clone because the caller still needs the data key for note_sign_in. It
  // starts without a signing key, which is added below.
  state.begin_session({user_id, data_key.clone(), data.dekVersion, std::nullopt});
  // Ciphertext and nonce are of use only together; if just one is present, the session stays
  // without a signing key. Failing to load the key doesn't undo the sign-in either.
  if (data.encryptedSigningKey && data.signingKeyNonce) {
    log.debug("[KeyManager] login_with_export_key: Storing signing key in session");
    auto kept =
        state.set_signing_key({std::move(*data.encryptedSigningKey), std::move(*data.signingKeyNonce)});
    if (!kept) log.warn("[KeyManager] login_with_export_key: signing key not loaded: {}", kept.error().text);
  }
  log.info("[KeyManager] login_with_export_key: Login successful for user: {}", user_id);
  co_return data_key;
}

/// Records a sign-in in the database. The sign-in succeeds even if this fails.
Task<> note_sign_in(cache::Cache& cache, std::string user_id, int32_t version, crypto::Key32 data_key) {
  auto raised = co_await cache.use(
      [user_id, version](cache::Database& db) { return cache::raise_dek_floor(db, user_id, version); });
  if (!raised) {
    floor_log.error("[DekFloor] record not written: {}", raised.error().text);
    // Without a recorded version the local vault's row is left alone too.
    co_return;
  }
  // If the account was a local vault before, its row would otherwise remain.
  auto dropped = co_await cache.use(
      [user_id, data_key = std::move(data_key)](cache::Database& db, const crypto::DeviceKeys& keys) {
        return drop_superseded_local_vault(db, keys, user_id, data_key);
      });
  // There are three outcomes: an error is a warning, true means that a row was dropped, and false,
  // when there was nothing to drop, isn't logged.
  if (!dropped)
    log.warn("[KeyManager] Could not check for a local vault left from an upgrade: {}", dropped.error().text);
  else if (*dropped)
    log.info("[KeyManager] Dropped the local vault {}", user_id);
}

Task<Result<void>> km_login_with_export_key(KeyManagerState& state, cache::Cache& cache,
                                            SecureString exportKey, UserEncryptionData encryptionData,
                                            std::string userId) {
  // Made before the first wait, so that it marks the moment the user asked and not the moment the
  // lock became free.
  auto wish = state.wish_to_sign_in();
  // Copied now because encryptionData is moved into the login before note_sign_in needs the
  // version.
  auto version = encryptionData.dekVersion;
  auto export_key = CO_TRY(crypto::read_export_key(exportKey));
  CO_TRY(co_await check_floor(cache, userId, version));
  // Held in an optional so that it can be released before the function ends: the database work in
  // note_sign_in then doesn't block other users of the key manager.
  auto lock = std::optional(co_await state.lock());
  auto data_key = CO_TRY(co_await login_with_export_key(state, std::move(wish), std::move(export_key),
                                                        std::move(encryptionData), userId));
  lock.reset();
  co_await note_sign_in(cache, std::move(userId), version, std::move(data_key));
  co_return Result<void>();
}

Task<Result<void>> km_login_with_pending_export_key(KeyManagerState& state, PendingExportKeyStore& pending,
                                                    cache::Cache& cache, std::string flowId,
                                                    UserEncryptionData encryptionData, std::string userId) {
  auto wish = state.wish_to_sign_in();
  auto version = encryptionData.dekVersion;
  CO_TRY(co_await check_floor(cache, userId, version));
  auto lock = std::optional(co_await state.lock());
  // Taken under the lock, as the clear commands also run under it and so can't remove the key
  // halfway through the sign-in.
  auto lease = CO_TRY(pending.take(flowId));
  // Filled only if km_setup_encryption_with_pending_export_key ran for this flow, that is, for a
  // new account; otherwise look() finds nothing and no grant is made.
  auto setup = state.take_pending_setup(flowId);
  auto export_key = CO_TRY(crypto::read_export_key(lease.text()));
  auto data_key = CO_TRY(co_await login_with_export_key(state, std::move(wish), std::move(export_key),
                                                        std::move(encryptionData), userId));
  // Leaves a copy of the export key for km_generate_recovery_key, which can then create the first
  // recovery words from the flow id alone. It comes after the login, so a failed sign-in grants
  // nothing.
  if (setup.look()) state.grant_setup(std::move(setup), lease.text().clone());
  lock.reset();
  co_await note_sign_in(cache, std::move(userId), version, std::move(data_key));
  co_return Result<void>();
}

Task<Result<WrappedDekRecord>> km_setup_encryption_with_pending_export_key(KeyManagerState& state,
                                                                           PendingExportKeyStore& pending,
                                                                           std::string flowId,
                                                                           std::string userId,
                                                                           int32_t dekVersion) {
  auto lock = co_await state.lock();
  auto lease = CO_TRY(pending.take(flowId));
  auto export_key = CO_TRY(crypto::read_export_key(lease.text()));
  // The new data key leaves this function only in wrapped form. The session gets it when the page
  // signs in with the stored record, which must carry the same user id and version, or it won't
  // open.
  auto data_key = crypto::Key32::random();
  auto wrapped = CO_TRY(wrap_dek_with_export_key(data_key, export_key, userId, dekVersion));
  // Remembers a hash of the data key, not the key. Wrapping comes first, so a failure there
  // records no setup.
  state.set_pending_setup({std::move(flowId), std::move(userId), crypto::sha256(data_key)});
  // The sign-in that follows takes the same export key from the store again.
  std::move(lease).put_back();
  co_return wrapped;
}

Task<Result<WrappedDekRecord>> km_rewrap_dek_with_export_key(KeyManagerState& state, cache::Cache& cache,
                                                             Keychain& keychain,
                                                             wire::web::HttpsClient& https,
                                                             SecureString newExportKey,
                                                             CurrentSecretProof current) {
  auto user_id = CO_TRY(co_await state.signed_in_user_id());
  // Fetched before the lock is taken, so that a slow server doesn't hold up the key manager. The
  // session is therefore looked up again afterwards.
  auto server = CO_TRY(co_await fetch_server_dek_wrap(cache, keychain, https, user_id));
  auto export_key = CO_TRY(crypto::read_export_key(newExportKey));
  auto lock = co_await state.lock();
  // Gives a signed-out user a message of their own; require_user below deals with another account
  // having signed in meanwhile.
  if (!state.session()) co_return fail("Not logged in");
  auto* session = CO_TRY(state.require_user(user_id));
  CO_TRY(verify_current_secret(*session, current.exportKey, server));
  // Data key and version stay as they are and only the wrapping changes, so existing entries
  // remain readable and the device's version floor still fits.
  co_return wrap_dek_with_export_key(session->data_key, export_key, user_id, session->dek_version);
}

Result<WrappedDekRecord> km_rewrap_dek_with_pending_export_key(PendingExportKeyStore& pending,
                                                               std::string flowId, std::string userId,
                                                               int32_t dekVersion) {
  // Needs km_recover_dek_into_pending to have run in this flow. If there is no recovered key, the
  // command ends before it touches the pending export key.
  auto data_key = TRY(pending.take_recovered(flowId));
  auto lease = TRY(pending.take(flowId));
  auto export_key = TRY(crypto::read_export_key(lease.text()));
  auto wrapped = TRY(wrap_dek_with_export_key(data_key, export_key, userId, dekVersion));
  // Put back so that the flow can go on to sign in with the new password.
  std::move(lease).put_back();
  return wrapped;
}

void pending_export_key_store(PendingExportKeyStore& pending, std::string flowId, SecureString exportKey) {
  pending.put(std::move(flowId), std::move(exportKey));
}

Task<> pending_export_key_clear(KeyManagerState& state, PendingExportKeyStore& pending, std::string flowId) {
  auto lock = co_await state.lock();
  // A grant holds its own copy of the export key, so clearing the pending store alone would leave
  // that copy behind. Both are cleared under one lock.
  state.drop_grants_of(flowId);
  pending.clear(flowId);
}

Task<> pending_export_key_clear_all_except(KeyManagerState& state, PendingExportKeyStore& pending,
                                           std::string flowId) {
  auto lock = co_await state.lock();
  state.drop_grants_except(flowId);
  pending.clear_all_except(flowId);
}

Task<> pending_export_key_clear_all(KeyManagerState& state, PendingExportKeyStore& pending) {
  auto lock = co_await state.lock();
  // With nullopt no flow is excepted, so grants and pending keys of every flow go.
  state.drop_grants_except(std::nullopt);
  pending.clear_all_except(std::nullopt);
}

}  // namespace

void add_sign_in_commands(bridge::Commands& commands) {
  commands.add("km_login_with_export_key", bridge::main_window, km_login_with_export_key,
               {"exportKey", "encryptionData", "userId"});
  commands.add("km_login_with_pending_export_key", bridge::main_window, km_login_with_pending_export_key,
               {"flowId", "encryptionData", "userId"});
  commands.add("km_setup_encryption_with_pending_export_key", bridge::main_window,
               km_setup_encryption_with_pending_export_key, {"flowId", "userId", "dekVersion"});
  commands.add("km_rewrap_dek_with_export_key", bridge::main_window, km_rewrap_dek_with_export_key,
               {"newExportKey", "current"});
  commands.add("km_rewrap_dek_with_pending_export_key", bridge::main_window,
               km_rewrap_dek_with_pending_export_key, {"flowId", "userId", "dekVersion"});
  commands.add("pending_export_key_store", bridge::main_window, pending_export_key_store,
               {"flowId", "exportKey"});
  commands.add("pending_export_key_clear", bridge::main_window, pending_export_key_clear, {"flowId"});
  commands.add("pending_export_key_clear_all_except", bridge::main_window,
               pending_export_key_clear_all_except, {"flowId"});
  commands.add("pending_export_key_clear_all", bridge::main_window, pending_export_key_clear_all);

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // The pending_export_key commands aren't listed, as they return no result that could hold an
  // error.
  commands.add_error_log(log, "[KeyManager] {command}: {error}",
                         {"km_login_with_export_key", "km_login_with_pending_export_key",
                          "km_setup_encryption_with_pending_export_key", "km_rewrap_dek_with_export_key",
                          "km_rewrap_dek_with_pending_export_key"});
  // The lines name users and flows but none of the export keys that come with the calls.
  commands.add_log(log,
                   {{"km_login_with_export_key", begins, info,
                     "[KeyManager] km_login_with_export_key: Starting login for user_id: {userId}"},
                    {"km_login_with_pending_export_key", begins, info,
                     "[KeyManager] km_login_with_pending_export_key: Starting login for user_id={userId} "
                     "flow_id={flowId}"},
                    {"km_setup_encryption_with_pending_export_key", begins, info,
                     "[KeyManager] km_setup_encryption_with_pending_export_key: flow_id={flowId}"},
                    {"km_rewrap_dek_with_export_key", begins, info,
                     "[KeyManager] km_rewrap_dek_with_export_key: Re-wrapping loaded DEK"},
                    {"km_rewrap_dek_with_pending_export_key", begins, info,
                     "[KeyManager] km_rewrap_dek_with_pending_export_key: flow_id={flowId}"}});
}

}  // namespace vostel::account
