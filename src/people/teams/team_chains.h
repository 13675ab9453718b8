#pragma once

#include <set>

#include "cache/cache.h"
#include "people/teams/own_key.h"

namespace vostel::people {

/// What this device has verified of the key chains of the account's teams. It is kept after a restart, so
/// that a server can't make the device accept an older chain or another branch. Used on the back end's
/// thread.
class TeamChains {
 public:
  explicit TeamChains(cache::Cache& cache) : cache_(cache) {}

  /// Checks a chain from a page, also against what this device has verified before.
  Task<Result<VerifiedChain>> verify(std::string user_id, std::string team_id, KeyChain served);

  /// Stores the head of a verified chain, unless a later one is stored. Errors are only logged.
  Task<> pin(std::string user_id, std::string team_id, ChainVerification verified);

  /// Returns `outcome` unchanged. If it is an error that the user may override with forget(), this is
  /// remembered.
  template <class T>
  Result<T, KeyRefusal> noted(const std::string& team_id, Result<T, KeyRefusal> outcome) {
    if (!outcome && outcome.error().over_dropped_links) refused_.insert(team_id);
    return outcome;
  }

  /// Deletes the record of a team's chain, so that the next chain is accepted on first use. Fails unless such
  /// an error has occurred.
  Task<Result<void>> forget(std::string user_id, std::string team_id);

  void close() { refused_.clear(); }

 private:
  cache::Cache& cache_;
  std::set<std::string> refused_;  ///< ids of teams
};

}  // namespace vostel::people
