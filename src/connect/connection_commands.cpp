#include "base/log.h"
#include "connect/commands.h"
#include "connect/connection_manager.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"};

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

}  // namespace

void add_connection_commands(desk::Commands& commands) {
  commands.add("ssh_confirm_fingerprint", ssh_confirm_fingerprint,
               {"connectionId", "accept", "hostId", "questionId"});
  commands.add("ssh_cancel_connection", ssh_cancel_connection, {"connectionId"});
}

}  // namespace vostel::connect
