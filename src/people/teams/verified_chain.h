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

/// What a device remembers of a chain that it has verified. Every later one must extend it.
struct ChainPin {
  uint32_t seq;
  std::string hash;
  int32_t tekVersion;
  record::OrDefault<bool> firstUse;  ///< it rests on links that nobody could check any more
};
BOOST_DESCRIBE_STRUCT(ChainPin, (), (seq, hash, tekVersion, firstUse))

/// What a page learns of a verified chain.
struct ChainVerification {
  ChainHead head;
  int32_t tekVersion;
  std::string keySignerUserId;  ///< who brought the present key in
  bool firstUse;
};
BOOST_DESCRIBE_STRUCT(ChainVerification, (), (head, tekVersion, keySignerUserId, firstUse))

/// A link that brings a version of the key in.
struct KeyVersionEntry {
  int32_t version;
  uint32_t seq;
  std::string link_hash, signer_id;
  bool known_outside = false;  ///< somebody may have had it who has left the team since
};

/// A chain that has been checked from its first link to its last. All that is done with a team's keys starts
/// from one of these.
struct VerifiedChain {
  std::string team_id;
  ChainHead head;
  int32_t tek_version;
  std::string tek_commitment;
  std::vector<ChainMember> members;
  std::vector<KeyVersionEntry> key_versions;  ///< in the order of the chain, never empty
  std::optional<ChainPin> pin;                ///< that the chain was held against
  uint32_t first_kept_seq;                    ///< above 1 when the server has dropped links

  /// Null for who isn't one.
  const ChainMember* member(std::string_view user_id) const;
  const KeyVersionEntry& current_key() const { return key_versions.back(); }
};

/// Checks every link: its form, its place, who signed it, and whether the chain extends what this device has
/// seen before. Links that the server dropped can't be checked; the first one that it kept is then taken as
/// it is, and own_key.h decides whether that may be.
///
/// A long chain takes a while: for the blocking pool.
Result<VerifiedChain> verify_team_key_chain(std::string team_id, const KeyChain& entries,
                                            std::optional<ChainPin> pin);

ChainVerification chain_root(const VerifiedChain& chain, bool first_use);

/// The words with which chains, and keys that claim to belong to them, are refused.
std::unexpected<Error> refuse_chain(std::string_view reason);

}  // namespace vostel::people
