#include "agents/snapshot.h"

namespace vostel::agents {
namespace {

/// Commands that only show information. Not "ps *", since `ps eww` shows the passwords in the environments of
/// other programs.
const std::vector<std::string> suggested_rules{"uptime",
                                               "whoami",
                                               "hostname",
                                               "id",
                                               "date",
                                               "uname *",
                                               "df *",
                                               "du *",
                                               "free *",
                                               "ls *",
                                               "cat *",
                                               "head *",
                                               "tail *",
                                               "wc *",
                                               "ps aux",
                                               "ps -ef",
                                               "systemctl status *",
                                               "docker ps *"};

}  // namespace

Task<Result<AgentsSnapshot>> take_snapshot(Agents& agents) {
  auto& rights = agents.rights();
  CO_TRY(co_await rights.load());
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
