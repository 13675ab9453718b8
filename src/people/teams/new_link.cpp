/*
 * Builds and signs the links of a team's key chain: the root, changes of members and changes of
 * the key. A later link takes the verified head's seq plus one and its hash as prevHash, so it
 * fits only directly after that head. Both functions that extend a chain look the signer up with
 * listed() first, which turns away a signer whose key is no longer the listed one. All links end
 * in sign(), which must come last because it signs the finished content.
 */
#include "people/teams/new_link.h"

#include "base/encoding.h"

namespace vostel::people {
namespace {

/// Returns the signer's entry in the chain, or null if the chain doesn't list them with their current key.
const ChainMember* listed(const VerifiedChain& chain, const ChainSigner& signer) {
  auto* member = chain.member(signer.user_id);
  return member && member->signingPublicKey == to_base64(signer.key.public_key()) ? member : nullptr;
}

// A signer who isn't an admin passes only with a Revoke of their own id. A Grant that names
// themselves, for instance to gain admin rights, is refused.
Result<void> require_may_change(const VerifiedChain& chain, const ChainSigner& signer,
                                const MemberChange& change) {
  auto* member = listed(chain, signer);
  if (!member) return fail("You are not a member in this team's key chain");
  auto* revoke = std::get_if<Revoke>(&change);
  if (!member->admin && !(revoke && revoke->userId == signer.user_id))
    return fail("Only an owner or admin may change this team's members");
  return {};
}

// Returns the complete new list, since a link carries all members and not just the difference.
Result<std::vector<ChainMember>> changed(std::vector<ChainMember> members, const MemberChange& change) {
  auto before = members;
  if (auto* revoke = std::get_if<Revoke>(&change)) {
    std::erase_if(members, [&](auto& member) { return member.userId == revoke->userId; });
    if (members == before) return fail("The team's key chain does not list this member");
  } else {
    auto& grant = std::get<Grant>(change);
    auto key = from_base64(grant.signingPublicKey).and_then(exactly<32>);
    if (grant.userId.empty() || !key || !crypto::is_signing_public_key(*key))
      return fail("This member has no valid signing key");
    // Removing the old entry first turns a grant for a listed user into a replacement, so an id
    // isn't listed twice. lower_bound needs the list sorted by userId and keeps it so: granting b
    // to a, c gives a, b, c.
    std::erase_if(members, [&](auto& member) { return member.userId == grant.userId; });
    members.insert(std::ranges::lower_bound(members, grant.userId, {}, &ChainMember::userId), grant);
    if (members == before) return fail("The team's key chain already lists this member so");
  }
  // Tested on the result, so it covers a last admin who leaves as well as a grant that takes the
  // last admin's rights away. An empty list fails too.
  if (!std::ranges::any_of(members, &ChainMember::admin))
    return fail("The team's key chain must keep an owner or admin");
  return members;
}

TeamKeyLink sign(std::string_view team_id, const ChainSigner& signer, TeamKeyLink link) {
  link.signerUserId = signer.user_id;
  link.signature = to_base64(signer.key.sign(signed_bytes(team_id, link)));
  return link;
}

}  // namespace

TeamKeyLink make_root_link(std::string_view team_id, const ChainSigner& signer,
                           const crypto::Key32& team_key) {
  return sign(
      team_id, signer,
      {.seq = 1,
       .tekVersion = 1,
       .tekCommitment = tek_commitment(team_id, 1, team_key),
       .members = std::vector{ChainMember{signer.user_id, to_base64(signer.key.public_key()), true}}});
}

Result<TeamKeyLink> sign_team_link(const VerifiedChain& chain, const ChainSigner& signer,
                                   const MemberChange& change) {
  TRY(require_may_change(chain, signer, change));
  // The key's version and commitment are carried over, so shutting a removed member out of the key
  // takes a separate make_rotation_link().
  return sign(chain.team_id, signer,
              {.seq = chain.head.seq + 1,
               .prevHash = chain.head.hash,
               .tekVersion = chain.tek_version,
               .tekCommitment = chain.tek_commitment,
               .members = TRY(changed(chain.members, change))});
}

Result<TeamKeyLink> make_rotation_link(const VerifiedChain& chain, const ChainSigner& signer,
                                       const crypto::Key32& new_team_key) {
  auto* member = listed(chain, signer);
  if (!member || !member->admin) return fail("You are not an owner or admin in this team's key chain");
  if (chain.tek_version == std::numeric_limits<int32_t>::max())
    return fail("The team key version cannot move up any more");
  // The commitment must use the new version: from v3 the link says v4 and commits to the key for
  // 4, which is what verify_chain_key_commitment() recomputes.
  int32_t version = chain.tek_version + 1;
  return sign(chain.team_id, signer,
              {.seq = chain.head.seq + 1,
               .prevHash = chain.head.hash,
               .tekVersion = version,
               .tekCommitment = tek_commitment(chain.team_id, version, new_team_key),
               .members = chain.members});
}

}  // namespace vostel::people
