/*
 * Works out what agents may do on a host, and keeps that right while grants and the tree change. A
 * share comes from the host's own entry or else from the nearest granted folder above it, which
 * `governing` picks from the path that `chain` returns. `acknowledged` holds, per folder, the
 * hosts that were seen as shared through it, and `servers` holds the label each had, so that a
 * replaced server can be noticed. `share_of` gives the rights as set; `TeamPolicies::in_force`
 * then reduces them.
 */
#include "agents/rules/shares.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/rules/command_rule.h"
#include "base/text.h"

namespace vostel::agents {
namespace {

constexpr size_t most_folders = 32;  ///< limits the parents of a host's folder, as a tree may contain loops
constexpr Limits only_asking{CommandLevel::ask, FileAccess::none, {false}};

// Builds the new list aside, so `share` keeps its old rules if one is refused. Rules are compared
// after validation, so two spellings with the same normal form count once towards `most_rules`.
Result<void> normalize(Levels& share, std::string_view what) {
  std::vector<std::string> rules;
  for (auto& rule : share.rules) {
    auto normal = validate_command_rule(rule);
    if (!normal) return fail(fmt::format("\"{}\": {}", trimmed(rule), normal.error().text));
    if (std::ranges::count(rules, *normal) == 0) rules.push_back(std::move(*normal));
  }
  if (rules.size() > most_rules) return fail(fmt::format("A {} holds at most {} rules.", what, most_rules));
  share.rules = std::move(rules);
  // Root access to files can't stand without access to files, so it is cleared when `files` is
  // none.
  share.filesAsRoot.value = share.filesAsRoot && share.files != FileAccess::none;
  return {};
}

/// Returns the folder and its parents, the nearest first, as far as they belong to this team.
std::vector<std::string> chain(const Tree& tree, std::optional<std::string> folder,
                               const std::optional<std::string>& team) {
  std::vector<std::string> found;
  // If folders a and b are each other's parents, this collects a, b, a, b and so on up to 32
  // entries. The repeats don't matter, as `governing` takes the first match.
  while (folder && found.size() < most_folders) {
    auto place = tree.folders.find(*folder);
    if (place == tree.folders.end() || place->second.teamId != team) break;
    found.push_back(*folder);
    folder = place->second.parentId;
  }
  return found;
}

std::vector<std::string> chain_of(const Tree& tree, const std::string& host) {
  auto found = tree.hosts.find(host);
  if (found == tree.hosts.end()) return {};
  return chain(tree, found->second.folderId, found->second.label.teamId);
}

/// Returns the first of these folders that has a grant.
std::optional<std::string> governing(const AgentGrants& grants, const std::vector<std::string>& folders) {
  // A blocked grant counts too, so blocking an inner folder also shuts out the grant of an outer
  // one.
  auto found = std::ranges::find_if(folders, [&](auto& folder) { return grants.folders.contains(folder); });
  return found == folders.end() ? std::nullopt : std::optional(*found);
}

bool governs(const AgentGrants& grants, const Tree& tree, const std::string& folder,
             const std::string& host) {
  return governing(grants, chain_of(tree, host)) == folder;
}

/// Forgets acknowledged hosts that another folder's grant governs now, or none. Otherwise, a host whose inner
/// folder is deleted would get the rights of the outer one without a question. Stores the servers of the
/// rest; hosts that aren't in the tree keep theirs, as they may only be unreadable for now.
void forget_others(AgentGrants& grants, const Tree& tree) {
  auto before = std::exchange(grants.servers, {});
  for (auto& [folder, hosts] : grants.acknowledged) {
    std::erase_if(
        hosts, [&](auto& host) { return tree.hosts.contains(host) && !governs(grants, tree, folder, host); });
    for (auto& host : hosts)
      if (auto found = tree.hosts.find(host); found != tree.hosts.end())
        grants.servers[host] = found->second.label;
      else
        grants.servers.insert(before.extract(host));
  }
}

bool holds(const AgentGrants& grants, const std::string& folder, const std::string& host) {
  auto found = grants.acknowledged.find(folder);
  return found != grants.acknowledged.end() && found->second.contains(host);
}

}  // namespace

Result<HostShare> validate_shared_server(HostShareInput input) {
  if (trimmed(input.label.name).empty() || trimmed(input.label.hostname).empty())
    return fail("A shared server needs its name and address.");
  HostShare share;
  share.commands.value = input.commands;
  share.files.value = input.files;
  share.rules = std::move(input.rules);
  share.filesAsRoot = input.filesAsRoot;
  share.label = std::move(input.label);
  TRY(normalize(share, "server"));
  return share;
}

Result<FolderGrant> validate_shared_folder(FolderGrantInput input) {
  if (trimmed(input.label.name).empty()) return fail("A shared folder needs its name.");
  // Braces are evaluated from left to right, so the first two parts are taken from `input` before
  // its label is moved out.
  FolderGrant grant{input, input, std::move(input.label)};
  TRY(normalize(grant, "folder"));
  return grant;
}

std::optional<EffectiveShare> Sharing::share_of(const std::string& host) const {
  if (grants.blockedHosts.contains(host)) return {};
  if (auto own = access.hosts.find(host); own != access.hosts.end())
    return EffectiveShare{own->second, {}, false};
  if (!tree) return {};
  auto folder = governing(grants, chain_of(*tree, host));
  if (!folder) return {};
  // This can't throw, as `governing` returns only folders with a grant. Nor can the lookup of the
  // host below: a host outside the tree has no folders, and the function has returned by then.
  auto& grant = grants.folders.at(*folder);
  if (grant.blocked) return {};
  EffectiveShare share{{grant, tree->hosts.at(host).label}, folder, !holds(grants, *folder, host)};
  share.filesAsRoot.value = share.filesAsRoot && share.files != FileAccess::none;
  return share;
}

Shares Sharing::all() const {
  Shares shares;
  auto add = [&](const std::string& host) {
    if (auto share = share_of(host)) shares.emplace(host, std::move(*share));
  };
  for (auto& [host, share] : access.hosts) add(host);
  if (tree)
    for (auto& [host, place] : tree->hosts) add(host);
  return shares;
}

void restrict_moved(HostShare& share) {
  // On a second move, `share` already holds the reduced levels. Saving those would lose what was
  // allowed before the first move.
  if (!share.former) share.former = share;
  share.moved = true;
  limit(share, only_asking);
}

bool confirm_moved(HostShare& share) {
  if (!share.moved) return false;
  if (auto former = std::exchange(share.former, {})) static_cast<Levels&>(share) = std::move(*former);
  share.moved.reset();
  return true;
}

void set_folder_grant(AgentGrants& grants, const Tree* tree, const std::string& folder,
                      std::optional<FolderGrant> grant) {
  auto before = grants.folders.find(folder);
  bool was_active = before != grants.folders.end() && !before->second.blocked;
  if (!grant) {
    grants.folders.erase(folder);
    auto seen = grants.acknowledged.extract(folder);
    if (!seen || !tree) return;
    auto place = tree->folders.find(folder);
    if (place == tree->folders.end()) return;
    // Now the grant of a parent folder applies to these hosts, which the user has already seen as shared.
    auto above = governing(grants, chain(*tree, place->second.parentId, place->second.teamId));
    if (above) grants.acknowledged[*above].merge(seen.mapped());
    return;
  }
  bool is_active = !grant->blocked;
  // Must be stored before `governs` is asked below, as that looks for the grant in
  // `grants.folders`.
  grants.folders[folder] = std::move(*grant);
  // A blocked grant loses its acknowledged hosts, so unblocking it begins anew. A grant that
  // becomes active acknowledges the hosts it governs now. One that was active already skips both
  // branches: changing its levels doesn't acknowledge a host that was added to the folder since.
  if (!is_active) {
    grants.acknowledged.erase(folder);
  } else if (!was_active) {
    Ids governed;
    if (tree)
      for (auto& [host, place] : tree->hosts)
        if (governs(grants, *tree, folder, host)) governed.insert(host);
    grants.acknowledged[folder] = std::move(governed);
  }
  // The new grant may have taken hosts over from an outer folder. This also stores the labels of
  // the hosts acknowledged just now.
  if (tree) forget_others(grants, *tree);
}

void follow_tree(AgentGrants& grants, const Tree& tree) {
  // Must come before `forget_others`, which replaces the stored labels by those of the new tree;
  // after that, no change of server would show.
  for (auto& [host, was] : grants.servers)
    if (auto now = tree.hosts.find(host); now != tree.hosts.end() && !is_same_server(was, now->second.label))
      for (auto& [folder, hosts] : grants.acknowledged) hosts.erase(host);
  forget_others(grants, tree);
  for (auto& [folder, grant] : grants.folders)
    if (auto found = tree.folders.find(folder); found != tree.folders.end())
      grant.label.name = found->second.name;
}

std::vector<std::string> acknowledge(AgentGrants& grants, const AgentAccess& access, const Tree* tree,
                                     const std::vector<std::string>& hosts) {
  std::vector<std::string> added;
  for (auto& host : hosts) {
    // Looked up anew for each host, so one that is listed twice is already acknowledged the second
    // time and is returned once.
    auto share = Sharing{access, grants, tree}.share_of(host);
    if (!share || !share->unacknowledged) continue;
    grants.acknowledged[*share->folder].insert(host);
    grants.servers[host] = share->label;
    added.push_back(host);
  }
  return added;
}

TeamPolicies::TeamPolicies(const std::vector<TeamAgentPolicy>& teams) {
  for (auto& team : teams) limits_[team.id] = team.limits;
}

bool TeamPolicies::admits(const HostLabel& host) const {
  return !host.teamId || limits_.contains(*host.teamId);
}

// Expects a host that `admits` accepts: a team without an entry leaves the share as it is, just
// like a team whose limits are empty.
EffectiveShare TeamPolicies::in_force(EffectiveShare share) const {
  if (share.unacknowledged || share.moved) {
    limit(share, only_asking);
  } else if (share.label.teamId) {
    auto team = limits_.find(*share.label.teamId);
    if (team != limits_.end() && team->second) limit(share, *team->second);
  }
  return share;
}

std::set<std::string> TeamPolicies::difference(const TeamPolicies& other) const {
  std::set<std::string> different;
  auto compare = [&](const auto& one, const auto& two) {
    for (auto& [team, limits] : one)
      if (auto found = two.find(team); found == two.end() || found->second != limits) different.insert(team);
  };
  // One direction would miss teams that only the other side has. With {a: 1, b: 2} here and {b: 3,
  // c: 2} there, the first pass finds a and b, the second b and c, and the set holds a, b and c.
  compare(limits_, other.limits_);
  compare(other.limits_, limits_);
  return different;
}

}  // namespace vostel::agents
