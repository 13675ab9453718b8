#pragma once

#include <functional>

#include "cache/cache.h"
#include "desk/commands.h"

namespace vostel::cache {

/// What these commands must know of the account that is signed in. `app/` fills it from the key manager
/// before the first call.
struct SignedInAccount {
  /// While the lock is held nobody signs in or out.
  std::function<Task<rt::Mutex::Lock>()> lock;
  /// Fails, in the words of the key manager, unless this account is signed in.
  std::function<Result<void>(const std::string& user_id)> require_user;
};

/// Needs the shared states Cache, CachedDeviceKeys and SignedInAccount.
void add_commands(desk::Commands& commands);

}  // namespace vostel::cache
