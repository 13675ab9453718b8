#pragma once

#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

namespace vostel::agents {

/// The hosts that the user has seen as newly shared, by the grant that shares them.
using AcknowledgedHosts = std::map<std::string, std::set<std::string>>;

/// Notes hosts as seen, each under the first of its candidate keys that has a grant. Skipped are those with a
/// share of their own, blocked ones, and those whose grant is blocked. Gives the ones that were not noted
/// before.
template <class Shares, class Blocked>
std::vector<std::string> acknowledge_agent_hosts(
    const std::vector<std::string>& requested, const Shares& own_shares, const Blocked& blocked_hosts,
    const std::map<std::string, bool>& grant_is_blocked,
    const std::function<std::vector<std::string>(const std::string&)>& candidate_keys,
    AcknowledgedHosts& acknowledged) {
  std::vector<std::string> fresh;
  for (auto& host : requested) {
    if (own_shares.contains(host) || blocked_hosts.contains(host)) continue;
    for (auto& key : candidate_keys(host)) {
      auto grant = grant_is_blocked.find(key);
      if (grant == grant_is_blocked.end()) continue;
      if (!grant->second && acknowledged[key].insert(host).second) fresh.push_back(host);
      break;
    }
  }
  return fresh;
}

/// Whether the page names another label for an entry than the one that is stored; no word on it is no change.
inline bool label_changed(const std::string& key, const std::optional<std::string>& stored,
                          const std::map<std::string, std::optional<std::string>>& labels) {
  auto named = labels.find(key);
  return named != labels.end() && named->second != stored;
}

}  // namespace vostel::agents
