#pragma once

#include "account/key_manager.h"
#include "account/keychain.h"
#include "cache/cache.h"

/// The device remembers which account was active last, and opens it first at the next start.
namespace vostel::account {

/// Ends the restoring of an account: it is signed in and becomes the active one, or, at an error, nothing
/// changes. False when another account was opened meanwhile, which then stays. Who signed out meanwhile stays
/// signed out: that is an error.
Task<Result<bool>> sign_in_restored(KeyManagerState& state, cache::Cache& cache, Keychain& keychain,
                                    Session session, const SignInWish& wish);

}  // namespace vostel::account
