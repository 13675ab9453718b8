#include "sessions/terminal/terminal_commands.h"

#include "base/log.h"
#include "base/text.h"
#include "connect/connector.h"
#include "connect/os_detect.h"
#include "sessions/terminal/terminals.h"
#include "update/mandatory_gate.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"};

struct Connected {
  std::string connectionId, sessionId;
  record::Nullable<SessionLogStatus> sessionLog;
};
BOOST_DESCRIBE_STRUCT(Connected, (), (connectionId, sessionId, sessionLog))

std::unexpected<Error> cancelled(const connect::ConnectionManager::Attempt& attempt) {
  log.info("[SSH] Connection cancelled: {}", attempt.id());
  return fail("Connection cancelled");
}

/// Connects and opens a shell, as long as nobody cancels it.
Task<Result<std::shared_ptr<SshSession>>> open_session(const connect::Connector& connector,
                                                       const connect::ConnectPlan& plan,
                                                       connect::ConnectionManager::Attempt attempt,
                                                       std::string session_id) {
  auto host = CO_TRY(co_await connector.connect(plan, attempt, std::move(session_id)));
  auto shell = co_await attempt.run(connect::open_pty_shell(host.connection()));
  if (!shell) co_return cancelled(attempt);
  if (!*shell) {
    auto& error = shell->error();
    log.error("[SSH] Authentication failed: {}", error.with_causes());
    co_return fail("Failed to connect: " + host.describe(error.text));
  }
  co_return std::make_shared<SshSession>(co_await rt::asio::this_coro::executor, std::move(host),
                                         std::move(**shell));
}

Task<std::optional<SessionLogRegistry::Started>> start_log(SessionLogRegistry& logs,
                                                           const account::KeyManagerState& accounts,
                                                           const connect::ConnectPlan& plan,
                                                           const connect::SshConnectInput& input,
                                                           std::string session_id) {
  auto* owner = accounts.session();
  if (!owner || accounts.epoch() != plan.epoch) co_return std::nullopt;
  bool has_name = !trimmed(plan.host->name).empty();
  co_return co_await logs.start({
      .session_id = std::move(session_id),
      .label = has_name ? plan.host->name : plan.host->host,
      .team_id = plan.host->teamId,
      .choice = input.sessionLog,
      .allowed_teams = input.sessionLogAllowedTeamIds,
      .user_id = owner->user_id,
      .epoch = plan.epoch,
  });
}

Task<Result<std::string>> ssh_connect_with_vault_entry(
    const update::MandatoryGate& updates, const connect::Connector& connector,
    connect::ConnectionManager& connections, SshSessionManager& sessions, SessionLogRegistry& logs,
    Terminals& terminals, const account::KeyManagerState& accounts, connect::SshConnectInput input) {
  CO_TRY(co_await updates.check_mandatory_update_gate("SSH session"));
  Connected connected{input.connectionId.value_or(new_id()), input.sessionId.value_or(new_id()), {}};
  const std::string& id = connected.sessionId;
  auto attempt = connections.register_connection(connected.connectionId);
  auto planned = co_await attempt.run(connector.plan(input, connect::Purpose::terminal));
  if (!planned) co_return cancelled(attempt);
  auto plan = CO_TRY(std::move(*planned));
  auto session = CO_TRY(co_await open_session(connector, plan, std::move(attempt), id));

  // A shell may end at once. So its session is registered before anybody looks at its output.
  if (auto added = sessions.add_session_for_owner(plan.epoch, id, session); !added) {
    co_await disconnect_session(session);
    co_return std::unexpected(std::move(added.error()));
  }
  auto log_started = co_await start_log(logs, accounts, plan, input, id);
  terminals.run(id, session, log_started ? log_started->log : nullptr);
  if (sessions.epoch() != plan.epoch)
    co_return fail(
        "The signed-in account changed while this operation was running; its result was discarded");
  if (log_started) connected.sessionLog = std::move(log_started->status);
  log.info("[SSH] Connection established for host {} (session_id: {})", input.hostEntryId, id);
  co_return record::to_text(connected);
}

/// What a page hears when its terminal takes nothing more.
Result<void> channel_error(std::string_view tried, Result<void> result) {
  if (result) return result;
  return fail("Channel error: Failed to " + std::string(tried) + ": " + result.error().text);
}

Task<Result<void>> ssh_send_data(Terminals& terminals, std::string sessionId, SecretBytes data) {
  co_return channel_error("send data",
                          co_await terminals.send_session_data(std::move(sessionId), std::move(data)));
}

Task<Result<void>> ssh_resize_terminal(Terminals& terminals, std::string sessionId, uint32_t cols,
                                       uint32_t rows) {
  co_return channel_error("resize terminal", co_await terminals.resize(std::move(sessionId), cols, rows));
}

void ssh_ack_output(Terminals& terminals, std::string sessionId, uint64_t bytes) {
  terminals.acknowledge(sessionId, bytes);
}

Task<Result<void>> ssh_disconnect(Terminals& terminals, std::string sessionId) {
  return terminals.remove_session(std::move(sessionId));
}

Result<SessionHistory> ssh_get_session_history(Terminals& terminals, std::string sessionId) {
  return terminals.history(sessionId);
}

Result<void> ssh_clear_session_history(Terminals& terminals, std::string sessionId) {
  return terminals.clear_history(sessionId);
}

Result<std::string> ssh_get_server_key(SshSessionManager& sessions, std::string sessionId) {
  if (auto session = sessions.find(sessionId)) return session->host.connection().host_key().line();
  return fail("Session not found or no server key: " + sessionId);
}

Task<Result<record::Nullable<vault::OsInfo>>> ssh_detect_os(SshSessionManager& sessions,
                                                            std::string sessionId) {
  auto session = sessions.find(sessionId);
  if (!session) co_return fail(fmt::format("SSH session '{}' not found.", sessionId));
  co_return co_await connect::detect_os(session->host.connection(), std::move(sessionId));
}

}  // namespace

void add_terminal_commands(desk::Commands& commands) {
  commands.add("ssh_connect_with_vault_entry", ssh_connect_with_vault_entry, {"input"});
  commands.add("ssh_send_data", ssh_send_data, {"sessionId", "data"});
  commands.add("ssh_resize_terminal", ssh_resize_terminal, {"sessionId", "cols", "rows"});
  commands.add("ssh_ack_output", ssh_ack_output, {"sessionId", "bytes"});
  commands.add("ssh_disconnect", ssh_disconnect, {"sessionId"});
  commands.add("ssh_get_session_history", ssh_get_session_history, {"sessionId"});
  commands.add("ssh_clear_session_history", ssh_clear_session_history, {"sessionId"});
  commands.add("ssh_get_server_key", ssh_get_server_key, {"sessionId"});
  commands.add("ssh_detect_os", ssh_detect_os, {"sessionId"});
  add_log_commands(commands);
}

}  // namespace vostel::sessions
