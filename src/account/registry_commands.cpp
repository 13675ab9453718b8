#include "account/command_groups.h"
#include "account/held_database.h"
#include "account/key_manager.h"
#include "account/sealed_file.h"
#include "account/server_address.h"
#include "account/store/device_state.h"
#include "account/store/registry.h"
#include "account/store/restore.h"
#include "base/clock.h"
#include "base/log.h"
#include "cache/cache.h"
#include "rt/file_threads.h"

namespace vostel::account {
namespace {

constexpr Log log{"vostel_lib::cache::account_registry"};

constexpr const char* other_server = "This account is saved on this device for a different server";

Task<Result<std::vector<AccountListEntry>>> accounts_list(cache::Cache& cache, Keychain& keychain) {
  return cache.use(
      [&keychain](cache::Database& db,
                  const crypto::DeviceKeys& keys) -> cache::CacheResult<std::vector<AccountListEntry>> {
        auto state = TRY(load_device_state(db, keys, keychain));
        return list_accounts(db, keys, state.activeUserId);
      });
}

/// Writes the account's row, unless the account is recorded with another server or the device already has two
/// others.
cache::CacheResult<std::optional<Refusal>> record_account(cache::Database& db, const crypto::DeviceKeys& keys,
                                                          AccountRegistryRow account) {
  if (!TRY(account_slot_available(db, keys, account.userId))) return Refusal{"account_limit_reached"};
  auto recorded = TRY(read_registry_entry(db, keys, account.userId));
  if (recorded && recorded->authOrigin != account.authOrigin) return Refusal{other_server};
  if (recorded && recorded->profile && !account.profile->signInMethod)
    account.profile->signInMethod = std::move(recorded->profile->signInMethod);
  TRY(write_account_registry(db, keys, account));
  return std::nullopt;
}

Task<Result<void>> accounts_record(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                   std::string userId, std::string authUrl,
                                   record::TextOf<ServerMode> serverMode,
                                   std::optional<std::string> selfHostedUrl, AccountProfile profile) {
  auto server = CO_TRY(check_server_mode(authUrl, std::move(serverMode), std::move(selfHostedUrl)));
  if (profile.signInMethod && !record::from_json<SignInMethod>(json::string(*profile.signInMethod)))
    co_return fail("Unknown sign-in method: " + *profile.signInMethod);

  auto held = CO_TRY(co_await state.lock(cache));
  if (!state.session() || state.session()->user_id != userId)
    co_return fail("Only the signed-in account can be recorded");
  auto servers = CO_TRY(
      co_await rt::run_abandonable([&keychain, userId] { return keychain.list_session_servers(userId); }));
  if (servers != std::vector{server.auth_origin}) co_return fail(other_server);

  auto refusal = CO_TRY(co_await held.use(
      [account =
           AccountRegistryRow{std::move(userId), std::move(server.auth_origin), std::move(server.server_mode),
                              std::move(server.self_hosted_url), std::move(profile), now_ms()}](
          cache::Database& db, const crypto::DeviceKeys& keys) {
        return record_account(db, keys, account);
      }));
  if (refusal) co_return fail(std::move(refusal->reason));
  co_return Result<void>();
}

/// Deletes an account or a vault from this computer, unless it's open or was used last.
Task<Result<void>> accounts_remove(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                   std::string userId) {
  Result<void> files_removed;
  {
    auto held = CO_TRY(co_await state.lock(cache));
    auto device = CO_TRY(co_await held.use([&keychain](cache::Database& db, const crypto::DeviceKeys& keys) {
      return load_device_state(db, keys, keychain);
    }));
    if (device.tampered) co_return fail("Active account pointer failed verification; not removing");
    if ((state.session() && state.session()->user_id == userId) || device.activeUserId == userId)
      co_return fail("The active account cannot be removed; sign out instead");
    // Before the vault's rows: if vostel is killed meanwhile, the user still sees the vault and can delete it
    // again.
    files_removed = co_await rt::run_blocking(
        [folder = cache.folder(), remove_more = state.remove_files(), userId]() -> Result<void> {
          auto removed = remove_account_files(folder, userId);
          TRY(remove_more(userId));
          return removed;
        });
    CO_TRY(co_await cache.remove_account(userId));
  }
  // The account has been removed by now, but the user must learn about secrets that could not be deleted.
  CO_TRY(co_await rt::run_abandonable([&keychain, userId] { return keychain.remove_account_slots(userId); }));
  CO_TRY(std::move(files_removed));
  log.info("[AccountRegistry] Removed account {} from this device", userId);
  co_return Result<void>();
}

}  // namespace

void add_registry_commands(bridge::Commands& commands) {
  commands.add("accounts_list", bridge::all_windows, accounts_list);
  commands.add("accounts_record", bridge::main_window, accounts_record,
               {"userId", "authUrl", "serverMode", "selfHostedUrl", "profile"});
  commands.add("accounts_remove", bridge::main_window, accounts_remove, {"userId"});

  commands.add_error_log(log, "[AccountRegistry] {command}: {error}",
                         {"accounts_list", "accounts_record", "accounts_remove"});
}

}  // namespace vostel::account
