/*
 * Connects the page's commands for becoming root, leaving root's view, confirming a host's key,
 * deleting and changing permissions to the sessions they name. Each command finds its session by
 * id. Those about elevation then hand over to enable_elevation(), disable_elevation() or the
 * session's connection. Deleting and changing permissions both go through change(), which picks
 * the way by the session's privilege mode, so each has to supply one way over SFTP and one as a
 * script for root. add_root_commands() binds the functions to their names and adds log lines for
 * how they begin and fail.
 */
#include "sessions/root/commands.h"

#include "sessions/files/answer.h"
#include "sessions/files/changes.h"
#include "sessions/root/elevation.h"
#include "sessions/root/host_command.h"
#include "sessions/root/root_scripts.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::commands"}, manager_log{"vostel_lib::sftp::manager"};

Task<Result<ElevationOutcome>> sftp_enable_elevation(const FileSessions& sessions,
                                                     connect::KnownHostsStore& known_hosts,
                                                     std::string sessionId,
                                                     std::optional<SecureString> password,
                                                     std::optional<std::string> account) {
  log.info("[SFTP] Command: sftp_enable_elevation for session {} ({} a password)", sessionId,
           password ? "with" : "without");
  auto session = sessions.find(sessionId);
  if (!session) co_return std::unexpected(Error(session.error()));
  std::optional<connect::SudoPassword> given;
  // An account counts only together with a password; without one it is ignored. If the page names
  // no account, the name is empty.
  if (password) given = {std::move(*password), std::move(account).value_or("")};
  co_return co_await enable_elevation(sessions, std::move(*session), known_hosts, std::move(given));
}

/// Called when the user has confirmed the key of a session's host: see `PasswordRequired`.
Task<Result<void>> sftp_confirm_host_key(const FileSessions& sessions, connect::KnownHostsStore& known_hosts,
                                         std::string sessionId, std::string fingerprint) {
  auto session = sessions.find(sessionId);
  if (!session) co_return std::unexpected(Error(session.error()));
  auto connection = (*session)->connection();
  // The page sends back the fingerprint that the user was shown. The session may have reconnected
  // since, and the host may now present another key. Without this comparison, a key that the user
  // never saw would be stored as confirmed.
  if (!connection || connection->ssh().host_key().fingerprint() != fingerprint)
    co_return fail("The session now has another connection. Try again.");
  co_return co_await connection->confirm_key(known_hosts);
}

Task<Result<SftpSessionState>> sftp_disable_elevation(const FileSessions& sessions, std::string sessionId) {
  auto session = sessions.find(sessionId);
  if (!session) co_return std::unexpected(Error(session.error()));
  co_return co_await disable_elevation(std::move(*session));
}

/// Makes a change over SFTP with `as_user(session)`, or, while the session shows root's view, with the script
/// that `as_root(signed_in_as_root)` returns. `done` is the log line for root's change.
template <class AsUser, class AsRoot>
Task<SftpResult<void>> change(const FileSessions& sessions, std::string session_id, std::string label,
                              AsUser as_user, AsRoot as_root, std::string done) {
  auto session = CO_TRY(sessions.find(session_id));
  // In standard mode the SFTP result is returned as it is, and `done` isn't logged.
  if (session->state().privilegeMode == PrivilegeMode::standard) co_return co_await as_user(*session);
  // An elevated session without root access of its own was signed in as root from the start, so
  // the script is told that it already runs as root.
  auto script = CO_TRY(as_root(!session->root_access()));
  // A script that can't be built or that fails ends the change here, so `done` is logged only
  // after success.
  CO_TRY(co_await run_on_host(session, std::move(script), std::move(label)));
  manager_log.debug("{}", done);
  co_return SftpResult<void>();
}

Task<Result<void>> sftp_delete(const FileSessions& sessions, std::string sessionId, PagePath path) {
  // Checked before a way is chosen, so a refused path reaches neither the SFTP deletion nor root's
  // script. The lambdas below borrow `path` from this coroutine, which stays suspended until
  // change() has finished with them.
  SftpResult<void> done = check_deletable(path.bytes);
  if (done)
    done = co_await change(
        sessions, sessionId, "delete",
        [&](FileSession& session) {
          // Going through run_deletion() is what lets sftp_stop_deleting() reach this deletion;
          // started directly, it would run to its end.
          return session.run_deletion(rt::on(file_strand(), delete_entry(session.files(), path.bytes)));
        },
        [&](bool signed_in_as_root) { return delete_as_root(path.bytes, signed_in_as_root); },
        "[SFTP] delete: Removed " + path.bytes + " as root");
  co_return answer("Failed to delete: ", std::move(done));
}

/// Stops the session's deletions, except those of root, which are scripts on the host. They fail as
/// cancelled.
void sftp_stop_deleting(const FileSessions& sessions, std::string sessionId) {
  // A session that no longer exists is passed over without an error, as it has nothing to stop.
  if (auto session = sessions.find(sessionId)) (*session)->stop_deleting();
}

/// Changes those permissions that are in `mask`, or all of them without it. `listedUid` is the entry's `uid`.
/// As root, fails if the file has had another owner since it was listed.
Task<Result<void>> sftp_chmod(const FileSessions& sessions, std::string sessionId, PagePath path,
                              uint32_t mode, std::optional<uint32_t> listedUid,
                              std::optional<uint32_t> mask) {
  log.debug("[SFTP] Command: sftp_chmod for session {} path {} mode {:o}", sessionId, path.bytes, mode);
  manager_log.debug("[SFTP] chmod: Setting permissions {:o} on {} for session {}", mode, path.bytes,
                    sessionId);
  // The default mask covers read, write and execute for owner, group and others, but not the
  // setuid, setgid and sticky bits. For example, mode 0644 with mask 0022 only clears two write
  // bits, so 0775 becomes 0755.
  PermissionChange wanted{mode, mask.value_or(0777)};
  auto done = co_await change(
      sessions, sessionId, "chmod",
      [&](FileSession& session) {
        // `listedUid` isn't used here: only root's script compares the owner.
        return rt::on(file_strand(), change_permissions(session.files(), path.bytes, wanted));
      },
      [&](bool signed_in_as_root) { return chmod_as_root(path.bytes, wanted, listedUid, signed_in_as_root); },
      "[SFTP] chmod: Set permissions on " + path.bytes + " as root");
  co_return answer("Failed to change permissions: ", std::move(done));
}

}  // namespace

void add_root_commands(bridge::Commands& commands) {
  auto add = [&](std::string name, auto command, std::vector<std::string> keys) {
    commands.add(std::move(name), bridge::all_windows, command, std::move(keys));
  };
  // The keys stand in the order of each function's parameters, leaving out the session list and
  // the key store, which don't come from the page. Keep both in step: `listedUid` and `mask` have
  // the same type, so the compiler wouldn't notice if they were swapped.
  add("sftp_enable_elevation", sftp_enable_elevation, {"sessionId", "password", "account"});
  add("sftp.confirm_host_key", sftp_confirm_host_key, {"sessionId", "fingerprint"});
  add("sftp_disable_elevation", sftp_disable_elevation, {"sessionId"});
  add("sftp_delete", sftp_delete, {"sessionId", "path"});
  add("sftp.stop_deleting", sftp_stop_deleting, {"sessionId"});
  add("sftp_chmod", sftp_chmod, {"sessionId", "path", "mode", "listedUid", "mask"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // A missing or wrong password is an outcome of sftp_enable_elevation and not a failure, so it
  // doesn't appear as an error here.
  for (auto command : {"sftp_enable_elevation", "sftp_disable_elevation", "sftp_delete", "sftp_chmod"})
    commands.add_log(
        log, {{command, fails, error, "[SFTP] Command: {command} failed for session {sessionId}: {error}"}});
  // sftp_enable_elevation and sftp_chmod are absent because they log their own first line, with
  // whether a password came and with the mode in octal. Adding them here would log their start
  // twice.
  commands.add_log(log, {{"sftp_disable_elevation", begins, info,
                          "[SFTP] Command: sftp_disable_elevation for session {sessionId}"},
                         {"sftp_delete", begins, debug,
                          "[SFTP] Command: sftp_delete for session {sessionId} path {path}"}});
  commands.add_log(manager_log, {{"sftp_delete", begins, debug,
                                  "[SFTP] delete: Deleting {path} for session {sessionId}"}});
}

}  // namespace vostel::sessions
