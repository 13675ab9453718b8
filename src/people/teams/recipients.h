#pragma once

#include "crypto/account_keys.h"
#include "people/teams/verified_chain.h"

namespace vostel::people {

/// Somebody who is to receive a team's new key.
struct KeyRecipient {
  std::string user_id;
  std::string exchange_key;  ///< that the server names for them, in base64
  crypto::CheckedKeyList own_keys;
};

/// The refusal of a key list that isn't signed with the key that the team's chain lists for that member.
std::unexpected<Error> refuse_foreign_list(std::string_view team_id, std::string_view user_id);

/// A server names who receives a team's new key. Each must be a member in the chain, and the key that it is
/// sealed for must be one that the member has signed.
Result<void> check_rotation_recipients(const VerifiedChain& chain, std::string_view own_id,
                                       const std::vector<KeyRecipient>& recipients);

}  // namespace vostel::people
