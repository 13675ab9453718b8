#pragma once

#include "cache/cache.h"
#include "keys/state.h"

/// The device remembers which account was active last, and opens it first at the next start.
namespace vostel::accounts {

/// Ends the restoring of an account that began at `epoch`: the account is signed in and becomes the active
/// one, or, at an error, nothing changes. False when another account was opened meanwhile, which then stays.
/// Who signed out meanwhile stays signed out: that is an error.
Task<Result<bool>> sign_in_restored(keys::KeyManagerState& state, cache::Cache& cache,
                                    cache::Keychain& keychain, keys::Session session, uint64_t epoch);

}  // namespace vostel::accounts
