#pragma once

#include "connect/asker.h"
#include "connect/credential.h"
#include "connect/security_key.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// What a sign-in needs apart from the credential.
struct SignInContext {
  Asker::Listener listener;
  vault::VaultManagerState& vault;  ///< reads and caches private keys
  const SignWithSecurityKey& sign;
  /// See Asker::lacks(). The id is that of the locked key, or empty.
  std::function<void(SecretKind, const std::string& key_id)> lacks;
  /// Gets the id of the credential's key that the server accepts.
  std::function<void(const std::string& key_id)> found_key = [](auto&) {};
};

/// Signs in with the parts of the credential that the server accepts: one method after the other, each at
/// most once. A server may require several. Everything that the arguments refer to must outlive the task.
Task<wire::ssh::Result<void>> authenticate_user(wire::ssh::Connection& connection,
                                                const Credential& credential, const SignInContext& context);

}  // namespace vostel::connect
