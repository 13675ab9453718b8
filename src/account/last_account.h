#pragma once

#include "account/key_manager.h"
#include "account/store/keychain.h"
#include "cache/cache.h"

/// The device remembers which account was active last and opens it first at the next start.
namespace vostel::account {

/// Completes the restoring of an account: signs it in and makes it the active one. After an error, nothing
/// has changed. Returns false when another account was opened meanwhile, which then stays signed in. Fails if
/// the user signed out meanwhile.
Task<Result<bool>> sign_in_restored(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                    Session session, const SignInWish& wish);

}  // namespace vostel::account
