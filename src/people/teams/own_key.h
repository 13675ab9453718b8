#pragma once

#include "people/teams/team_key_wrap.h"
#include "people/teams/verified_chain.h"

/// Whether a team key belongs to a verified chain.
///
/// A server may drop old links. What then comes first can't be checked against the members before it; a
/// device that has never seen the team takes it on first use, and marks all that rests on it.
namespace vostel::people {

/// Why a key isn't taken for the team's.
struct KeyRefusal {
  std::string text;
  /// This device saw the team before the links that the server has dropped since. The user may let it forget
  /// that, see tm_forget_team_chain_pin.
  bool over_dropped_links = false;
  operator Error() const { return {text}; }
};

/// Whether `team_key` is the key that the chain commits to now.
Result<void> verify_chain_key_commitment(const VerifiedChain& chain, int32_t version,
                                         const crypto::Key32& team_key);

/// For an account that has no key of the team yet: whether it takes the chain on first use.
Result<bool, KeyRefusal> first_use_of_chain(const VerifiedChain& chain);

/// Opens the key that this account holds of the team, the present one or an earlier one.
Result<UnwrappedTek, KeyRefusal> open_team_tek(const VerifiedChain& chain, const crypto::Key32& data_key,
                                               const OwnKeyWrap& own);

}  // namespace vostel::people
