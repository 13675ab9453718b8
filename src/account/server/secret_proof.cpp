/*
 * Confirms the secret of a signed-in account on one of two routes: a password is checked against
 * the local vault, an export key against the sealed key fetched from the server. Both return the
 * key manager's lock.
 */
#include "account/server/secret_proof.h"

#include "account/local_vault.h"

namespace vostel::account {

Task<Result<Held>> confirm_account_secret(SecretCheck check, std::string user_id, AccountSecretProof proof) {
  auto& [keys, cache, keychain, https] = check;
  {
    // Turns away a user who isn't signed in before any loading or fetching. The lock is dropped
    // again, so the server route repeats the lookup below.
    auto lock = co_await keys.lock();
    CO_TRY(keys.require_user(user_id));
  }
  if (auto* local = std::get_if<LocalVaultPassword>(&proof)) {
    CO_TRY(
        co_await load_vault_to_open(keys, cache, user_id));  // fails for accounts that have moved to a server
    co_return co_await confirm_password(keys, cache, std::move(user_id), std::move(local->password));
  }
  auto server = CO_TRY(co_await fetch_server_dek_wrap(cache, keychain, https, user_id));
  Held held(co_await keys.lock(), keys);
  auto* session = CO_TRY(held->require_user(user_id));
  CO_TRY(verify_current_secret(*session, std::get<ServerExportKey>(proof).exportKey, server));
  co_return held;
}

}  // namespace vostel::account
