#include "account/command_groups.h"
#include "account/held_database.h"
#include "account/last_account.h"
#include "account/session_key.h"
#include "account/store/restore.h"
#include "base/log.h"
#include "rt/file_threads.h"

/// Opens an account on this device without its password or without its server.
namespace vostel::account {

struct OfflineRestoreResult {
  bool success;
  record::Nullable<std::string> userId, snapshotJson;
  record::Nullable<std::string> reason;  ///< why it failed: a word that the pages know
};
BOOST_DESCRIBE_STRUCT(OfflineRestoreResult, (), (success, userId, snapshotJson, reason))

namespace {

constexpr Log log{"vostel_lib::cache::secure_state"};

using cache::Database;
using crypto::DeviceKeys;

/// Runs a group of statements for an account while no other account can sign in.
template <class Group>
auto use_for(KeyManagerState& state, cache::Cache& cache, std::string user_id, Group group)
    -> decltype(cache.use(std::move(group))) {
  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user_or_signed_out(user_id));
  co_return co_await held.use(std::move(group));
}

Task<Result<void>> cache_store_local_user_state(KeyManagerState& state, cache::Cache& cache,
                                                std::string userId,
                                                std::optional<std::string> selectedTeamIdsJson,
                                                std::optional<std::string> lastTeamId) {
  return use_for(state, cache, userId, [=](Database& db) {
    return store_local_user_state(db, userId, selectedTeamIdsJson, lastTeamId);
  });
}

Task<Result<std::optional<LocalUserState>>> cache_load_local_user_state(KeyManagerState& state,
                                                                        cache::Cache& cache,
                                                                        std::string userId) {
  return use_for(state, cache, userId, [=](Database& db) { return load_local_user_state(db, userId); });
}

Task<Result<std::optional<std::string>>> cache_lookup_user_id_by_email(cache::Cache& cache,
                                                                       std::string email) {
  return cache.use([email = std::move(email)](Database& db, const DeviceKeys& keys) {
    return lookup_local_account(db, keys, email);
  });
}

Task<Result<void>> cache_store_remembered_session(KeyManagerState& state, cache::Cache& cache,
                                                  std::string userId, std::string encryptedDekLocal,
                                                  std::string sekNonce, int32_t dekVersion,
                                                  int64_t createdAt) {
  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user(userId));
  RememberedSession session{std::move(userId), std::move(encryptedDekLocal), std::move(sekNonce), dekVersion,
                            createdAt};
  co_return co_await held.use([session = std::move(session)](Database& db, const DeviceKeys& keys) {
    return store_remembered_session(db, keys, session);
  });
}

Task<Result<std::optional<RememberedSession>>> cache_load_remembered_session(KeyManagerState& state,
                                                                             cache::Cache& cache,
                                                                             std::string userId) {
  return use_for(state, cache, userId, [=](Database& db, const DeviceKeys& keys) {
    return load_remembered_session(db, keys, userId);
  });
}

Task<Result<void>> cache_delete_remembered_session(KeyManagerState& state, cache::Cache& cache,
                                                   std::string userId) {
  return use_for(state, cache, userId, [=](Database& db, const DeviceKeys& keys) {
    return forget_remembered_session(db, keys, userId);
  });
}

/// The key with which the account's server signs permits, as this device recorded it.
Task<Result<std::optional<std::string>>> recorded_permit_key(cache::Cache& cache, Keychain& keychain,
                                                             std::string user_id) {
  auto slot = CO_TRY(co_await read_account_slot(cache, user_id));
  auto vault = CO_TRY(co_await rt::run_abandonable([&keychain] { return keychain.read_unified_vault(); }));
  auto* entry = lookup_account_entry(*vault, user_id, slot);
  if (!entry || !entry->permit_key) co_return std::nullopt;
  co_return std::string(entry->permit_key->view());
}

Task<Result<void>> cache_store_offline_session(KeyManagerState& state, cache::Cache& cache,
                                               Keychain& keychain, std::string userId, std::string email,
                                               std::optional<std::string> displayName,
                                               SecureString snapshotJson, int64_t expiresAt,
                                               int64_t lastRefreshedAt, int64_t createdAt) {
  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user_or_signed_out(userId));
  auto text = CO_TRY(parse_offline_snapshot(snapshotJson));
  auto snapshot = CO_TRY(parse_offline_session_snapshot(text));
  if (snapshot.userId != userId) co_return fail("Snapshot user mismatch");
  if (snapshot.expiresAt != expiresAt || snapshot.lastRefreshedAt != lastRefreshedAt ||
      snapshot.createdAt != createdAt)
    co_return fail("Snapshot timestamp mismatch");

  auto permit_key = CO_TRY(co_await recorded_permit_key(cache, keychain, userId));
  if (!permit_key)
    co_return fail("No offline permit key from this account's server is recorded on this device");
  OfflineSession session{std::move(text), std::move(snapshot)};
  co_return co_await held.use(
      [=, session = std::move(session)](Database& db, const DeviceKeys& keys) -> cache::CacheResult<void> {
        TRY(check_offline_permit(session.snapshot, userId, keys.device_id, expiresAt, permit_key));
        return store_offline_session(db, keys, session, email, displayName);
      });
}

Task<Result<std::optional<std::string>>> cache_load_offline_session(KeyManagerState& state,
                                                                    cache::Cache& cache, Keychain& keychain,
                                                                    std::string userId) {
  auto permit_key = CO_TRY(co_await recorded_permit_key(cache, keychain, userId));
  auto session = CO_TRY(co_await use_for(state, cache, userId, [=](Database& db, const DeviceKeys& keys) {
    return load_offline_session(db, keys, userId, permit_key);
  }));
  if (!session) co_return std::nullopt;
  co_return std::move(session->snapshot_json);
}

Task<Result<void>> cache_delete_offline_session(KeyManagerState& state, cache::Cache& cache,
                                                std::string userId) {
  return use_for(state, cache, userId, [=](Database& db, const DeviceKeys& keys) {
    return delete_offline_session(db, keys, userId);
  });
}

OfflineRestoreResult session_not_restored(std::string reason) {
  return {.success = false, .reason = {reason}};
}

/// Without a requested account the device chooses one.
Task<Result<OfflineRestoreResult>> restore_session(KeyManagerState& state, cache::Cache& cache,
                                                   Keychain& keychain, std::optional<std::string> requested) {
  auto wish = state.wish_to_sign_in();
  {
    auto lock = co_await state.lock();
    if (requested && state.session() && state.session()->user_id != *requested)
      co_return session_not_restored("another_account_unlocked");
    wish.scope = state.scope();
  }
  auto found = CO_TRY(co_await cache.use([&keychain, requested](Database& db, const DeviceKeys& keys) {
    return restore_local_session(db, keys, keychain, requested);
  }));
  if (auto* refusal = std::get_if<Refusal>(&found)) co_return session_not_restored(refusal->reason);
  auto& [remembered, offline, slot] = std::get<RestoredSession>(found);
  std::string user_id = remembered.userId;

  Session session{user_id,
                  CO_TRY(co_await sek_load_session(keychain, user_id, slot,
                                                   {std::move(remembered.encryptedDekLocal),
                                                    std::move(remembered.sekNonce), remembered.dekVersion})),
                  remembered.dekVersion, std::nullopt};
  auto& stored = offline.snapshot.encryptionData;
  if (stored.encryptedSigningKey && stored.signingKeyNonce)
    session.signing_key = {std::move(*stored.encryptedSigningKey), std::move(*stored.signingKeyNonce)};
  if (!CO_TRY(co_await sign_in_restored(state, cache, keychain, std::move(session), wish)))
    co_return session_not_restored("another_account_unlocked");
  log.info(
      "[SecureState] Local session restored successfully for user_id={} via remembered session + verified "
      "offline permit",
      user_id);
  co_return OfflineRestoreResult{
      .success = true, .userId = {std::move(user_id)}, .snapshotJson = {std::move(offline.snapshot_json)}};
}

Task<Result<OfflineRestoreResult>> cache_try_restore_local_session(KeyManagerState& state,
                                                                   cache::Cache& cache, Keychain& keychain) {
  return restore_session(state, cache, keychain, std::nullopt);
}

Task<Result<OfflineRestoreResult>> cache_try_restore_local_session_for_user(KeyManagerState& state,
                                                                            cache::Cache& cache,
                                                                            Keychain& keychain,
                                                                            std::string userId) {
  return restore_session(state, cache, keychain, std::move(userId));
}

}  // namespace

void add_session_commands(bridge::Commands& commands) {
  commands.add("cache_store_local_user_state", bridge::main_window, cache_store_local_user_state,
               {"userId", "selectedTeamIdsJson", "lastTeamId"});
  commands.add("cache_load_local_user_state", bridge::all_windows, cache_load_local_user_state, {"userId"});
  commands.add("cache_lookup_user_id_by_email", bridge::main_window, cache_lookup_user_id_by_email,
               {"email"});
  commands.add("cache_store_remembered_session", bridge::main_window, cache_store_remembered_session,
               {"userId", "encryptedDekLocal", "sekNonce", "dekVersion", "createdAt"});
  commands.add("cache_load_remembered_session", bridge::main_window, cache_load_remembered_session,
               {"userId"});
  commands.add("cache_delete_remembered_session", bridge::main_window, cache_delete_remembered_session,
               {"userId"});
  commands.add(
      "cache_store_offline_session", bridge::main_window, cache_store_offline_session,
      {"userId", "email", "displayName", "snapshotJson", "expiresAt", "lastRefreshedAt", "createdAt"});
  commands.add("cache_load_offline_session", bridge::main_window, cache_load_offline_session, {"userId"});
  commands.add("cache_delete_offline_session", bridge::main_window, cache_delete_offline_session, {"userId"});
  commands.add("cache_try_restore_local_session", bridge::main_window, cache_try_restore_local_session);
  commands.add("cache_try_restore_local_session_for_user", bridge::main_window,
               cache_try_restore_local_session_for_user, {"userId"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  for (auto command : {"cache_load_remembered_session", "cache_delete_remembered_session",
                       "cache_store_offline_session", "cache_load_offline_session",
                       "cache_delete_offline_session", "cache_try_restore_local_session_for_user"})
    commands.add_log(log, {{command, begins, info, "[SecureState] {command} called for user_id={userId}"}});
  commands.add_log(log,
                   {{"cache_store_remembered_session", begins, info,
                     "[SecureState] {command} called for user_id={userId}, dek_version={dekVersion}"},
                    {"cache_try_restore_local_session", begins, info, "[SecureState] {command} called"}});
  for (auto command : {"cache_try_restore_local_session", "cache_try_restore_local_session_for_user"})
    commands.add_log(log, {{command, succeeds, info,
                            "[SecureState] {command}: success={result.success}, reason={result.reason}"}});
  commands.add_error_log(
      log, "[SecureState] {command}: {error}",
      {"cache_store_local_user_state", "cache_load_local_user_state", "cache_lookup_user_id_by_email",
       "cache_store_remembered_session", "cache_load_remembered_session", "cache_delete_remembered_session",
       "cache_store_offline_session", "cache_load_offline_session", "cache_delete_offline_session",
       "cache_try_restore_local_session", "cache_try_restore_local_session_for_user"});
}

}  // namespace vostel::account
