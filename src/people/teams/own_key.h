#pragma once

#include "people/teams/team_key_wrap.h"
#include "people/teams/verified_chain.h"

/// Checks that a team key belongs to a verified chain.
///
/// A server may drop old links. The first remaining link then can't be checked against earlier members. A
/// device that has never seen the team accepts it on first use, and marks everything that depends on it.
namespace vostel::people {

/// Why a key isn't accepted as the team's.
struct KeyRefusal {
  std::string text;
  /// True if this device verified the team's chain before, but only links that the server has dropped since.
  /// The user may then reset that record, see tm_forget_team_chain_pin.
  bool over_dropped_links = false;
  operator Error() const { return {text}; }
};

/// Checks that `team_key` is the key that the chain currently commits to.
Result<void> verify_chain_key_commitment(const VerifiedChain& chain, int32_t version,
                                         const crypto::Key32& team_key);

/// For an account without a key of the team: returns whether the chain is accepted on first use.
Result<bool, KeyRefusal> first_use_of_chain(const VerifiedChain& chain);

/// Opens the account's own key of the team, which may be the current one or an earlier one.
Result<UnwrappedTek, KeyRefusal> open_team_tek(const VerifiedChain& chain, const crypto::Key32& data_key,
                                               const OwnKeyWrap& own);

}  // namespace vostel::people
