#include "account/command_groups.h"
#include "account/last_account.h"
#include "account/local_vault.h"
#include "account/session_key.h"
#include "account/store/registry.h"
#include "account/store/restore.h"
#include "base/clock.h"
#include "base/log.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/account_keys.h"
#include "crypto/recovery.h"

namespace vostel::account {

struct LocalVaultCreateInput {
  std::optional<std::string> displayName;
  TypedPassword password;
};
BOOST_DESCRIBE_STRUCT(LocalVaultCreateInput, (), (displayName, password))

/// The recovery words are shown once and not stored.
struct LocalVaultCreated {
  std::string userId;
  SecureString recoveryKeyMnemonic;
};
BOOST_DESCRIBE_STRUCT(LocalVaultCreated, (), (userId, recoveryKeyMnemonic))

struct LocalVaultUnlockInput {
  std::string userId;
  TypedPassword password;
};
BOOST_DESCRIBE_STRUCT(LocalVaultUnlockInput, (), (userId, password))

struct LocalVaultRestoreResult {
  bool success;
  record::Nullable<std::string> reason;  ///< why it failed: a word that the pages know
};
BOOST_DESCRIBE_STRUCT(LocalVaultRestoreResult, (), (success, reason))

namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

using cache::Database;
using crypto::DeviceKeys;

/// Removes a name that consists of blanks only.
std::optional<std::string> tidy(std::optional<std::string> name) {
  if (name) name = std::string(trimmed(*name));
  if (name && name->empty()) name.reset();
  return name;
}

Task<Result<std::vector<LocalVaultSummary>>> local_vault_list(cache::Cache& cache) {
  return cache.use(list_unregistered_local_vaults);
}

/// Creates all parts of a new vault except its lock.
LocalVaultRecord new_vault(std::string user_id, std::optional<std::string> display_name,
                           const crypto::Key32& data_key, crypto::Sealed recovery) {
  auto signing_key = crypto::generate_signing_key(data_key);
  int64_t now = now_ms();
  return {
      .userId = std::move(user_id),
      .displayName = std::move(display_name),
      .dekVersion = 1,
      .recovery = std::move(recovery),
      .recoveryConfirmed = false,
      .signingPublicKey = std::move(signing_key.public_key),
      .signingKey = {std::move(signing_key.encrypted_private_key), std::move(signing_key.private_key_nonce)},
      .createdAt = now,
      .updatedAt = now};
}

Task<Result<LocalVaultCreated>> km_local_vault_create(KeyManagerState& state, cache::Cache& cache,
                                                      LocalVaultCreateInput input) {
  auto no_room = [] { return fail(ErrorKind::tooManyVaults, "account_limit_reached"); };
  auto user_id = new_id();
  auto wish = state.wish_to_sign_in();
  {
    auto lock = co_await state.lock();
    CO_TRY(require_no_other(state, user_id));
  }
  CO_TRY(check_new_password(input.password));
  auto data_key = crypto::Key32::random();
  auto [words, recovery] = crypto::make_recovery_key(data_key);
  auto record = new_vault(user_id, tidy(std::move(input.displayName)), data_key, std::move(recovery));
  auto vault = CO_TRY(
      co_await cache.use([=](Database& db, const DeviceKeys& keys) -> cache::CacheResult<LocalVaultPtr> {
        if (!TRY(account_slot_available(db, keys, record.userId))) return nullptr;
        return std::make_shared<LocalVault>(record, keys.local_vault.clone());
      }));
  if (!vault) co_return no_room();
  record.protection = CO_TRY(co_await lock_data_key(vault, data_key.clone(), std::move(input.password)));

  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(require_no_other(state, user_id));
  // Another vault may have been created while the password was being processed.
  bool stored =
      CO_TRY(co_await held.use([=](Database& db, const DeviceKeys& keys) -> cache::CacheResult<bool> {
        if (!TRY(account_slot_available(db, keys, record.userId))) return false;
        TRY(store_local_vault(db, keys, record));
        return true;
      }));
  if (!stored) co_return no_room();
  // If the user signed out meanwhile, the vault is created but stays closed.
  if (state.require_wanted(wish)) {
    state.begin_session(session_of(record, std::move(data_key)));
    state.set_unsaved_recovery_key(words.clone());
  }
  co_return LocalVaultCreated{std::move(user_id), std::move(words)};
}

Task<Result<void>> km_local_vault_unlock(KeyManagerState& state, cache::Cache& cache,
                                         LocalVaultUnlockInput input) {
  auto wish = state.wish_to_sign_in();
  auto vault = CO_TRY(co_await load_vault_to_open(state, cache, input.userId));
  auto data_key = CO_TRY(co_await open_data_key(vault, std::move(input.password)));

  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(require_no_other(state, input.userId));
  CO_TRY(state.require_wanted(wish));
  CO_TRY(co_await load_local_vault(cache, input.userId));  // it may have been removed meanwhile
  state.begin_session(session_of(vault->record, std::move(data_key)));
  co_return Result<void>();
}

LocalVaultRestoreResult vault_not_restored(std::string reason) { return {false, {std::move(reason)}}; }

Task<Result<LocalVaultRestoreResult>> km_local_vault_restore_session(KeyManagerState& state,
                                                                     cache::Cache& cache, Keychain& keychain,
                                                                     std::string userId) {
  auto wish = state.wish_to_sign_in();
  {
    auto lock = co_await state.lock();
    if (!require_no_other(state, userId)) co_return vault_not_restored("another_account_unlocked");
    wish.scope = state.scope();
  }
  auto found = CO_TRY(co_await cache.use(
      [=](Database& db, const DeviceKeys& keys) { return check_local_restore(db, keys, userId); }));
  if (auto* refusal = std::get_if<Refusal>(&found)) co_return vault_not_restored(refusal->reason);
  auto& [vault, remembered] = std::get<LocalVaultSession>(found);
  if (remembered.dekVersion != vault.dekVersion) co_return vault_not_restored("dek_version_mismatch");

  auto data_key = CO_TRY(co_await sek_load_session(
      keychain, userId, {AccountSlotOwner::Kind::Local, {}},
      {std::move(remembered.encryptedDekLocal), std::move(remembered.sekNonce), remembered.dekVersion}));
  if (!CO_TRY(
          co_await sign_in_restored(state, cache, keychain, session_of(vault, std::move(data_key)), wish)))
    co_return vault_not_restored("another_account_unlocked");
  co_return LocalVaultRestoreResult{.success = true};
}

Task<Result<void>> km_local_vault_rename(KeyManagerState& state, cache::Cache& cache, std::string userId,
                                         std::optional<std::string> displayName) {
  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user(userId));
  CO_TRY(changed_vault(CO_TRY(
      co_await held.use([=, name = tidy(std::move(displayName))](Database& db, const DeviceKeys& keys) {
        return rename_local_vault(db, keys, userId, name);
      }))));
  co_return Result<void>();
}

}  // namespace

void add_local_vault_commands(bridge::Commands& commands) {
  commands.add("local_vault_list", bridge::all_windows, local_vault_list);
  commands.add("km_local_vault_create", bridge::main_window, km_local_vault_create, {"input"});
  commands.add("km_local_vault_unlock", bridge::main_window, km_local_vault_unlock, {"input"});
  commands.add("km_local_vault_restore_session", bridge::main_window, km_local_vault_restore_session,
               {"userId"});
  commands.add("km_local_vault_rename", bridge::main_window, km_local_vault_rename,
               {"userId", "displayName"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  for (auto command : {"km_local_vault_create", "km_local_vault_unlock", "km_local_vault_rename"})
    commands.add_log(log, {{command, succeeds, info, "[KeyManager] {command}: Success"},
                           {command, fails, error, "[KeyManager] {command}: {error}"}});
  commands.add_log(log,
                   {{"km_local_vault_restore_session", succeeds, info,
                     "[KeyManager] {command}: success={result.success}, reason={result.reason}"},
                    {"km_local_vault_restore_session", fails, error, "[KeyManager] {command}: {error}"}});
}

}  // namespace vostel::account
