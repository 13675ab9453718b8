/*
 * Holds a short list of key versions for each loaded team, with the current one in front, and
 * controls how that front changes. A key from outside passes check_offered_tek() and then load(),
 * which puts it in front at once. A key created here waits behind the front after
 * install_rotated_tek(), until check_loaded_key_chain() finds that its link introduced the chain's
 * current key. Several methods read the front entry without a check, so a team must not be left
 * with an empty list.
 */
#include "people/teams/team_keys.h"

#include "base/log.h"
#include "base/text.h"
#include "people/teams/own_key.h"

namespace vostel::people {
namespace {

constexpr Log log{"vostel_lib::teams::team_key_manager"};

// Together with the current key this makes five entries per team, so a sixth one makes add() or
// add_retired_tek() drop one.
constexpr size_t most_earlier_keys = 4;  // each rotation moves all entries to the new key

bool is_same(const TeamKeyVersion& a, const TeamKeyVersion& b) {
  return a.version == b.version && a.key == b.key;
}

/// Inserts a key at `place`. If there are too many keys then, it drops the oldest one that isn't in the
/// chain, or else the oldest one.
void add(std::vector<TeamKeyVersion>& versions, ptrdiff_t place, TeamKeyVersion key) {
  auto added = versions.insert(versions.begin() + place, std::move(key));
  if (versions.size() <= 1 + most_earlier_keys) return;
  auto last = std::prev(versions.end());
  // The search goes from the oldest entry towards the new one and stops there, so it reaches
  // neither the new key nor, when `place` is 1, the current key before it. If only the third of
  // six entries isn't in the chain, that one goes; if all are, the sixth goes.
  auto given_up = last;
  while (given_up != added && given_up->in_chain) --given_up;
  versions.erase(given_up == added ? last : given_up);
}

/// Makes a key the current one.
void use(std::vector<TeamKeyVersion>& versions, TeamKeyVersion key) {
  if (auto held = std::ranges::find_if(versions, [&](auto& each) { return is_same(each, key); });
      held != versions.end()) {
    // The held entry is erased before the insertion, so the same key isn't listed twice. Its
    // `proven` flag carries over, while the link hash and `in_chain` come from the new entry.
    key.proven |= held->proven;
    versions.erase(held);
  }
  add(versions, 0, std::move(key));
}

std::unexpected<Error> not_loaded(std::string_view team_id) {
  return fail(fmt::format("Team key not loaded: {}", team_id));
}

}  // namespace

Result<Role> read_role(std::string_view name) {
  // The lookup needs a null-terminated string and is case-sensitive, so it gets a lowered copy:
  // "Admin" is looked up as "admin".
  std::string lower(name);
  std::ranges::transform(lower, lower.begin(), ascii_lower);
  Role role;
  if (!boost::describe::enum_from_string(lower.c_str(), role))
    return fail(fmt::format("Invalid role: {}", name));
  return role;
}

TeamKey TeamKey::clone() const {
  TeamKey copy{role, first_use, {}, signing_keys, may_be_rotated};
  for (auto& held : versions) copy.versions.push_back(held.clone());
  return copy;
}

TeamKey TeamKey::without_keys_known_outside(const VerifiedChain& chain) const {
  auto copy = clone();
  // A version that the chain doesn't list is dropped as well, since nothing shows who knew it. If
  // the chain lists v3 to v5, with v5 current and v3 known outside, then v5 and v4 stay while v3
  // and v2 go.
  std::erase_if(copy.versions, [&](auto& held) {
    if (!held.in_chain) return true;
    if (held.version == chain.tek_version) return false;
    auto version = std::ranges::find(chain.key_versions, held.version, &KeyVersionEntry::version);
    return version == chain.key_versions.end() || version->known_outside;
  });
  return copy;
}

const TeamKey* TeamKeyManagerState::find(std::string_view team_id) const {
  // The pointer leads into the map: it survives changes to other teams, but not the unloading of
  // this one.
  auto found = keys_.find(team_id);
  return found == keys_.end() ? nullptr : &found->second;
}

Result<const TeamKey*> TeamKeyManagerState::require(std::string_view team_id) const {
  if (auto* team = find(team_id)) return team;
  return not_loaded(team_id);
}

Result<void> TeamKeyManagerState::check_offered_tek(std::string_view team_id, int32_t version,
                                                    const crypto::Key32& key) const {
  auto* team = find(team_id);
  if (!team) return {};
  auto& latest = team->versions.front();
  // A key that isn't in a chain yet doesn't count as retired, so one created here can still be
  // offered. The current key is exempt too.
  auto is_retired = [&](auto& held) { return held.in_chain && &held != &latest && held.key == key; };
  std::string_view reason;
  // With v3 loaded and a retired v2 behind it, v2 is refused by its number, v3 passes only with
  // the same key, and v4 passes unless it has the key of v2.
  if (version < latest.version)
    reason = "older than the loaded key";
  else if (version == latest.version && key != latest.key)
    reason = "another key under the loaded version";
  else if (std::ranges::any_of(team->versions, is_retired))
    reason = "a key this team already retired";
  else
    return {};
  log.warn("[TeamKeyManager] team {} offered TEK v{} ({}), v{} is loaded - refusing", team_id, version,
           reason, latest.version);
  return fail(fmt::format("Team key v{} refused: {}", version, reason));
}

void TeamKeyManagerState::load(const std::string& team_id, TeamKeyVersion key, Role role, bool first_use) {
  log.info("[TeamKeyManager] load_team_key: Loading TEK for team {}", team_id);
  // Creates the entry for a new team, whose list is empty until use() fills it. For a loaded team,
  // the signing keys are kept.
  auto& team = keys_[team_id];
  team.role = role;
  team.first_use = first_use;
  team.may_be_rotated = false;
  use(team.versions, std::move(key));
}

void TeamKeyManagerState::install_rotated_tek(const std::string& team_id, TeamKeyVersion key) {
  // Throws if the team isn't loaded, so that has to be ensured before the call.
  auto& team = keys_.at(team_id);
  auto& versions = team.versions;
  log.info("[TeamKeyManager] install_rotated_tek: Team {} TEK v{} -> v{}", team_id, versions.front().version,
           key.version);
  key.proven = true;
  key.in_chain = false;
  // Place 1 leaves the current key in front, so key() still returns it until a chain contains the
  // new one.
  add(versions, 1, std::move(key));
  team.may_be_rotated = true;
}

bool TeamKeyManagerState::add_retired_tek(std::string_view team_id, TeamKeyVersion key) {
  auto found = keys_.find(team_id);
  if (found == keys_.end()) return false;
  auto& versions = found->second.versions;
  auto has_key = [&](auto& held) { return held.key == key.key; };
  if (key.version >= versions.front().version || std::ranges::any_of(versions, has_key)) return false;
  // The list is searched for the first lower version: with v7, v5 and v4 held, v6 goes before v5.
  // The front can't be displaced, as its version is higher than the new one.
  auto place = std::ranges::find_if(versions, [&](auto& held) { return held.version < key.version; });
  versions.insert(place, std::move(key));
  if (versions.size() > 1 + most_earlier_keys) versions.pop_back();
  return true;
}

Result<void> TeamKeyManagerState::check_loaded_key_chain(const VerifiedChain& chain) {
  auto team = keys_.find(chain.team_id);
  if (team == keys_.end()) return not_loaded(chain.team_id);
  auto& versions = team->second.versions;
  // A match must be the front entry or a key still waiting for its link. An earlier key from the
  // chain doesn't count, so a chain that ends at a retired version is refused.
  auto belongs = [&](auto& held) {
    return held.link_hash == chain.current_key().link_hash && (&held == &versions.front() || !held.in_chain);
  };
  auto held = std::ranges::find_if(versions, belongs);
  if (held == versions.end()) {
    log.warn(
        "[TeamKeyManager] team {}: the served key chain is not the one its loaded key (v{}) was verified "
        "under - refusing",
        chain.team_id, versions.front().version);
    return refuse_chain("it is not the chain this device's key of the team belongs to");
  }
  // Runs before anything is changed, so a chain with the wrong commitment leaves the team as it
  // was.
  TRY(verify_chain_key_commitment(chain, held->version, held->key));
  note_members(chain.team_id, chain.members);
  team->second.may_be_rotated = false;
  if (held->in_chain) return {};
  // The entry is moved out first because erasing destroys it. With v3 in front, v4 waiting and v2
  // behind, a chain whose current key is v4 gives v4, v3, v2.
  auto settled = std::move(*held);
  versions.erase(held);
  settled.in_chain = true;
  use(versions, std::move(settled));
  return {};
}

void TeamKeyManagerState::note_members(std::string_view team_id, const std::vector<ChainMember>& members) {
  auto team = keys_.find(team_id);
  if (team == keys_.end()) return;
  // Nothing is removed here, so people who have left keep the signing key last listed for them.
  for (auto& member : members)
    team->second.signing_keys.insert_or_assign(member.userId, member.signingPublicKey);
}

bool TeamKeyManagerState::set_role(std::string_view team_id, Role role) {
  auto found = keys_.find(team_id);
  if (found == keys_.end()) return false;
  auto& held = found->second.role;
  if (held != role)
    log.info("[TeamKeyManager] set_role: Team {} role {} -> {}", team_id,
             boost::describe::enum_to_string(held, ""), boost::describe::enum_to_string(role, ""));
  held = role;
  return true;
}

void TeamKeyManagerState::unload_team_key(std::string_view team_id) {
  log.info("[TeamKeyManager] unload_team_key: Unloading TEK for team {}", team_id);
  if (auto found = keys_.find(team_id); found != keys_.end()) keys_.erase(found);
}

void TeamKeyManagerState::unload_all() {
  log.info("[TeamKeyManager] unload_all: Unloading {} team keys", keys_.size());
  keys_.clear();
}

}  // namespace vostel::people
