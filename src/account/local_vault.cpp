#include "account/local_vault.h"

#include "account/password_work.h"
#include "account/store/registry.h"

namespace vostel::account {
namespace {

std::unexpected<Error> no_such_vault() { return fail("No local account with this id on this device"); }

std::optional<SecureString> unless_empty(TypedPassword password) {
  if (password && password->empty()) return std::nullopt;
  return password;
}

}  // namespace

Task<Result<LocalVaultPtr>> load_local_vault(cache::Cache& cache, std::string user_id) {
  auto vault = CO_TRY(co_await cache.use(
      [=](cache::Database& db, const crypto::DeviceKeys& keys) -> cache::CacheResult<LocalVaultPtr> {
        auto record = TRY(read_local_vault(db, keys, user_id));
        if (!record) return nullptr;
        return std::make_shared<LocalVault>(std::move(*record), keys.local_vault.clone());
      }));
  if (!vault) co_return no_such_vault();
  co_return vault;
}

Result<void> require_no_other(const KeyManagerState& state, std::string_view user_id) {
  if (state.session() && state.session()->user_id != user_id)
    return fail("Another account's vault is open. Lock it first.");
  return {};
}

Task<Result<LocalVaultPtr>> load_vault_to_open(KeyManagerState& state, cache::Cache& cache,
                                               std::string user_id) {
  {
    auto lock = co_await state.lock();
    CO_TRY(require_no_other(state, user_id));
  }
  auto recorded = CO_TRY(co_await cache.use([=](cache::Database& db, const crypto::DeviceKeys& keys) {
    return read_registry_entry(db, keys, user_id);
  }));
  if (recorded) co_return fail("This account now has a server. Sign in to it there to open its vault.");
  co_return co_await load_local_vault(cache, std::move(user_id));
}

Result<void> check_new_password(const TypedPassword& password) {
  if (!password || password->empty()) return {};
  return crypto::check_new_password(*password);
}

Task<Result<crypto::Key32>> open_data_key(LocalVaultPtr vault, TypedPassword password) {
  return run_password_work([vault = std::move(vault), password = unless_empty(std::move(password))] {
    return crypto::unlock_vault(vault->record.protection, password, vault->record.userId, vault->device_key);
  });
}

Task<Result<crypto::VaultLock>> lock_data_key(LocalVaultPtr vault, crypto::Key32 data_key,
                                              TypedPassword password) {
  return run_password_work([vault = std::move(vault), data_key = std::move(data_key),
                            password = unless_empty(std::move(password))] {
    return crypto::lock_vault(data_key, password, vault->record.userId, vault->device_key);
  });
}

Task<Result<HeldDatabase>> confirm_password(KeyManagerState& state, cache::Cache& cache, std::string user_id,
                                            TypedPassword password) {
  {
    auto lock = co_await state.lock();
    CO_TRY(state.require_user(user_id));
  }
  auto vault = CO_TRY(co_await load_local_vault(cache, user_id));
  auto data_key = CO_TRY(co_await open_data_key(std::move(vault), std::move(password)));

  auto held = CO_TRY(co_await state.lock(cache));
  auto* session = CO_TRY(held->require_user(user_id));
  if (data_key != session->data_key) co_return fail(ErrorKind::wrongPassword, "Wrong password");
  co_return held;
}

Session session_of(const LocalVaultRecord& vault, crypto::Key32 data_key) {
  return {vault.userId, std::move(data_key), vault.dekVersion, vault.signingKey};
}

Result<LocalVaultRecord> changed_vault(std::optional<LocalVaultRecord> vault) {
  if (!vault) return no_such_vault();
  return std::move(*vault);
}

}  // namespace vostel::account
