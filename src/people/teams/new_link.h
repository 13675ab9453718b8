#pragma once

#include "crypto/key_pairs.h"
#include "people/teams/verified_chain.h"

/// Creates the next link of a team's key chain. Invalid changes fail here, with a message for the user. The
/// page sends the link to the server.
namespace vostel::people {

/// The signed-in account.
struct ChainSigner {
  std::string user_id;
  const crypto::SigningKey& key;
};

/// Adds a new member, or changes the key or the rights of an existing one.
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

/// Creates the first link of a new team, whose only member is the signer.
TeamKeyLink make_root_link(std::string_view team_id, const ChainSigner& signer,
                           const crypto::Key32& team_key);

/// Changes the members and keeps the key. Admins may change all members; others can only remove themselves.
Result<TeamKeyLink> sign_team_link(const VerifiedChain& chain, const ChainSigner& signer,
                                   const MemberChange& change);

/// Introduces a new key and keeps the members.
Result<TeamKeyLink> make_rotation_link(const VerifiedChain& chain, const ChainSigner& signer,
                                       const crypto::Key32& new_team_key);

}  // namespace vostel::people
