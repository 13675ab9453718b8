#pragma once

#include "crypto/key_pairs.h"
#include "people/teams/verified_chain.h"

/// Makes the next link of a team's key chain. What would be refused as a link is refused here, in words for
/// the user; a page sends the result to the server.
namespace vostel::people {

/// The signed-in account.
struct ChainSigner {
  std::string user_id;
  const crypto::SigningKey& key;
};

/// Takes a new member in, or gives one that is there another key or other rights.
struct Grant : ChainMember {
  static constexpr std::string_view tag = "grant";
};
BOOST_DESCRIBE_STRUCT(Grant, (ChainMember), ())

struct Revoke {
  static constexpr std::string_view tag = "revoke";
  std::string userId;
};
BOOST_DESCRIBE_STRUCT(Revoke, (), (userId))

using MemberChange = record::Tagged<"kind", Grant, Revoke>;

/// The first link of a new team, whose only member is the signer.
TeamKeyLink make_root_link(std::string_view team_id, const ChainSigner& signer,
                           const crypto::Key32& team_key);

/// Changes the members; the key stays. Admins change everybody, others can only take themselves out.
Result<TeamKeyLink> sign_team_link(const VerifiedChain& chain, const ChainSigner& signer,
                                   const MemberChange& change);

/// Brings a new key in; the members stay.
Result<TeamKeyLink> make_rotation_link(const VerifiedChain& chain, const ChainSigner& signer,
                                       const crypto::Key32& new_team_key);

}  // namespace vostel::people
