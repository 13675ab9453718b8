#pragma once

#include "agents/agents.h"

namespace vostel::agents {

/// An access key, without its secret parts.
struct KeyView {
  std::string id, name;
  int64_t createdAt;
  std::optional<int64_t> lastUsedAt;
  explicit KeyView(const AgentKey& key)
      : id(key.id), name(key.name), createdAt(key.createdAt), lastUsedAt(key.lastUsedAt) {}
};
BOOST_DESCRIBE_STRUCT(KeyView, (), (id, name, createdAt, lastUsedAt))

/// All data about agents that pages show. Nearly every command returns it.
struct AgentsSnapshot {
  bool enabled;
  uint16_t port;
  bool running;
  std::optional<std::string> listenError;  ///< why the server couldn't be started
  std::optional<bool> settingsLost;        ///< only when true: a damaged file lost them, so agents are off
  std::vector<KeyView> keys;
  std::map<std::string, HostShare> hosts;  ///< that are shared directly, not through a folder
  std::map<std::string, FolderGrant> folders;
  Ids blockedHosts;
  Shares resolved;  ///< what is set for each host, before the limits of teams
  bool treeLoaded;
  std::vector<Approval> approvals;  ///< oldest first
  std::vector<AgentTerminalInfo> terminals;
  std::vector<std::string> suggestedRules;
};
BOOST_DESCRIBE_STRUCT(AgentsSnapshot, (),
                      (enabled, port, running, listenError, settingsLost, keys, hosts, folders, blockedHosts,
                       resolved, treeLoaded, approvals, terminals, suggestedRules))

/// Fails while no account is signed in.
Task<Result<AgentsSnapshot>> take_snapshot(Agents& agents);

}  // namespace vostel::agents
