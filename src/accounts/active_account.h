#pragma once

#include "cache/cache.h"
#include "keys/state.h"

/// The device remembers which account was active last, and opens it first at the next start.
namespace vostel::accounts {

Task<Result<void>> write_active_user(cache::Cache& cache, cache::Keychain& keychain,
                                     std::optional<std::string> user_id);

/// Ends the restoring of an account that began at `epoch`: the account is signed in and becomes the active
/// one, or, at an error, nothing changes. False when another account was opened meanwhile, which then stays.
Task<Result<bool>> sign_in_restored(keys::KeyManagerState& state, cache::Cache& cache,
                                    cache::Keychain& keychain, keys::Session session, uint64_t epoch);

/// Runs a group of statements for an account while nobody can sign in as another.
template <class Group>
auto use_for(keys::KeyManagerState& state, cache::Cache& cache, std::string user_id, Group group)
    -> decltype(cache.use(std::move(group))) {
  auto lock = co_await state.lock();
  CO_TRY(state.require_user_or_signed_out(user_id));
  co_return co_await cache.use(std::move(group));
}

}  // namespace vostel::accounts
