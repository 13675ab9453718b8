#pragma once

#include <set>

#include "cache/cache.h"
#include "people/teams/own_key.h"

namespace vostel::people {

/// What this device has seen of the key chains of the account's teams. It outlives a restart, so that no
/// server can take the device back to an older chain or onto another branch. Used on the back end's thread.
class TeamChains {
 public:
  explicit TeamChains(cache::Cache& cache) : cache_(cache) {}

  /// Checks a chain that a page hands over, also against what was seen before.
  Task<Result<VerifiedChain>> verify(std::string user_id, std::string team_id, KeyChain served);

  /// Remembers the head of a verified chain unless a later one was seen. What goes wrong is only logged.
  Task<> pin(std::string user_id, std::string team_id, ChainVerification verified);

  /// Hands an outcome on, and remembers a refusal that the user may overrule with forget().
  template <class T>
  Result<T, KeyRefusal> noted(const std::string& team_id, Result<T, KeyRefusal> outcome) {
    if (!outcome && outcome.error().over_dropped_links) refused_.insert(team_id);
    return outcome;
  }

  /// Forgets what was seen of a team's chain, so that the next one is taken on first use. Only after such a
  /// refusal.
  Task<Result<void>> forget(std::string user_id, std::string team_id);

  void close() { refused_.clear(); }

 private:
  cache::Cache& cache_;
  std::set<std::string> refused_;  ///< teams
};

}  // namespace vostel::people
