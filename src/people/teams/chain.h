#pragma once

#include <variant>

#include "crypto/key32.h"
#include "record/record.h"

/// A team's key chain says who belongs to the team, who decides about it and which key it has. It is a list
/// of links, each signed by a member whom the link before it lists, and each naming that link by its hash. A
/// server keeps the chain; it can neither write a link nor change one.
///
/// Keys, hashes and signatures stand in it as standard base64, and it is their text that is hashed and
/// signed.
namespace vostel::people {

struct ChainMember {
  std::string userId, signingPublicKey;
  bool admin;  ///< an owner or admin of the team: may change its members and its key
  bool operator==(const ChainMember&) const = default;
};
BOOST_DESCRIBE_STRUCT(ChainMember, (), (userId, signingPublicKey, admin))

struct TeamKeyLink {
  uint32_t seq;          ///< its place in the chain, from 1
  std::string prevHash;  ///< empty in the first link, the root
  int32_t tekVersion;
  std::string tekCommitment;                            ///< see tek_commitment()
  record::OrDefault<std::vector<ChainMember>> members;  ///< all of them, in the order of their ids' bytes
  std::string signerUserId, signature;
};
BOOST_DESCRIBE_STRUCT(TeamKeyLink, (),
                      (seq, prevHash, tekVersion, tekCommitment, members, signerUserId, signature))

/// What a server keeps of an old link that it has dropped.
struct LinkStub {
  uint32_t seq;
  std::string digest;  ///< see link_digest()
};
BOOST_DESCRIBE_STRUCT(LinkStub, (), (seq, digest))

/// A link as it comes from a server. Nothing in the JSON tells which of the two it is but its members.
struct ChainEntry : std::variant<TeamKeyLink, LinkStub> {
  static constexpr std::string_view typescript = "TeamKeyLink | { seq: number; digest: string }";
  using variant::variant;
  static Result<ChainEntry> from_json(const json::value& value);
};
using KeyChain = std::vector<ChainEntry>;

/// What a link's signature covers.
Bytes signed_bytes(std::string_view team_id, const TeamKeyLink& link);

/// Stands for a whole signed link, so that its hash can still be computed when the link is gone.
std::string link_digest(ByteView signed_bytes, std::string_view signature);

/// What the next link names. `previous` is the hash of the link before, empty for the root.
std::string link_hash(std::string_view team_id, uint32_t seq, std::string_view previous,
                      std::string_view digest);
std::string link_hash(std::string_view team_id, const TeamKeyLink& link);

/// What the chain says of a team's key without telling it.
std::string tek_commitment(std::string_view team_id, int32_t version, const crypto::Key32& team_key);

}  // namespace vostel::people
