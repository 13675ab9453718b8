#pragma once

#include <optional>

#include "people/teams/chain.h"

namespace vostel::people {

/// The last link of a chain.
struct ChainHead {
  uint32_t seq;
  std::string hash;
};
BOOST_DESCRIBE_STRUCT(ChainHead, (), (seq, hash))

/// What a device stores about a chain that it has verified. Every later chain must extend it.
struct ChainPin {
  uint32_t seq;
  std::string hash;
  int32_t tekVersion;
  record::OrDefault<bool> firstUse;  ///< accepted on first use, as earlier links could no longer be checked
};
BOOST_DESCRIBE_STRUCT(ChainPin, (), (seq, hash, tekVersion, firstUse))

/// What a page gets to know about a verified chain.
struct ChainVerification {
  ChainHead head;
  int32_t tekVersion;
  std::string keySignerUserId;  ///< the member who introduced the current key
  bool firstUse;
};
BOOST_DESCRIBE_STRUCT(ChainVerification, (), (head, tekVersion, keySignerUserId, firstUse))

/// A link that introduces a new version of the key.
struct KeyVersionEntry {
  int32_t version;
  uint32_t seq;
  std::string link_hash, signer_id;
  bool known_outside = false;  ///< a person who has left the team since may know it
};

/// A chain whose links have all been checked. Everything that uses a team's keys requires one.
struct VerifiedChain {
  std::string team_id;
  ChainHead head;
  int32_t tek_version;
  std::string tek_commitment;
  std::vector<ChainMember> members;
  std::vector<KeyVersionEntry> key_versions;  ///< in the order of the chain; never empty
  std::optional<ChainPin> pin;                ///< the stored pin that the chain was checked against
  uint32_t first_kept_seq;                    ///< more than 1 when the server has dropped links

  /// Returns null if the person isn't a member.
  const ChainMember* member(std::string_view user_id) const;
  const KeyVersionEntry& current_key() const { return key_versions.back(); }
};

/// Checks every link: its form, its position and its signer, and that the chain extends what this device has
/// verified before. Links that the server has dropped can't be checked. The first remaining one is then
/// accepted as it is, and own_key.h decides whether that is allowed.
///
/// This may take long for a long chain: use it on the blocking pool.
Result<VerifiedChain> verify_team_key_chain(std::string team_id, const KeyChain& entries,
                                            std::optional<ChainPin> pin);

ChainVerification chain_root(const VerifiedChain& chain, bool first_use);

/// The error for rejected chains, and for keys that don't belong to them.
std::unexpected<Error> refuse_chain(std::string_view reason);

}  // namespace vostel::people
