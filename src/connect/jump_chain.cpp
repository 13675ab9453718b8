/*
 * Works out the route of jump hosts to a target from the lists in the given hosts, without
 * connecting to anything. It follows the first entry of each list outwards from the target, then
 * joins the lists it met, outermost first. The joined route is checked for repeats and length
 * before each hop is looked up and its team compared.
 */
#include "connect/jump_chain.h"

#include <algorithm>

namespace vostel::connect {
namespace {

std::unexpected<Error> not_available(const std::string& id) {
  return fail(
      fmt::format("A jump host of this host is not available here (it may have been deleted, or be in a "
                  "workspace or team that is not open). Edit the host and choose its jump hosts again. "
                  "[{}]",
                  id));
}

std::unexpected<Error> too_many_hops() {
  return fail(fmt::format("The route has more than {} jump hosts.", max_jump_hops));
}

}  // namespace

// If T lists A and B, and A lists C and D, the route to T is C, D, A, B. Lists of B and D are not
// read.
Result<std::vector<JumpHop>> resolve_jump_chain(
    const std::unordered_map<std::string, vault::SharedHost>& hosts, const std::string& target_id) {
  auto find = [&](const std::string& id) {
    auto found = hosts.find(id);
    return found == hosts.end() ? nullptr : found->second;
  };
  auto target = find(target_id);
  if (!target) return not_available(target_id);

  // Fails if the route returns to the target, or to a host in `seen`.
  auto check_new = [&](const std::vector<std::string>& seen, const std::string& id) -> Result<void> {
    if (id == target_id)
      return fail(
          fmt::format("\"{}\" would be connected through itself. Check its jump hosts.", target->name));
    if (!std::ranges::count(seen, id)) return {};
    // May be null: the check of the whole route runs before its later entries are looked up.
    auto host = find(id);
    return fail(
        fmt::format("The route would go through \"{}\" twice. Check the jump hosts of this host and of "
                    "its first jump host.",
                    host ? host->name : ""));
  };

  // The hosts whose lists of jump hosts count: the target, its first jump host, that one's first, and so on.
  std::vector<vault::SharedHost> levels;
  std::vector<std::string> visited{target_id};
  // Ends even if the lists form a circle, because each pass either adds a new id to `visited` or
  // fails.
  for (auto current = target; !current->jumpHostIds.empty();) {
    levels.push_back(current);
    auto& next = current->jumpHostIds.front();
    TRY(check_new(visited, next));
    // `visited` also contains the target, so a size of 9 means that 8 jump hosts are there and
    // `next` would be the ninth.
    if (visited.size() > max_jump_hops) return too_many_hops();
    visited.push_back(next);
    auto host = find(next);
    if (!host) return not_available(next);
    current = host;
  }
  std::ranges::reverse(levels);

  std::vector<std::string> way;
  for (auto& level : levels) way.insert(way.end(), level->jumpHostIds.begin(), level->jumpHostIds.end());
  // The loop above counted only first entries; this counts all of them.
  if (way.size() > max_jump_hops) return too_many_hops();
  std::vector<std::string> seen;
  // Finds repeats that involve later entries: if T lists A and B, and A lists B, the route would
  // be B, A, B.
  for (auto& id : way) {
    TRY(check_new(seen, id));
    seen.push_back(id);
  }

  std::vector<JumpHop> hops;
  for (auto& level : levels) {
    for (auto& id : level->jumpHostIds) {
      auto host = find(id);
      if (!host) return not_available(id);
      // Compares with the host that names the hop, not with the target. A host without a team may
      // name hosts of any team.
      if (level->teamId && host->teamId != level->teamId)
        return fail(
            fmt::format("Jump host \"{}\" is not in the team of the host that names it. A team host can "
                        "only be connected through hosts of the same team.",
                        host->name));
      hops.push_back({id, std::move(host)});
    }
  }
  return hops;
}

}  // namespace vostel::connect
