#include "agents/commands.h"

#include "agents/rules/characters.h"
#include "agents/rules/command_rule.h"
#include "agents/snapshot.h"
#include "base/clock.h"
#include "base/encoding.h"
#include "base/text.h"
#include "crypto/hash.h"

namespace vostel::agents {

/// A new key with its text, which is shown only once.
struct CreatedKey {
  KeyView key;
  SecureString token;
};
BOOST_DESCRIBE_STRUCT(CreatedKey, (), (key, token))

namespace {

constexpr size_t longest_name = 64, most_keys = 20;
constexpr uint16_t lowest_port = 1024;  // lower ones need administrator rights

using Snapshot = Task<Result<AgentsSnapshot>>;

/// The first call after each unlock starts the server for agents, if they are turned on.
Snapshot agents_get_state(Agents& agents) {
  co_await agents.follow_settings();
  co_return co_await take_snapshot(agents);
}

/// Changes the settings, and opens or closes the port accordingly.
Snapshot set(Agents& agents, std::function<void(AgentAccess&)> change) {
  CO_TRY(co_await agents.rights().change<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
    change(access);
    return true;
  }));
  co_return co_await agents_get_state(agents);
}

Snapshot agents_set_enabled(Agents& agents, bool enabled) {
  return set(agents, [=](AgentAccess& access) {
    access.enabled = {enabled};
    if (enabled) access.settingsLost.reset();
  });
}

Snapshot agents_set_port(Agents& agents, uint16_t port) {
  if (port < lowest_port) co_return fail("Pick a port from 1024 to 65535.");
  co_return co_await set(agents, [=](AgentAccess& access) { access.port = {port}; });
}

// Keys

Task<Result<CreatedKey>> agents_create_key(Agents& agents, std::string name) {
  std::string wanted(trimmed(name));
  if (wanted.empty() || characters(wanted).size() > longest_name)
    co_return fail(fmt::format("Give the agent a name of 1 to {} characters.", longest_name));
  SecureString token("vostel_" + to_base64(random_bytes(32), Base64::url_unpadded));
  AgentKey key{new_id(), std::move(wanted), crypto::sha256_hex(as_bytes(token)), now_ms(), {}};
  CO_TRY(co_await agents.rights().change<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
    if (access.keys.size() >= most_keys)
      return fail(fmt::format("An account holds at most {} agent keys.", most_keys));
    access.keys.push_back(key);
    return true;
  }));
  co_await agents.follow_settings();
  co_return CreatedKey{KeyView(key), std::move(token)};
}

Snapshot agents_revoke_key(Agents& agents, std::string id) {
  CO_TRY(co_await agents.rights().change<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
    return std::erase_if(access.keys, [&](auto& key) { return key.id == id; }) > 0;
  }));
  agents.end_work_of(id);
  co_return co_await agents_get_state(agents);
}

// What is shared

/// Blocks or unblocks a host.
Task<Result<void>> block(Agents& agents, const std::string& host, bool blocked) {
  return agents.change_rights<AgentGrants>([host, blocked](AgentGrants& grants) -> Result<bool> {
    return blocked ? grants.blockedHosts.insert(host).second : grants.blockedHosts.erase(host) > 0;
  });
}

/// Sets a host's own share, or removes it.
Task<Result<void>> share(Agents& agents, const std::string& host, std::optional<HostShare> share) {
  return agents.change_rights<AgentAccess>(
      [host, share = std::move(share)](AgentAccess& access) -> Result<bool> {
        if (!share) return access.hosts.erase(host) > 0;
        access.hosts[host] = *share;
        return true;
      });
}

/// Null stops sharing the host directly. A shared folder still applies.
Snapshot agents_set_host_share(Agents& agents, std::string hostId,
                               std::optional<HostShareInput> share_input) {
  std::optional<HostShare> wanted;
  if (share_input) wanted = CO_TRY(validate_shared_server(std::move(*share_input)));
  bool is_shared = wanted.has_value();
  CO_TRY(co_await share(agents, hostId, std::move(wanted)));
  // Unblocked last, so that the host is never available with rights that the user hasn't set.
  if (is_shared) CO_TRY(co_await block(agents, hostId, false));
  co_return co_await agents_get_state(agents);
}

Snapshot agents_set_host_blocked(Agents& agents, std::string hostId, bool blocked) {
  // Blocked first: otherwise its folder's grant would apply for a moment.
  CO_TRY(co_await block(agents, hostId, blocked));
  if (blocked) CO_TRY(co_await share(agents, hostId, {}));
  co_return co_await agents_get_state(agents);
}

Snapshot agents_set_folder_grant(Agents& agents, std::string folderId,
                                 std::optional<FolderGrantInput> grant) {
  std::optional<FolderGrant> wanted;
  if (grant) wanted = CO_TRY(validate_shared_folder(std::move(*grant)));
  CO_TRY(co_await agents.change_rights<AgentGrants>([&](AgentGrants& grants) -> Result<bool> {
    set_folder_grant(grants, agents.rights().tree(), folderId, std::move(wanted));
    return true;
  }));
  co_return co_await take_snapshot(agents);
}

Result<std::string> agents_normalize_rule(std::string rule) { return validate_command_rule(rule); }

// What pages know of hosts and teams

Task<Result<void>> agents_set_tree(Agents& agents, Tree tree) {
  auto& rights = agents.rights();
  CO_TRY(co_await rights.load());
  auto before = rights.in_force();
  bool is_first = !rights.tree();
  auto former = is_first ? Tree() : *rights.tree();
  // Hosts keep their former labels until it's saved which of them have moved. With these, agents can't use
  // the new servers.
  auto until_saved = tree;
  for (auto& [host, was] : rights.get()->grants.servers)
    if (auto now = until_saved.hosts.find(host); now != until_saved.hosts.end()) now->second.label = was;
  rights.set_tree(std::move(until_saved));
  agents.approvals().withdraw([&](auto& approval) {
    return former.hosts.contains(approval.hostId) && !tree.hosts.contains(approval.hostId);
  });
  CO_TRY(co_await rights.change<AgentGrants>([&](AgentGrants& grants) -> Result<bool> {
    auto old = grants;
    follow_tree(grants, tree);
    return grants != old;
  }));
  rights.set_tree(std::move(tree));
  agents.end_lost_rights(before);
  if (is_first || rights.in_force() != before) agents.changed();
  co_return Result<void>();
}

/// Ends what agents are doing on hosts that now have another address, way, user or team. There they may only
/// ask until the user confirms what they were allowed before.
Task<Result<void>> agents_update_labels(Agents& agents, std::map<std::string, HostLabel> labels) {
  std::set<std::string> moved;
  CO_TRY(co_await agents.rights().change<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
    bool has_changed = false;
    for (auto& [host, label] : labels) {
      auto share = access.hosts.find(host);
      if (share == access.hosts.end() || share->second.label == label) continue;
      if (!is_same_server(share->second.label, label)) {
        moved.insert(host);
        restrict_moved(share->second);
      }
      share->second.label = label;
      has_changed = true;
    }
    return has_changed;
  }));
  agents.end_work_on([&](auto& host, auto&) { return moved.contains(host); });
  co_await agents.follow_settings();
  co_return Result<void>();
}

Task<Result<void>> agents_set_team_policy(Agents& agents, std::vector<TeamAgentPolicy> teams) {
  auto& rights = agents.rights();
  CO_TRY(co_await rights.load());
  TeamPolicies policies(teams);
  auto changed = policies.difference(rights.teams());
  auto before = rights.in_force();
  rights.set_teams(std::move(policies));
  agents.end_lost_rights(before);
  agents.end_work_on([&](auto&, auto& on_the_way) {
    return std::ranges::any_of(on_the_way, [&](auto& team) { return changed.contains(team); });
  });
  if (!changed.empty()) agents.changed();
  co_return Result<void>();
}

/// Confirms what agents may do on hosts that are new in a shared folder, or that have moved. Returns those
/// that weren't confirmed before.
Task<Result<std::vector<std::string>>> agents_acknowledge_hosts(Agents& agents,
                                                                std::vector<std::string> hostIds) {
  std::vector<std::string> added;
  CO_TRY(co_await agents.change_rights<AgentGrants>([&](AgentGrants& grants) -> Result<bool> {
    auto& rights = agents.rights();
    added = acknowledge(grants, rights.get()->access, rights.tree(), hostIds);
    return !added.empty();
  }));
  CO_TRY(co_await agents.change_rights<AgentAccess>([&](AgentAccess& access) -> Result<bool> {
    size_t before = added.size();
    for (auto& host : hostIds)
      if (auto share = access.hosts.find(host); share != access.hosts.end() && confirm_moved(share->second))
        added.push_back(host);
    return added.size() > before;
  }));
  co_return added;
}

// Answers

Result<void> agents_answer_approval(Agents& agents, std::string id, ApprovalAnswer answer) {
  return agents.approvals().answer(id, answer);
}

Result<void> agents_answer_password(Agents& agents, std::string id, SecureString password) {
  return agents.approvals().answer_password(id, std::move(password));
}

/// Must be called when the user closes a request that has ended. Otherwise its agent could cover the page by
/// sending and cancelling one after another.
Snapshot dismiss_request(Agents& agents, std::string agentId) {
  agents.approvals().dismiss(agentId);
  return take_snapshot(agents);
}

/// Returns false if the back end no longer waits for the answer.
bool agents_bridge_answer(Agents& agents, std::string requestId, std::optional<json::value> value,
                          std::optional<std::string> error) {
  auto answer = error ? Result<json::value>(fail(std::move(*error))) : value.value_or(nullptr);
  return agents.window().answer(requestId, std::move(answer));
}

/// Must be called when an agent's terminal needs the user to sign in.
void ask_to_sign_in(Agents& agents, std::string requestId, std::string tabId) {
  agents.ask_to_sign_in(requestId, tabId);
}

// What was done, and where

/// Returns the oldest first.
Task<Result<std::vector<ActivityEntry>>> agents_list_activity(Agents& agents) {
  return agents.activity().list();
}

/// Returns which older entries are missing, if there are any.
Task<Result<record::Nullable<RemovedActivity>>> removed_activity(Agents& agents) {
  co_return CO_TRY(co_await agents.activity().removed());
}

Task<Result<void>> agents_clear_activity(Agents& agents, const account::Scope& scope,
                                         std::string expectedUserId) {
  if (!scope.user_id()) co_return fail(std::string(locked_text));
  if (*scope.user_id() != expectedUserId)
    co_return fail("Another account is signed in now. Nothing was changed.");
  co_return co_await agents.activity().clear();
}

record::Nullable<AgentTerminalInfo> agents_terminal_info(Agents& agents, std::string sessionId) {
  for (auto& info : agents.terminals().list())
    if (info.sessionId == sessionId) return std::optional(info);
  return std::nullopt;
}

/// From now on the agent can neither type in the terminal nor read it. If it has lost its access before, the
/// terminal no longer counts as used by it.
bool agents_terminal_take_over(Agents& agents, std::string sessionId) {
  return agents.terminals().take_over(sessionId);
}

}  // namespace

void add_commands(bridge::Commands& commands) {
  using bridge::all_windows, bridge::main_window;
  commands.add("agents_get_state", main_window, agents_get_state);
  commands.add("agents_set_enabled", main_window, agents_set_enabled, {"enabled"});
  commands.add("agents_set_port", main_window, agents_set_port, {"port"});
  commands.add("agents_create_key", main_window, agents_create_key, {"name"});
  commands.add("agents_revoke_key", main_window, agents_revoke_key, {"id"});
  commands.add("agents_set_host_share", main_window, agents_set_host_share, {"hostId", "share"});
  commands.add("agents_set_host_blocked", main_window, agents_set_host_blocked, {"hostId", "blocked"});
  commands.add("agents_set_folder_grant", main_window, agents_set_folder_grant, {"folderId", "grant"});
  commands.add("agents_normalize_rule", main_window, agents_normalize_rule, {"rule"});
  commands.add("agents_set_tree", main_window, agents_set_tree, {"tree"});
  commands.add("agents_update_labels", main_window, agents_update_labels, {"labels"});
  commands.add("agents_set_team_policy", main_window, agents_set_team_policy, {"teams"});
  commands.add("agents_acknowledge_hosts", main_window, agents_acknowledge_hosts, {"hostIds"});
  commands.add("agents_answer_approval", main_window, agents_answer_approval, {"id", "answer"});
  commands.add("agents_answer_password", main_window, agents_answer_password, {"id", "password"});
  commands.add("agents.dismiss_request", main_window, dismiss_request, {"agentId"});
  commands.add("agents_bridge_answer", main_window, agents_bridge_answer, {"requestId", "value", "error"});
  commands.add("agents.ask_to_sign_in", main_window, ask_to_sign_in, {"requestId", "tabId"});
  commands.add("agents_list_activity", main_window, agents_list_activity);
  commands.add("agents.removed_activity", main_window, removed_activity);
  commands.add("agents_clear_activity", main_window, agents_clear_activity, {"expectedUserId"});
  commands.add("agents_terminal_info", all_windows, agents_terminal_info, {"sessionId"});
  commands.add("agents_terminal_take_over", all_windows, agents_terminal_take_over, {"sessionId"});
}

}  // namespace vostel::agents
