/*
 * Switches a session between the user's view of a host and root's. enable_elevation() first keeps
 * a root view that still works. Otherwise it checks the host's key, starts an SFTP server as root
 * through open_files(), tests it, and only then puts the new files and root access into the
 * session. describe() turns errors that a password may solve into outcomes for the page. Both
 * directions hold the session's view mutex throughout, so they can't overlap.
 */
#include "sessions/root/elevation.h"

#include "base/log.h"
#include "sessions/root/files_for_root.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

using connect::ElevationError;

/// Returns an outcome if a password may help, and fails otherwise.
Result<ElevationOutcome> describe(ElevationError error, std::optional<UnconfirmedKey> key) {
  if (error.kind == ElevationError::Kind::password_required) {
    PasswordRequired required{std::move(key)};
    // An empty account means the user's own, and the field then stays unset.
    if (!error.account.empty()) required.account = std::move(error.account);
    return required;
  }
  if (error.kind == ElevationError::Kind::wrong_password) return WrongPassword{};
  log.warn("[SFTP] elevation failed: {}", error.text);
  return fail(std::move(error.text));
}

/// Starts an SFTP server as root. The returned client keeps the connection alive.
Task<Result<connect::RootFiles, ElevationError>> open_files(std::shared_ptr<connect::Connection> connection,
                                                            const connect::SudoPassword* password,
                                                            std::string session_id) {
  auto tools = CO_TRY(co_await connect::find_root_tools(connection->ssh()));
  log.info("[SFTP] enable_elevation: session {}: sudo {}, doas {}, sftp-server {}", session_id,
           tools.sudo.has_value(), tools.doas.has_value(), tools.sftp_server.has_value());
  auto root = CO_TRY(co_await connect::open_root_files(connection->ssh(), tools, password));
  struct Use {
    std::shared_ptr<connect::Connection> connection;
    std::shared_ptr<const void> stay;
    std::shared_ptr<wire::sftp::Client> client;
  };
  // Must come before `connection` is moved into `Use`.
  auto stay = connection->stay();
  auto use = std::make_shared<Use>(std::move(connection), std::move(stay), std::move(root.client));
  // This pointer leads to the client but owns the whole `Use`, so any copy of it keeps the
  // connection too. Members are destroyed in reverse order: the client goes before the connection
  // it runs on.
  root.client = {use, use->client.get()};
  co_return root;
}

}  // namespace

Task<Result<ElevationOutcome>> enable_elevation(const FileSessions& sessions,
                                                std::shared_ptr<FileSession> session,
                                                connect::KnownHostsStore& known_hosts,
                                                std::optional<connect::SudoPassword> password) {
  // A second call waits here, and then finds the view that the first one made.
  auto lock = co_await session->view_mutex().lock();
  auto& state = session->state();
  if (state.privilegeMode == PrivilegeMode::elevated) {
    auto* root = session->root_access();
    // Elevated without root access: the user signed in as root, so there is nothing to start.
    if (!root) co_return Elevated{state};
    // After sudo has rejected the password, a new attempt is made even if the server still
    // answers. The old view stays until that attempt succeeds.
    if (!root->is_rejected()) {
      if (co_await rt::on(file_strand(), session->files()->real_path("/"))) co_return Elevated{state};
      session->show_as_user();  // root's SFTP server has ended
    }
  }
  if (!session->connection()) co_return fail("SFTP session " + state.sessionId + " not found");

  std::optional<UnconfirmedKey> unconfirmed;
  if (auto connection = session->connection(); !CO_TRY(co_await connection->key_is_confirmed(known_hosts))) {
    auto& key = connection->ssh().host_key();
    unconfirmed = {state.hostname, state.port, key.fingerprint(), std::string(key.algorithm())};
    // The attempt goes on without the password, which still succeeds where none is needed.
    // Otherwise the page gets the key along with the request for a password.
    password.reset();
  }
  if (!session->is_open()) co_return fail("SFTP session " + state.sessionId + " not found");
  auto root = co_await session->programs().run([&](auto& connection) {
    return open_files(connection, password ? &*password : nullptr, state.sessionId);
  });
  if (!root) co_return describe(std::move(root.error()), std::move(unconfirmed));
  // A server that started may still not answer, so it is tried before the session depends on it.
  if (auto answer = co_await root->client->real_path(state.remoteHome.bytes); !answer) {
    auto why = "The elevated sftp-server did not answer: " + answer.error().text();
    log.error("[SFTP] enable_elevation: {}", why);
    co_return fail(std::move(why));
  }

  // The session may have closed during the waits above. Nothing below waits again before the view
  // changes.
  if (!session->is_open()) co_return fail("SFTP session " + state.sessionId + " not found");
  log.info("[SFTP] enable_elevation: session {} elevated through {}", state.sessionId, root->access.tool);
  for (auto& id : sessions.like(state.sessionId))
    if (auto* other = CO_TRY(sessions.find(id))->root_access()) root->access.share_password(*other);
  // Needs the root access, so it must come before that is moved into the session.
  auto attributes = session->attributes(root->access);
  auto files = std::make_shared<RemoteFiles>(root->client, nullptr, std::move(attributes));
  // Both layers share one client, so the folders held open and the ordinary file calls belong to
  // the same server.
  session->show_as_root(std::move(root->access), files_for_root(std::move(files), root->client));
  co_return Elevated{state};
}

Task<SftpSessionState> disable_elevation(std::shared_ptr<FileSession> session) {
  // If an elevation is under way, this waits for it to end and then undoes it.
  auto lock = co_await session->view_mutex().lock();
  session->show_as_user();
  log.info("[SFTP] disable_elevation: session {} dropped root", session->state().sessionId);
  co_return session->state();
}

}  // namespace vostel::sessions
