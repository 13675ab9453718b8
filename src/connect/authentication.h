#pragma once

#include "connect/asker.h"
#include "connect/credential.h"
#include "connect/security_key.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// What a sign-in needs beside its credential.
struct SignInContext {
  Asker::Listener listener;
  vault::VaultManagerState& vault;  ///< reads private keys, and keeps them
  const SignWithSecurityKey& sign;
  /// See Asker::lacks(). The id is that of the locked key, or empty.
  std::function<void(SecretKind, const std::string& key_id)> lacks;
  /// Gets the id of the credential's key that the server accepts, if that isn't the first one.
  std::function<void(const std::string& key_id)> found_key = [](auto&) {};
};

/// Signs in with whatever of the credential the server wants, one method after the other, each at most once.
/// A server may want several. What the arguments refer to outlives the task.
Task<wire::ssh::Result<void>> authenticate_user(wire::ssh::Connection& connection,
                                                const Credential& credential, const SignInContext& context);

}  // namespace vostel::connect
