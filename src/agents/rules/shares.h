#pragma once

#include "agents/rules/decision.h"

namespace vostel::agents {

/// Checks what a page wants to share, and brings its rules into their normal form.
Result<HostShare> validate_shared_server(HostShareInput input);
Result<FolderGrant> validate_shared_folder(FolderGrantInput input);

/// What agents may do on a server, and why.
struct EffectiveShare : HostShare {
  std::optional<std::string> folder;  ///< whose grant it comes from; none for the server's own share
  bool unacknowledged = false;  ///< the user hasn't seen yet that the folder's grant reaches this server
  bool operator==(const EffectiveShare&) const = default;
};
BOOST_DESCRIBE_STRUCT(EffectiveShare, (HostShare), (folder, unacknowledged))

using Shares = std::map<std::string, EffectiveShare>;  ///< by host

/// All that decides what is shared. `tree` is null until the pages have sent it; folders share nothing until
/// then.
struct Sharing {
  const AgentAccess& access;
  const AgentGrants& grants;
  const Tree* tree;

  /// What is set for a host, before its team's limits; nothing when it isn't shared. A blocked host never is.
  /// Its own share comes before that of the nearest folder with a grant.
  std::optional<EffectiveShare> share_of(const std::string& host) const;
  Shares all() const;
};

/// Sets a folder's grant, or removes it. Hosts that are in the folder when its grant begins count as
/// acknowledged.
void set_folder_grant(AgentGrants& grants, const Tree* tree, const std::string& folder,
                      std::optional<FolderGrant> grant);

/// Brings grants in line with a new tree: new names of folders, and hosts that have left them.
void follow_tree(AgentGrants& grants, const Tree& tree);

/// Notes that the user has seen these hosts as shared through their folders. Gives those that are new.
std::vector<std::string> acknowledge(AgentGrants& grants, const AgentAccess& access, const Tree* tree,
                                     const std::vector<std::string>& hosts);

/// The teams that let agents in, with the limits that they set.
class TeamPolicies {
 public:
  TeamPolicies() = default;
  explicit TeamPolicies(const std::vector<TeamAgentPolicy>& teams);

  /// Whether agents may use the server at all: a server of no team, or of one that lets them in.
  bool admits(const HostLabel& host) const;
  /// What is in force: lowered to the team's limits, and to asking only while it is unacknowledged.
  EffectiveShare in_force(EffectiveShare share) const;

  /// The teams for which something else holds there.
  std::set<std::string> difference(const TeamPolicies& other) const;

 private:
  std::map<std::string, std::optional<Limits>> limits_;
};

}  // namespace vostel::agents
