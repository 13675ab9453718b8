#include "account/command_groups.h"
#include "account/device_keys.h"
#include "account/held_database.h"
#include "account/key_manager.h"
#include "base/log.h"
#include "cache/cache.h"
#include "cache/snapshot.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::commands"};

Task<Result<std::string>> cache_get_device_id(CachedDeviceKeys& keys) {
  co_return CO_TRY(co_await keys.get())->device_id;
}

/// For a user whose keyring has lost the key to the database. The database is set aside when it is opened
/// next.
Task<cache::CacheResult<void>> cache_start_over(CachedDeviceKeys& keys) { return keys.start_over(); }

/// Whether the desktop's keyring has kept the back end waiting for 2 seconds.
bool keychain_is_awaited(Keychain& keychain) { return keychain.is_awaited(); }

Task<Result<cache::FullSyncSnapshotResult>> cache_apply_full_sync_snapshot(
    cache::Cache& cache, KeyManagerState& state, cache::FullSyncSnapshotPayload snapshot) {
  log.info(
      "[CacheCommands] cache_apply_full_sync_snapshot: received {} sync_timestamp={} counts={{vault_keys:{}, "
      "identities:{}, hosts:{}, folders:{}, fingerprints:{}, team_keys:{}}}",
      cache::describe_scope(snapshot), snapshot.syncTimestamp, snapshot.vaultKeys.size(),
      snapshot.identities.size(), snapshot.hosts.size(), snapshot.folders.size(),
      snapshot.fingerprints.size(), snapshot.teamKeys.size());
  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user(snapshot.userId));
  cache::drop_foreign_personal_entries(snapshot);
  auto result = co_await held.run([snapshot = std::move(snapshot)](cache::Database& db) {
    return cache::apply_full_sync_snapshot(db, snapshot);
  });
  if (result) co_return std::move(*result);
  log.error("[CacheCommands] cache_apply_full_sync_snapshot: failed: {}", result.error().description());
  co_return std::unexpected(Error(result.error()));
}

Task<Result<bool>> cache_wipe_local_data(cache::Cache& cache, KeyManagerState& state,
                                         std::optional<std::string> userId) {
  if (CO_TRY(co_await cache.init()) == cache::CacheInitStatus::degraded)
    co_return fail("The local cache could not be opened to check for other accounts; nothing was deleted");
  auto held = CO_TRY(co_await state.lock(cache));
  co_return co_await cache.wipe(std::move(userId));
}

}  // namespace

void add_local_data_commands(bridge::Commands& commands) {
  commands.add("cache_get_device_id", bridge::all_windows, cache_get_device_id);
  commands.add("cache.start_over", bridge::main_window, cache_start_over);
  commands.add("keychain.is_awaited", bridge::all_windows, keychain_is_awaited);
  commands.add("cache_apply_full_sync_snapshot", bridge::main_window, cache_apply_full_sync_snapshot,
               {"snapshot"});
  commands.add("cache_wipe_local_data", bridge::main_window, cache_wipe_local_data, {"userId"});

  commands.add_error_log(log, "[CacheCommands] {command}: {error}",
                         {"cache_get_device_id", "cache.start_over", "cache_wipe_local_data"});
}

}  // namespace vostel::account
