#pragma once

#include <map>

#include "people/teams/verified_chain.h"

namespace vostel::people {

/// What a member may do in a team. Each role includes the rights of those before it.
enum class Role { viewer, maintainer, admin, owner };
BOOST_DESCRIBE_ENUM(Role, viewer, maintainer, admin, owner)

/// Ignores the case of the name.
Result<Role> read_role(std::string_view name);

/// One version of a team's key.
struct TeamKeyVersion {
  crypto::Key32 key;
  int32_t version;
  std::string link_hash;  ///< the link of the chain that introduced it
  bool proven = false;    ///< it has opened the team's own payload, so it may be used for invitations
  /// False for a key that was created here, until the server's chain contains its link. Until then, nothing
  /// is sealed under it: if the upload has failed or another admin was faster, no one else has it.
  bool in_chain = true;

  TeamKeyVersion clone() const { return {key.clone(), version, link_hash, proven, in_chain}; }
};

/// The keys and rights that this device has for one of the account's teams.
struct TeamKey {
  Role role;       ///< the account's own role
  bool first_use;  ///< see own_key.h
  /// The current key, which is the latest one in a chain, followed by up to four others: keys that were
  /// created here and aren't in a chain yet, and earlier ones, the latest first. Never empty.
  std::vector<TeamKeyVersion> versions;
  /// The signing key that a chain has last listed for each person.
  std::map<std::string, std::string, std::less<>> signing_keys = {};
  /// A key was created here after the last check of a chain, so the current one may be outdated.
  bool may_be_rotated = false;

  const crypto::Key32& key() const { return versions.front().key; }
  TeamKey clone() const;
  /// Returns a copy for opening data from a server that is to be sealed again. It contains the chain's
  /// current key, and those earlier keys that only present members know. A former member could have sealed
  /// anything with the others.
  TeamKey without_keys_known_outside(const VerifiedChain& chain) const;
};

/// The loaded keys of teams, by team id. Used on the back end's thread.
class TeamKeyManagerState {
 public:
  using Keys = std::map<std::string, TeamKey, std::less<>>;

  const Keys& keys() const { return keys_; }
  /// Null when the team's key isn't loaded.
  const TeamKey* find(std::string_view team_id) const;
  /// The same for callers that need the key: fails instead.
  Result<const TeamKey*> require(std::string_view team_id) const;

  /// Checks that a key may replace the loaded one. Must be called before load(). Older keys, another key with
  /// the same version, and keys that the team has retired are rejected.
  Result<void> check_offered_tek(std::string_view team_id, int32_t version, const crypto::Key32& key) const;

  /// Makes a key the current one. The previous key is kept for data that is still sealed under it.
  void load(const std::string& team_id, TeamKeyVersion key, Role role, bool first_use = false);
  /// Stores a key that was just created here, for a loaded team. It becomes the current one when a chain
  /// contains it, see check_loaded_key_chain().
  void install_rotated_tek(const std::string& team_id, TeamKeyVersion key);
  /// Adds an earlier key, for data that is still sealed under it. Returns false when it isn't an earlier one
  /// or is already there.
  bool add_retired_tek(std::string_view team_id, TeamKeyVersion key);

  /// Checks that the loaded key belongs to a chain. If the chain contains the link of a key that was created
  /// here, that key becomes the current one.
  Result<void> check_loaded_key_chain(const VerifiedChain& chain);

  /// Stores the signing keys that a chain lists, for a loaded team.
  void note_members(std::string_view team_id, const std::vector<ChainMember>& members);

  /// Returns false when the team isn't loaded.
  bool set_role(std::string_view team_id, Role role);
  void unload_team_key(std::string_view team_id);
  void unload_all();

  void close() { unload_all(); }

 private:
  Keys keys_;
};

}  // namespace vostel::people
