/*
 * Gathers the settings, grants and live state of the agents into one value for pages, after making
 * sure that the rights are loaded.
 */
#include "agents/snapshot.h"

#include "agents/rules/command_rule.h"

namespace vostel::agents {

Task<Result<AgentsSnapshot>> take_snapshot(Agents& agents) {
  auto& rights = agents.rights();
  CO_TRY(co_await rights.load());
  // These are references into the loaded rights. Nothing below suspends, so all fields describe
  // the same moment.
  auto& [access, grants] = *rights.get();
  co_return AgentsSnapshot{
      .enabled = access.enabled,
      .port = access.port,
      .running = agents.is_listening(),
      .listenError = agents.listen_error(),
      .settingsLost = access.settingsLost,
      .keys = {access.keys.begin(), access.keys.end()},
      .hosts = access.hosts,
      .folders = grants.folders,
      .blockedHosts = grants.blockedHosts,
      .resolved = rights.shares(),
      .treeLoaded = rights.tree() != nullptr,
      .approvals = agents.approvals().open(),
      .terminals = agents.terminals().list(),
      .suggestedRules = suggested_rules,
  };
}

}  // namespace vostel::agents
