#pragma once

#include <map>

#include "people/teams/verified_chain.h"

namespace vostel::people {

/// What a member may do in a team; each may do what those before it may.
enum class Role { viewer, maintainer, admin, owner };
BOOST_DESCRIBE_ENUM(Role, viewer, maintainer, admin, owner)

/// Takes the names in capitals, too.
Result<Role> read_role(std::string_view name);

/// One version of a team's key.
struct TeamKeyVersion {
  crypto::Key32 key;
  int32_t version;
  std::string link_hash;  ///< of the chain's link that brought it in
  bool proven = false;    ///< it has opened the team's own payload: good enough to invite others with
  /// False for a key made here until the server's chain shows its link. Until then it seals nothing: the
  /// upload may have failed, or another admin may have been faster, and nobody else would have it.
  bool in_chain = true;

  TeamKeyVersion clone() const { return {key.clone(), version, link_hash, proven, in_chain}; }
};

/// What this device holds of a team that the signed-in account belongs to.
struct TeamKey {
  Role role;       ///< the account's own
  bool first_use;  ///< see own_key.h
  /// The key in use, which is the latest that a chain has shown; then up to four others: keys made here that
  /// no chain shows yet, and earlier ones, the latest first. Never empty.
  std::vector<TeamKeyVersion> versions;
  /// By person, the signing key that a chain has last listed for them.
  std::map<std::string, std::string, std::less<>> signing_keys = {};

  const crypto::Key32& key() const { return versions.front().key; }
  TeamKey clone() const;
  /// A copy to open with what a server hands over to be sealed anew: with the chain's present key, and those
  /// earlier ones that nobody knows but members. Who has left could have sealed anything with the others.
  TeamKey without_keys_known_outside(const VerifiedChain& chain) const;
};

/// The teams whose keys are loaded, by id. Used on the back end's thread.
class TeamKeyManagerState {
 public:
  using Keys = std::map<std::string, TeamKey, std::less<>>;

  const Keys& keys() const { return keys_; }
  /// Null when the team's key isn't loaded.
  const TeamKey* find(std::string_view team_id) const;
  /// The same for who can't go on without.
  Result<const TeamKey*> require(std::string_view team_id) const;

  /// Whether a key may be loaded over what is there: ask before load(). Neither an older one nor another one
  /// of the same version nor one that the team has given up may come back.
  Result<void> check_offered_tek(std::string_view team_id, int32_t version, const crypto::Key32& key) const;

  /// Takes a key into use. The one before it is kept for what is still sealed under it.
  void load(const std::string& team_id, TeamKeyVersion key, Role role, bool first_use = false);
  /// Keeps a key that was just made here, in a team that is loaded. It comes into use when a chain shows it:
  /// see check_loaded_key_chain().
  void install_rotated_tek(const std::string& team_id, TeamKeyVersion key);
  /// Adds an earlier key for what is still sealed under it. False when it is no earlier one, or there
  /// already.
  bool add_retired_tek(std::string_view team_id, TeamKeyVersion key);

  /// Whether a chain is the one that the loaded key belongs to. One that shows the link of a key made here
  /// brings that key into use.
  Result<void> check_loaded_key_chain(const VerifiedChain& chain);

  /// Remembers whose keys a chain lists, in a team that is loaded.
  void note_members(std::string_view team_id, const std::vector<ChainMember>& members);

  /// False when the team isn't loaded.
  bool set_role(std::string_view team_id, Role role);
  void unload_team_key(std::string_view team_id);
  void unload_all();

  void close() { unload_all(); }

 private:
  Keys keys_;
};

}  // namespace vostel::people
