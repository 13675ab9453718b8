#include "base/log.h"
#include "connect/commands.h"
#include "connect/connection_manager.h"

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

/// Stops trusting the host key of an address, on this device and in all personal hosts. Returns the ids of
/// the hosts that had it. Their stored entries still contain it.
Task<Result<std::vector<std::string>>> host_forget_host_key(vault::HostManagerState& hosts,
                                                            KnownHostsStore& known_hosts,
                                                            account::Scope& scope, std::string hostname,
                                                            uint16_t port) {
  if (!scope.user_id()) co_return fail("Not signed in");
  CO_TRY(
      co_await known_hosts.change([=](KnownHosts& known) { return known.forget_endpoint(hostname, port); }));
  if (!scope.is_open()) co_return fail("The signed-in account changed");
  auto cleared = hosts.clear_endpoint_fingerprints(hostname, port);
  hosts_log.info("[HostManager] host_forget_host_key: forgot the endpoint, {} personal host(s) cleared",
                 cleared.size());
  co_return cleared;
}

}  // namespace

void add_connection_commands(bridge::Commands& commands) {
  commands.add("host_forget_host_key", bridge::all_windows, host_forget_host_key, {"hostname", "port"});
  commands.add("ssh_confirm_fingerprint", bridge::all_windows, ssh_confirm_fingerprint,
               {"connectionId", "accept", "hostId", "questionId"});
  commands.add("ssh_cancel_connection", bridge::all_windows, ssh_cancel_connection, {"connectionId"});
}

}  // namespace vostel::connect
