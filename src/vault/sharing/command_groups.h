#pragma once

#include "account/key_manager.h"

/// The groups of commands that vault/sharing/commands.cpp adds, and what they share.
namespace vostel::vault {

void add_team_entry_commands(bridge::Commands& commands);
void add_owner_commands(bridge::Commands& commands);
void add_recipient_commands(bridge::Commands& commands);

/// Copies of the keys that an account signs and seals with, for work that continues after the key manager's
/// lock is released.
struct OwnerKeys {
  crypto::Key32 data_key;
  crypto::SigningKey signing_key;

  std::string public_key() const;  ///< of the signing key, in base64
};
/// Fails when another account than `user_id` is signed in.
Task<Result<OwnerKeys>> load_owner_keys(account::Scope& scope, std::string user_id);

/// The error when key transparency can't confirm the key of a person.
std::unexpected<Error> not_confirmed();

}  // namespace vostel::vault
