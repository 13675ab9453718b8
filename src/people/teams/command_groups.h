#pragma once

#include "account/key_manager.h"
#include "people/teams/team_chains.h"
#include "people/teams/team_keys.h"

/// The groups of commands that people/teams/commands.cpp adds, and what they share.
namespace vostel::people {

void add_key_commands(bridge::Commands& commands);
void add_chain_commands(bridge::Commands& commands);
void add_invite_commands(bridge::Commands& commands);

/// The signed-in account, with a copy of its data key.
struct SignedIn {
  std::string user_id;
  crypto::Key32 data_key;
};
/// Fails with `otherwise` when no account is signed in.
Task<Result<SignedIn>> signed_in(account::Scope& scope,
                                 std::string otherwise = "User not logged in - DEK not available");

}  // namespace vostel::people
