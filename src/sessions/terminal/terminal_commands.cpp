#include "sessions/terminal/terminal_commands.h"

#include "base/log.h"
#include "base/text.h"
#include "connect/connector.h"
#include "connect/page_asker.h"
#include "connect/programs/os_detect.h"
#include "desk/desk.h"
#include "sessions/terminal/terminals.h"
#include "update/mandatory_gate.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"};

/// How long the end of a session may wait for its log and its last events.
constexpr std::chrono::seconds longest_farewell{2};

/// The saved output of a terminal, with the modes that are still on. It contains all output sent before it,
/// and the next "ssh-data-…" continues it. The host has already received the screen's responses to this
/// output, so the page must not send them again. Once the output is drawn, the page calls `ssh_ack_output`
/// with 0 bytes.
const bridge::EventOf<Bytes> history_of("ssh-history-");

struct Connected {
  std::string connectionId, sessionId;
  record::Nullable<SessionLogStatus> sessionLog;
};
BOOST_DESCRIBE_STRUCT(Connected, (), (connectionId, sessionId, sessionLog))

std::unexpected<Error> cancelled(const connect::PageAsker& asker) {
  log.info("[SSH] Connection cancelled: {}", asker.id());
  return fail(ErrorKind::cancelled, "Connection cancelled");
}

using Shell = wire::ssh::Result<std::unique_ptr<wire::ssh::Channel>>;

/// Whether a host has ended a session because of the requests for its shell. Some hosts don't respond to
/// those.
Task<bool> has_hung_up(const Shell& shell) {
  using Kind = wire::ssh::Error::Kind;
  if (!shell) co_return shell.error().kind != Kind::refused_channel;
  auto answered = co_await rt::within(std::chrono::seconds(1), (*shell)->answered());
  co_return answered && !*answered && answered->error().kind != Kind::refused_request;
}

/// Connects and opens a shell, unless the user cancels it.
Task<Result<std::shared_ptr<Terminal>>> open_terminal(const update::MandatoryGate& updates,
                                                      connect::Connector& connector,
                                                      connect::PageAsker& asker, SshConnectInput input) {
  auto may_begin = co_await asker.run(updates.check_mandatory_update_gate("SSH session"));
  if (!may_begin) co_return cancelled(asker);
  CO_TRY(std::move(*may_begin));
  auto columns = input.cols.value_or(80), rows = input.rows.value_or(120);
  // Some network devices hang up when they get the locale.
  for (bool with_locale = true;; with_locale = false) {
    auto connection = CO_TRY(co_await connector.open(input, connect::Purpose::terminal, asker));
    auto shell = co_await asker.run(connect::open_pty_shell(connection->ssh(), columns, rows, with_locale));
    if (!shell) co_return cancelled(asker);
    if (with_locale && !connect::is_tolerant(connection->ssh())) {
      auto hung_up = co_await asker.run(has_hung_up(*shell));
      if (!hung_up) co_return cancelled(asker);
      if (*hung_up) continue;
    }
    if (!*shell) {
      auto error = shell->error().with_causes();
      log.error("[SSH] No shell: {}", error);
      co_return fail("Failed to connect: " + connection->describe(error));
    }
    co_return std::make_shared<Terminal>(co_await rt::asio::this_coro::executor, std::move(connection),
                                         std::move(**shell), columns, rows);
  }
}

/// Names a host in the names of its logs. Hosts in different folders may have the same name.
std::string log_label(const vault::SshHost& host) {
  std::string server = host.port == 22 ? host.host : fmt::format("{} {}", host.host, host.port);
  bool has_name = !trimmed(host.name).empty() && host.name != host.host;
  return has_name ? host.name + " " + server : server;
}

Task<std::optional<SessionLogRegistry::Started>> start_log(SessionLogRegistry& logs,
                                                           const account::Scope& scope,
                                                           vault::SharedHost host,
                                                           const SshConnectInput& input,
                                                           std::string session_id) {
  if (!host) co_return std::nullopt;
  co_return co_await logs.start({
      .session_id = std::move(session_id),
      .label = log_label(*host),
      .team_id = host->teamId,
      .choice = input.sessionLog,
      .allowed_teams = input.sessionLogAllowedTeamIds,
      .scope = scope,
  });
}

Task<Result<std::string>> ssh_connect_with_vault_entry(
    const update::MandatoryGate& updates, account::Scope& scope, const vault::HostManagerState& hosts,
    connect::ConnectionManager& attempts, connect::Connector& connector, Sessions& sessions,
    SessionLogRegistry& logs, Terminals& terminals, SshConnectInput input) {
  auto reserved = CO_TRY(sessions.reserve(input.sessionId.value_or(new_id())));
  if (input.formerSessionId) terminals.pass_history(*input.formerSessionId, reserved.id());
  auto asker = attempts.register_connection(input, reserved.id());
  auto host = hosts.find(input.hostEntryId);
  auto opened = co_await open_terminal(updates, connector, *asker, input);
  if (!opened) terminals.note_failure(reserved.id(), opened.error());
  auto terminal = CO_TRY(std::move(opened));
  Connected connected{asker->id(), reserved.id(), {}};
  asker.reset();
  // The shell may end immediately, so the session must be open before its output is read.
  CO_TRY(reserved.open(terminal));
  sessions_log.info("[SessionManager] add_session_for_owner: Added SSH session {} (total: {})", reserved.id(),
                    sessions.all<Terminal>().size());
  auto log_started = co_await start_log(logs, scope, std::move(host), input, reserved.id());
  terminals.run(std::move(reserved), std::move(terminal), log_started ? log_started->session_log : nullptr);
  CO_TRY(scope.require_open());
  if (log_started) connected.sessionLog = std::move(log_started->status);
  log.info("[SSH] Connection established for host {} (session_id: {})", input.hostEntryId,
           connected.sessionId);
  co_return record::to_text(connected);
}

/// Turns a terminal's error into the one that its page gets.
Result<void> channel_error(std::string_view tried, Result<void> result) {
  if (result) return result;
  return fail("Channel error: Failed to " + std::string(tried) + ": " + result.error().text);
}

Task<Result<void>> ssh_send_data(Sessions& sessions, std::string sessionId, SecretBytes data) {
  constexpr std::string_view tried = "send data";
  auto terminal = sessions.find<Terminal>(sessionId);
  if (!terminal) co_return channel_error(tried, fail("Session not found: " + sessionId));
  co_return channel_error(tried, co_await terminal->type(std::move(data)));
}

Task<Result<void>> ssh_resize_terminal(Terminals& terminals, std::string sessionId, uint32_t cols,
                                       uint32_t rows) {
  co_return channel_error("resize terminal", co_await terminals.resize(std::move(sessionId), cols, rows));
}

void ssh_ack_output(Sessions& sessions, std::string sessionId, uint64_t bytes) {
  if (auto terminal = sessions.find<Terminal>(sessionId)) terminal->flow().acknowledge(bytes);
}

/// Ends a session, or forgets one that has ended.
Task<Result<void>> ssh_disconnect(Sessions& sessions, Terminals& terminals, std::string sessionId) {
  auto terminal = sessions.find<Terminal>(sessionId);
  if (!terminal && terminals.forget(sessionId)) co_return Result<void>();
  if (!terminal) co_return fail("SSH session '" + sessionId + "' not found.");
  auto left = co_await terminal->disconnect();
  sessions_log.info("[SessionManager] remove_session: Removed SSH session {} (remaining: {})", sessionId,
                    sessions.all<Terminal>().size());
  // The page may use the id again as soon as this command has returned.
  co_await rt::within(longest_farewell, sessions.released(sessionId));
  if (!left) co_return fail("Connection failed: Failed to close session: " + left.error().text);
  co_return Result<void>();
}

/// Returns a session's history. With `asEvent`, sends it as the event "ssh-history-ID" instead, in order with
/// the events for new output: so nothing that is printed meanwhile is sent twice or left out.
Result<SessionHistory> ssh_get_session_history(account::Scope& scope, const bridge::Events& events,
                                               desk::Desk& desk, Sessions& sessions, Terminals& terminals,
                                               bridge::Caller caller, std::string sessionId,
                                               std::optional<bool> asEvent) {
  auto history = TRY(terminals.history(sessionId));
  if (!asEvent.value_or(false)) return history;
  auto terminal = sessions.find<Terminal>(sessionId);
  if (terminal) terminals.send_backlog(sessionId, *terminal);
  // Subscribes the page to new output now: before it can do so itself, more may be printed.
  desk.listen(caller.window, "ssh-data-" + sessionId);
  events.emit_bytes_to(caller.window, history_of(sessionId), history.output->whole());
  if (terminal && terminal->history().lacks_screen())
    scope.spawn([](std::shared_ptr<Terminal> terminal) -> Task<> { co_await terminal->repaint(); }(terminal));
  static const OutputHistory sent;
  return SessionHistory{&sent, history.ended};
}

/// Deletes the saved output from which a terminal is redrawn.
Result<void> ssh_clear_session_history(Terminals& terminals, std::string sessionId) {
  return terminals.clear_history(sessionId);
}

/// Returns the host key as a line of a public key file.
Result<std::string> ssh_get_server_key(Sessions& sessions, std::string sessionId) {
  if (auto session = sessions.find<Terminal>(sessionId))
    return session->connection()->ssh().host_key().line();
  return fail("Session not found or no server key: " + sessionId);
}

/// Asks the host. Returns null if its response doesn't name a system. With `carefully`, fails for hosts that
/// might end the session because of that.
Task<Result<record::Nullable<vault::OsInfo>>> ssh_detect_os(Sessions& sessions, connect::Connector& connector,
                                                            std::string sessionId,
                                                            std::optional<bool> carefully) {
  auto session = sessions.find<Terminal>(sessionId);
  if (!session) co_return fail(fmt::format("SSH session '{}' not found.", sessionId));
  auto connection = session->connection();
  if (!connector.is_current(*connection)) co_return fail("The host now leads to another server or account.");
  if (carefully.value_or(false) && !connector.runs_several(*connection).value_or(false))
    co_return fail("This host might end the session if it is asked");
  co_return co_await connect::detect_os(connection->ssh(), std::move(sessionId));
}

}  // namespace

void add_terminal_commands(bridge::Commands& commands) {
  commands.add("ssh_connect_with_vault_entry", bridge::all_windows, ssh_connect_with_vault_entry, {"input"});
  commands.add("ssh_send_data", bridge::all_windows, ssh_send_data, {"sessionId", "data"});
  commands.add("ssh_resize_terminal", bridge::all_windows, ssh_resize_terminal,
               {"sessionId", "cols", "rows"});
  commands.add("ssh_ack_output", bridge::all_windows, ssh_ack_output, {"sessionId", "bytes"});
  commands.add("ssh_disconnect", bridge::all_windows, ssh_disconnect, {"sessionId"});
  commands.add("ssh_get_session_history", bridge::all_windows, ssh_get_session_history,
               {"sessionId", "asEvent"});
  commands.add("ssh_clear_session_history", bridge::all_windows, ssh_clear_session_history, {"sessionId"});
  commands.add("ssh_get_server_key", bridge::all_windows, ssh_get_server_key, {"sessionId"});
  commands.add("ssh_detect_os", bridge::all_windows, ssh_detect_os, {"sessionId", "carefully"});
  add_log_commands(commands);
}

}  // namespace vostel::sessions
