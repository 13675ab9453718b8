#include <algorithm>
#include <span>

#include "base/log.h"
#include "connect/commands.h"
#include "connect/connection_manager.h"
#include "connect/jump_chain.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"}, hosts_log{"vostel_lib::hosts::commands"};

Result<void> ssh_confirm_fingerprint(ConnectionManager& connections, std::string connectionId, bool accept,
                                     std::optional<std::string> hostId,
                                     std::optional<std::string> questionId) {
  log.info("[SSH] ssh_confirm_fingerprint: connection_id={}, host_id={}, accept={}", connectionId,
           hostId.value_or("-"), accept);
  auto confirmed = connections.confirm_fingerprint(connectionId, hostId, questionId, accept);
  if (!confirmed)
    log.error("[SSH] ssh_confirm_fingerprint: Failed to confirm fingerprint: {}", confirmed.error().text);
  return confirmed;
}

Result<void> ssh_cancel_connection(ConnectionManager& connections, std::string connectionId) {
  return connections.cancel_connection(connectionId);
}

Server at_end(std::span<const JumpHop> way) {
  Server server;
  for (auto& hop : way) server = server.then(hop.host->host, hop.host->port);
  return server;
}

/// The servers of a host: its own, and those that it is as a jump host on the way to others.
std::vector<Server> servers_of(const std::unordered_map<std::string, vault::SharedHost>& hosts,
                               const std::string& host_id) {
  std::vector<Server> servers;
  for (auto& [id, host] : hosts) {
    auto way = resolve_jump_chain(hosts, id);
    if (!way) continue;
    way->push_back({id, host});
    auto stop = std::ranges::find(*way, host_id, &JumpHop::host_id);
    if (stop != way->end()) servers.push_back(at_end({way->begin(), stop + 1}));
  }
  return servers;
}

/// Stops trusting the host key of an address, on this device and in all personal hosts. Returns the ids of
/// the hosts that had it. Their stored entries still contain it. Behind jump hosts, the same address is
/// another server: only those of the host with the id `hostId` count, and none without an id.
Task<Result<std::vector<std::string>>> host_forget_host_key(vault::HostManagerState& hosts,
                                                            KnownHostsStore& known_hosts,
                                                            account::Scope& scope, std::string hostname,
                                                            uint16_t port,
                                                            std::optional<std::string> hostId) {
  if (!scope.user_id()) co_return fail("Not signed in");
  std::vector servers{Server().then(hostname, port)};
  std::optional<std::string> stored;
  if (auto host = hostId ? hosts.find(*hostId) : nullptr) {
    servers = servers_of(hosts.all(), *hostId);
    stored = host->serverFingerprint;
  }
  CO_TRY(co_await known_hosts.change([=](KnownHosts& known) {
    return std::ranges::count_if(servers, [&](auto& server) { return known.forget(server, stored); }) > 0;
  }));
  if (!scope.is_open()) co_return fail("The signed-in account changed");
  auto cleared = hosts.clear_fingerprints([&](const std::string& id, const vault::SshHost&) {
    auto way = resolve_jump_chain(hosts.all(), id);
    if (way) way->push_back({id, hosts.find(id)});
    return way && std::ranges::count(servers, at_end(*way));
  });
  hosts_log.info("[HostManager] host_forget_host_key: forgot the endpoint, {} personal host(s) cleared",
                 cleared.size());
  co_return cleared;
}

}  // namespace

void add_connection_commands(bridge::Commands& commands) {
  commands.add("host_forget_host_key", bridge::all_windows, host_forget_host_key,
               {"hostname", "port", "hostId"});
  commands.add("ssh_confirm_fingerprint", bridge::all_windows, ssh_confirm_fingerprint,
               {"connectionId", "accept", "hostId", "questionId"});
  commands.add("ssh_cancel_connection", bridge::all_windows, ssh_cancel_connection, {"connectionId"});
}

}  // namespace vostel::connect
