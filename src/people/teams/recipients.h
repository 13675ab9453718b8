#pragma once

#include "crypto/account_keys.h"
#include "people/teams/verified_chain.h"

namespace vostel::people {

/// A person who is to receive a team's new key.
struct KeyRecipient {
  std::string user_id;
  std::string exchange_key;  ///< the key that the server names for them, in base64
  crypto::CheckedKeyList own_keys;
};

/// The error for a key list that isn't signed with the key that the team's chain lists for that member.
std::unexpected<Error> refuse_foreign_list(std::string_view team_id, std::string_view user_id);

/// Checks the recipients of a team's new key, which the server names. Each must be a member in the chain, and
/// must have signed the key that the team's key is sealed for.
Result<void> check_rotation_recipients(const VerifiedChain& chain, std::string_view own_id,
                                       const std::vector<KeyRecipient>& recipients);

}  // namespace vostel::people
