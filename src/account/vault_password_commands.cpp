#include "account/command_groups.h"
#include "account/local_vault.h"
#include "account/session_key.h"
#include "account/store/local_accounts.h"
#include "base/log.h"
#include "crypto/recovery.h"
#include "crypto/recovery_words.h"

namespace vostel::account {

struct LocalVaultChangePasswordInput {
  std::string userId;
  TypedPassword currentPassword, newPassword;
};
BOOST_DESCRIBE_STRUCT(LocalVaultChangePasswordInput, (), (userId, currentPassword, newPassword))

struct LocalVaultRecoverInput {
  std::string userId;
  SecureString recoveryKeyMnemonic;
  TypedPassword newPassword;
};
BOOST_DESCRIBE_STRUCT(LocalVaultRecoverInput, (), (userId, recoveryKeyMnemonic, newPassword))

namespace {

constexpr Log log{"vostel_lib::crypto::key_manager"};

using cache::Database;
using crypto::DeviceKeys;

// Changing or removing a vault's password takes effect immediately, and its remembered session is forgotten.

/// Stores a new lock for the vault and forgets its remembered session. Fails if the old lock has been
/// replaced since it was loaded.
Task<Result<LocalVaultRecord>> replace_lock(const HeldDatabase& held, LocalVaultPtr vault,
                                            crypto::VaultLock fresh) {
  auto changed = co_await held.run([vault = std::move(vault), fresh = std::move(fresh)](
                                       Database& db, const DeviceKeys& keys) -> LocalVaultChange {
    const LocalVaultRecord& old = vault->record;
    auto transaction = TRY(cache::Transaction::begin(db));
    auto changed = TRY(swap_local_vault_key(db, keys, old.userId, old.protection, fresh));
    TRY(forget_remembered_session(db, keys, old.userId));
    TRY(transaction.commit());
    return changed;
  });
  if (changed) co_return changed_vault(std::move(*changed));
  if (changed.error().kind == cache::Kind::ConflictDetected)
    co_return fail(std::move(changed.error().detail));
  co_return std::unexpected(Error(changed.error()));
}

/// Deletes the session key that opened the vault without its old password. The new one is already in effect,
/// so nothing waits for the credential store, and a failure is only logged.
void forget_session_key_later(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                              std::string user_id) {
  auto forget = [](cache::Cache& cache, Keychain& keychain, std::string user_id) -> Task<> {
    (void)co_await forget_session_key(cache, keychain, std::move(user_id));
  };
  state.scope()->spawn(forget(cache, keychain, std::move(user_id)));
}

Task<Result<void>> km_local_vault_change_password(KeyManagerState& state, cache::Cache& cache,
                                                  Keychain& keychain, LocalVaultChangePasswordInput input) {
  {
    auto lock = co_await state.lock();
    CO_TRY(state.require_user_or_signed_out(input.userId));
  }
  auto vault = CO_TRY(co_await load_local_vault(cache, input.userId));
  CO_TRY(check_new_password(input.newPassword));
  auto data_key = CO_TRY(co_await open_data_key(vault, std::move(input.currentPassword)));
  auto fresh = CO_TRY(co_await lock_data_key(vault, std::move(data_key), std::move(input.newPassword)));

  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user_or_signed_out(input.userId));
  CO_TRY(co_await replace_lock(held, std::move(vault), std::move(fresh)));
  forget_session_key_later(state, cache, keychain, std::move(input.userId));
  co_return Result<void>();
}

/// Fails unless this is the vault's password. Doesn't open the vault.
Task<Result<void>> check_password(KeyManagerState& state, cache::Cache& cache, std::string userId,
                                  TypedPassword password) {
  {
    auto lock = co_await state.lock();
    CO_TRY(state.require_user_or_signed_out(userId));
  }
  auto vault = CO_TRY(co_await load_local_vault(cache, std::move(userId)));
  CO_TRY(co_await open_data_key(std::move(vault), std::move(password)));
  co_return Result<void>();
}

Task<Result<void>> km_local_vault_recover(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                          LocalVaultRecoverInput input) {
  auto wish = state.wish_to_sign_in();
  auto vault = CO_TRY(co_await load_vault_to_open(state, cache, input.userId));
  CO_TRY(check_new_password(input.newPassword));
  auto data_key = crypto::open_recovery_key(input.recoveryKeyMnemonic, vault->record.recovery);
  if (!data_key) co_return fail("This recovery key does not open this vault", data_key.error().description());
  auto fresh = CO_TRY(co_await lock_data_key(vault, data_key->clone(), std::move(input.newPassword)));

  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(require_no_other(state, input.userId));
  CO_TRY(state.require_wanted(wish));
  auto record = CO_TRY(co_await replace_lock(held, std::move(vault), std::move(fresh)));
  state.begin_session(session_of(record, std::move(*data_key)));
  forget_session_key_later(state, cache, keychain, std::move(input.userId));
  co_return Result<void>();
}

/// Returns the first word that isn't a recovery word, so that the page can mark it while the user types.
/// Whether the words open a vault is checked elsewhere.
std::optional<SecureString> km_find_unknown_recovery_word(SecureString words) {
  return crypto::find_unknown_word(words);
}

/// Whether the words are a recovery key, of any vault. Otherwise a word is missing, wrong or in the wrong
/// place.
bool km_is_recovery_key(SecureString words) { return crypto::from_words(words).has_value(); }

Task<Result<void>> km_local_vault_confirm_recovery(KeyManagerState& state, cache::Cache& cache,
                                                   std::string userId) {
  auto held = CO_TRY(co_await state.lock(cache));
  CO_TRY(held->require_user(userId));
  CO_TRY(changed_vault(CO_TRY(co_await held.use([=](Database& db, const DeviceKeys& keys) {
    return confirm_local_vault_recovery(db, keys, userId);
  }))));
  state.set_unsaved_recovery_key({});
  co_return Result<void>();
}

/// Returns the new recovery key that the user was asked to save and hasn't answered about yet.
Task<Result<std::optional<SecureString>>> unsaved_recovery_key(KeyManagerState& state, std::string userId) {
  auto lock = co_await state.lock();
  auto& words = CO_TRY(state.require_user(userId))->unsaved_recovery_key;
  co_return words ? std::optional(words->clone()) : std::nullopt;
}

/// Drops it: the user doesn't want to save it now.
Task<Result<void>> forget_recovery_key(KeyManagerState& state, std::string userId) {
  auto lock = co_await state.lock();
  CO_TRY(state.require_user(userId));
  state.set_unsaved_recovery_key({});
  co_return Result<void>();
}

Task<Result<SecureString>> km_local_vault_new_recovery_key(KeyManagerState& state, cache::Cache& cache,
                                                           std::string userId,
                                                           std::optional<SecureString> password) {
  auto held = CO_TRY(co_await confirm_password(state, cache, userId, std::move(password)));
  auto [words, recovery] = crypto::make_recovery_key(state.session()->data_key);
  CO_TRY(changed_vault(
      CO_TRY(co_await held.use([=, recovery = std::move(recovery)](Database& db, const DeviceKeys& keys) {
        return replace_local_vault_recovery(db, keys, userId, recovery);
      }))));
  state.set_unsaved_recovery_key(words.clone());
  co_return std::move(words);
}

}  // namespace

void add_vault_password_commands(bridge::Commands& commands) {
  commands.add("km_local_vault_change_password", bridge::main_window, km_local_vault_change_password,
               {"input"});
  commands.add("vault.check_password", bridge::main_window, check_password, {"userId", "password"});
  commands.add("km_local_vault_recover", bridge::main_window, km_local_vault_recover, {"input"});
  commands.add("km.find_unknown_recovery_word", bridge::main_window, km_find_unknown_recovery_word,
               {"words"});
  commands.add("km.is_recovery_key", bridge::main_window, km_is_recovery_key, {"words"});
  commands.add("km_local_vault_confirm_recovery", bridge::main_window, km_local_vault_confirm_recovery,
               {"userId"});
  commands.add("vault.unsaved_recovery_key", bridge::main_window, unsaved_recovery_key, {"userId"});
  commands.add("vault.forget_recovery_key", bridge::main_window, forget_recovery_key, {"userId"});
  commands.add("km_local_vault_new_recovery_key", bridge::main_window, km_local_vault_new_recovery_key,
               {"userId", "password"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  for (auto command : {"km_local_vault_change_password", "km_local_vault_recover",
                       "km_local_vault_confirm_recovery", "km_local_vault_new_recovery_key"})
    commands.add_log(log, {{command, succeeds, info, "[KeyManager] {command}: Success"},
                           {command, fails, error, "[KeyManager] {command}: {error}"}});
}

}  // namespace vostel::account
