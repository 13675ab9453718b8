#pragma once

#include "account/key_manager.h"

/// What vault/sharing/commands.cpp puts together, and what its groups share.
namespace vostel::vault {

void add_team_entry_commands(desk::Commands& commands);
void add_owner_commands(desk::Commands& commands);
void add_recipient_commands(desk::Commands& commands);

/// Copies of the keys with which an account acts, for work that outlasts the key manager's lock.
struct OwnerKeys {
  crypto::Key32 data_key;
  crypto::SigningKey signing_key;

  std::string public_key() const;  ///< of the signing key, in base64
};
/// Fails when another account than `user_id` is signed in.
Task<Result<OwnerKeys>> load_owner_keys(account::Scope& scope, std::string user_id);

/// What is said when key transparency has no answer about a person whose key is needed.
std::unexpected<Error> not_confirmed();

}  // namespace vostel::vault
