#pragma once

#include <map>
#include <string>

#include "crypto/key32.h"

namespace vostel::people {

/// What a member may do in a team; each may do what those before it may.
enum class Role { viewer, maintainer, admin, owner };

/// The current key of a team that the signed-in account belongs to.
struct TeamKey {
  crypto::Key32 key;
  uint32_t version;
  Role role;  ///< the account's own
};

/// The team keys that are loaded, by team id. Used on the back end's thread.
class TeamKeyManagerState {
 public:
  using Keys = std::map<std::string, TeamKey, std::less<>>;

  const Keys& keys() const { return keys_; }
  /// Null when the team's key isn't loaded.
  const TeamKey* find(std::string_view team_id) const {
    auto found = keys_.find(team_id);
    return found == keys_.end() ? nullptr : &found->second;
  }
  void load(std::string team_id, TeamKey key) { keys_.insert_or_assign(std::move(team_id), std::move(key)); }

  void close() { keys_.clear(); }

 private:
  Keys keys_;
};

}  // namespace vostel::people
