#include "sessions/forwards/tunnel_commands.h"

#include "sessions/forwards/tunnels.h"
#include "sessions/terminal/terminal.h"
#include "update/mandatory_gate.h"

namespace vostel::sessions {
namespace {

/// Starts forwards beside those that already run, and connects to the host if necessary. If one port can't be
/// opened, the others still are.
Task<Result<TunnelStartResult>> tunnel_start(const update::MandatoryGate& updates, Sessions& sessions,
                                             Tunnels& tunnels, TunnelStartInput input) {
  auto turn = co_await tunnels.turn();
  CO_TRY(co_await updates.check_mandatory_update_gate("SSH tunnel"));
  if (input.sessionId && !sessions.find<Terminal>(*input.sessionId))
    co_return fail(fmt::format("SSH session '{}' not found.", *input.sessionId));
  co_return co_await tunnels.start(std::move(input), std::move(turn));
}

std::vector<TunnelRecord> tunnel_list(const Tunnels& tunnels) { return tunnels.list(); }

Task<> tunnel_stop(Tunnels& tunnels, std::string hostEntryId, std::string forwardId) {
  co_await tunnels.stop(std::move(hostEntryId), std::move(forwardId));
}

Task<> tunnel_stop_host(Tunnels& tunnels, std::string hostEntryId) {
  co_await tunnels.stop_host(std::move(hostEntryId));
}

}  // namespace

void add_tunnel_commands(bridge::Commands& commands) {
  commands.add("tunnel_start", bridge::all_windows, tunnel_start, {"input"});
  commands.add("tunnel_list", bridge::all_windows, tunnel_list);
  commands.add("tunnel_stop", bridge::all_windows, tunnel_stop, {"hostEntryId", "forwardId"});
  commands.add("tunnel_stop_host", bridge::all_windows, tunnel_stop_host, {"hostEntryId"});
}

}  // namespace vostel::sessions
