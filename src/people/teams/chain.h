#pragma once

#include <variant>

#include "crypto/key32.h"
#include "record/record.h"

/// A team's key chain lists the team's members, who may change the team, and which key the team has. It
/// consists of links. Each link is signed by a member whom the previous link lists, and contains the hash of
/// that link. A server stores the chain, but can neither create nor change a link.
///
/// Keys, hashes and signatures are stored as standard base64, and hashes and signatures cover that text.
namespace vostel::people {

struct ChainMember {
  std::string userId, signingPublicKey;
  bool admin;  ///< an owner or admin of the team, who may change its members and its key
  bool operator==(const ChainMember&) const = default;
};
BOOST_DESCRIBE_STRUCT(ChainMember, (), (userId, signingPublicKey, admin))

struct TeamKeyLink {
  uint32_t seq;          ///< the link's position in the chain, from 1
  std::string prevHash;  ///< empty in the first link, the root
  int32_t tekVersion;
  std::string tekCommitment;                            ///< see tek_commitment()
  record::OrDefault<std::vector<ChainMember>> members;  ///< all members, sorted by the bytes of their ids
  std::string signerUserId, signature;
};
BOOST_DESCRIBE_STRUCT(TeamKeyLink, (),
                      (seq, prevHash, tekVersion, tekCommitment, members, signerUserId, signature))

/// What a server keeps of an old link after dropping it.
struct LinkStub {
  uint32_t seq;
  std::string digest;  ///< see link_digest()
};
BOOST_DESCRIBE_STRUCT(LinkStub, (), (seq, digest))

/// A link as a server sends it. Only its members in the JSON show which of the two it is.
struct ChainEntry : std::variant<TeamKeyLink, LinkStub> {
  static constexpr std::string_view typescript = "TeamKeyLink | { seq: number; digest: string }";
  using variant::variant;
  static Result<ChainEntry> from_json(const json::value& value);
};
using KeyChain = std::vector<ChainEntry>;

/// The bytes that a link's signature covers.
Bytes signed_bytes(std::string_view team_id, const TeamKeyLink& link);

/// A digest of the whole signed link. With it, the link's hash can still be computed after the link was
/// dropped.
std::string link_digest(ByteView signed_bytes, std::string_view signature);

/// The hash that the next link contains. `previous` is the hash of the link before, or empty for the root.
std::string link_hash(std::string_view team_id, uint32_t seq, std::string_view previous,
                      std::string_view digest);
std::string link_hash(std::string_view team_id, const TeamKeyLink& link);

/// A commitment to a team's key, which doesn't reveal the key.
std::string tek_commitment(std::string_view team_id, int32_t version, const crypto::Key32& team_key);

}  // namespace vostel::people
