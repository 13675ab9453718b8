#pragma once

#include "agents/rules/decision.h"

namespace vostel::agents {

/// Checks what a page wants to share, and normalizes its rules.
Result<HostShare> validate_shared_server(HostShareInput input);
Result<FolderGrant> validate_shared_folder(FolderGrantInput input);

/// What agents may do on a server, and why.
struct EffectiveShare : HostShare {
  std::optional<std::string> folder;  ///< the folder whose grant applies; empty for the server's own share
  bool unacknowledged = false;  ///< the user hasn't seen yet that the folder's grant includes this server
  bool operator==(const EffectiveShare&) const = default;
};
BOOST_DESCRIBE_STRUCT(EffectiveShare, (HostShare), (folder, unacknowledged))

using Shares = std::map<std::string, EffectiveShare>;  ///< by host

/// Everything that decides what is shared. `tree` is null until the pages have sent it; until then, no folder
/// shares anything.
struct Sharing {
  const AgentAccess& access;
  const AgentGrants& grants;
  const Tree* tree;

  /// Returns what is set for a host, before its team's limits, or nothing if it isn't shared. A blocked host
  /// is never shared. The host's own share takes precedence over the grant of the nearest folder.
  std::optional<EffectiveShare> share_of(const std::string& host) const;
  Shares all() const;
};

/// Lets agents only ask on a server that has moved, until the user confirms its share.
void restrict_moved(HostShare& share);
/// Allows again what was allowed before the server moved. Returns false if it hasn't.
bool confirm_moved(HostShare& share);

/// Sets or removes a folder's grant. Hosts that it governs when it begins count as acknowledged, for this
/// folder only.
void set_folder_grant(AgentGrants& grants, const Tree* tree, const std::string& folder,
                      std::optional<FolderGrant> grant);

/// Updates the grants for a new tree: takes over new folder names, and forgets acknowledged hosts that have
/// another server now, or that their folder's grant no longer governs.
void follow_tree(AgentGrants& grants, const Tree& tree);

/// Stores that the user has seen these hosts as shared through their folders. Returns those that weren't
/// acknowledged before.
std::vector<std::string> acknowledge(AgentGrants& grants, const AgentAccess& access, const Tree* tree,
                                     const std::vector<std::string>& hosts);

/// The teams that allow agents, with their limits.
class TeamPolicies {
 public:
  TeamPolicies() = default;
  explicit TeamPolicies(const std::vector<TeamAgentPolicy>& teams);

  /// Whether agents may use the server at all: it has no team, or its team allows agents.
  bool admits(const HostLabel& host) const;
  /// Returns the rights in force: reduced to the team's limits, and to asking only until the user has
  /// acknowledged the share, or confirmed it for a server that has moved.
  EffectiveShare in_force(EffectiveShare share) const;

  /// Returns the teams whose policy is different in `other`.
  std::set<std::string> difference(const TeamPolicies& other) const;

 private:
  std::map<std::string, std::optional<Limits>> limits_;
};

}  // namespace vostel::agents
