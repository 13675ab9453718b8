/*
 * Opens SFTP sessions on remote hosts, connects lost ones again and ends them in an order that
 * lets transfers clean up. A request runs from open() through begin() to start(), which shares a
 * connection or opens another and has start_sftp() bring up the client; look_around() then asks
 * the host who and where the user is. The resulting Parts become a FileSession, registered under a
 * reserved id, and follow() waits for its loss. The connector's record of whether a server runs
 * several programs on one connection steers both sharing and questions. Sessions can end or be
 * replaced during a wait, so open() and end() check again before they register or close one.
 */
#include "sessions/files/file_session.h"

#include "base/log.h"
#include "base/text.h"
#include "connect/host_words.h"
#include "connect/programs/remote_command.h"
#include "sessions/files/watched_copies.h"
#include "sessions/terminal/end_reason.h"
#include "sessions/terminal/silence.h"
#include "sessions/terminal/terminal.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::manager"};

// The longest wait for a host that neither runs nor refuses a command.
constexpr std::chrono::seconds longest_question{5};
constexpr size_t longest_answer = 64 * 1024;

/// Prints the working folder of the terminal on this connection. The server process that started this script
/// also started the terminal's shell, so the script looks for a shell with a terminal among its ancestors'
/// children. Prefers the folder of the program in the foreground to that of the shell.
constexpr std::string_view find_folder = R"sh(
pid=$$
while [ "$pid" -gt 1 ]; do
  for stat in /proc/[0-9]*/stat; do
    read -r line 2>/dev/null <"$stat" || continue
    set -- ${line##*) }
    if [ "$2" = "$pid" ] && [ "$5" != 0 ]; then
      shell=${stat#/proc/}
      readlink "/proc/$6/cwd" 2>/dev/null || readlink "/proc/${shell%/stat}/cwd" 2>/dev/null
      exit
    fi
  done
  read -r line <"/proc/$pid/stat"
  set -- ${line##*) }
  pid=$2
done
)sh";

// Takes the error by value so that its reason can be moved out. `told` is passed on in every case,
// and the prefix tells the user which stage failed. The switch has no default: a new Kind needs
// its own case, since reaching the end is undefined behaviour.
SftpError describe(connect::ConnectError error, const std::string& host_id) {
  using Kind = connect::ConnectError::Kind;
  switch (error.kind) {
    case Kind::host_not_loaded:
      return {SftpError::Kind::not_found, "Host " + host_id, error.told};
    case Kind::credential_not_loaded:
      return {SftpError::Kind::not_found, std::move(error.reason), error.told};
    case Kind::credential_refused:
    case Kind::hardware_key:
    case Kind::touch:
      return {SftpError::Kind::ssh, "Authentication failed: " + error.reason, error.told};
    case Kind::refused:
    case Kind::route:
    case Kind::connection:
      return {SftpError::Kind::ssh, "Connection failed: " + error.reason, error.told};
    // These reasons stand as sentences of their own, without a prefix, because neither the sign-in
    // nor the network is to blame.
    case Kind::account_changed:
    case Kind::credential_unusable:
    case Kind::cancelled:
      return {SftpError::Kind::invalid_input, std::move(error.reason), error.told};
  }
  std::unreachable();
}

struct StartError {
  std::string text;
  bool has_run_something;  ///< maybe a forced command or start-up files, which another try would run again
};

// Opens a channel, requests the subsystem, starts the client on it and asks for the home folder;
// the first step that fails ends the attempt with a StartError. The connection itself isn't closed
// here, because it may belong to a terminal.
Task<Result<FileSession::Parts, StartError>> start_sftp(std::shared_ptr<connect::Connection> connection,
                                                        wire::sftp::Options options = {}) {
  // Prefers an error's detail to its general text. Uses `connection` by reference, so it must not
  // be called once the connection has been moved into the Parts.
  auto failed = [&](std::string_view what, const Error& why, bool has_run_something = false) {
    auto text = std::string(what) + ": " + (why.detail.empty() ? why.text : why.detail);
    return std::unexpected(StartError{connection->describe(text), has_run_something});
  };
  auto channel = co_await connection->ssh().open_session();
  if (!channel) co_return failed("Failed to open SSH channel", channel.error());
  log.debug("[SFTP] finish_connect_sftp: Channel opened");
  // Sending the request and getting the host's reply can each fail. Both outcomes land in `asked`,
  // so one check below covers them, and the reply is awaited only if the request went out.
  auto asked = co_await (*channel)->request_subsystem("sftp");
  if (asked) asked = co_await (*channel)->answered();
  if (!asked) {
    bool is_refused = asked.error().kind == wire::ssh::Error::Kind::refused_request;
    co_return failed("Failed to request SFTP subsystem",
                     is_refused ? Error{"The host offers no SFTP"} : Error(asked.error()));
  }
  log.debug("[SFTP] finish_connect_sftp: SFTP subsystem requested");
  // Erlang's server gives the third open file the handle of the second.
  if (connection->ssh().server_identification().contains("Erlang")) options.most_handles = 2;
  auto client = co_await wire::sftp::Client::start(std::move(*channel), std::move(options));
  if (!client) {
    auto why = connect::why_no_sftp(client.error());
    // Read right after the failure, as it decides two things: whether the hint about a terminal
    // makes sense, and whether start() may try again. If the connection is still open, the host
    // may have run something, so start() gives up instead of running it twice.
    bool is_connected = connection->ssh().is_open();
    // Servers don't pass on why they started no program.
    if (is_connected && client.error().kind == wire::sftp::Failure::Kind::channel)
      why +=
          ". A terminal on this host may show the reason, such as a password that must be changed. If "
          "not, sftp-server may be missing there.";
    co_return failed("Failed to create SFTP session", Error{std::move(why)}, is_connected);
  }
  log.debug("[SFTP] finish_connect_sftp: SFTP session created");
  // The answer serves twice: as the home folder in the state and as the first folder to show.
  // look_around() replaces the latter if it finds the folder of a terminal.
  auto home = co_await (*client)->real_path("");
  if (!home) co_return failed("Failed to get remote home directory", home.error());
  log.info("[SFTP] finish_connect_sftp: Connection successful, remote home: {}", *home);
  // Built before the return because the next line moves the connection away. The remaining fields
  // start out empty or zero: look_around() sets the privilege mode, and open() sets the id, host
  // name and port.
  SftpSessionState state{.remoteHome = {*home}, .username = connection->username()};
  co_return FileSession::Parts{std::move(connection), std::move(*client), std::move(state), std::move(*home)};
}

/// Returns a script's output. Fails if it takes longer than `longest_question`.
Task<Result<std::string>> ask_host(connect::Connector& connector,
                                   std::shared_ptr<connect::Connection> connection, std::string script) {
  // Has three states: true, false, or no value while nobody has found out. A known false fails at
  // once, without risking the connection. Without a value, the script doubles as the test, and its
  // outcome is recorded for later sessions.
  auto known = connector.runs_several(*connection);
  if (known == false) co_return fail("the server runs only one program on a connection");
  connect::ScriptLimits limits{longest_answer, longest_question};
  // The outer time limit covers the whole call, beyond the limit given to the script. `ran` is
  // thus empty on a timeout and otherwise holds the script's own result, which may still be an
  // error.
  auto ran = co_await rt::within(longest_question,
                                 connect::run_script(connection->ssh(), std::move(script), limits));
  // Nothing is lost yet if this ends the session.
  if (!known)
    connector.note_runs_several(*connection, ran && co_await connection->ssh().responds(longest_question));
  if (!ran) co_return fail("no answer in time");
  co_return CO_TRY(std::move(*ran)).output;
}

/// Finds out what only commands on the host can tell: whether the user is root, and the terminal's folder.
/// Asks for both at once, since the server may allow only one more program on this connection.
Task<FileSession::Parts> look_around(connect::Connector& connector, FileSession::Parts parts,
                                     bool beside_terminal) {
  // Must come first, since the answer is split at its first line break.
  std::string script = "id -u\n";
  if (beside_terminal) script += find_folder;
  auto answer = co_await ask_host(connector, parts.connection, std::move(script));
  if (!answer)
    log.warn(
        "[SFTP] open_session_from_host_entry: Failed to detect initial privilege mode, falling back to "
        "username heuristic: {}",
        answer.error().text);
  auto printed = answer.value_or("");
  // For "1000\n/var/www\n", uid is "1000" and folder is "/var/www\n". For "0\n", the start is
  // min(2, 2), which leaves folder empty. For an empty answer it is min(1, 0) = 0; without the
  // min, substr() would throw.
  auto uid = printed.substr(0, printed.find('\n')),
       folder = printed.substr(std::min(uid.size() + 1, printed.size()));
  bool is_root = answer ? trimmed(uid) == "0" : parts.connection->username() == "root";
  parts.state.privilegeMode = is_root ? PrivilegeMode::elevated : PrivilegeMode::standard;
  // Keeps the home folder unless an absolute path was printed. Trailing line breaks are cut off:
  // in "/srv\n" the last other character is at 3, so 4 characters remain. The leading slash
  // guarantees that there is such a character.
  if (folder.starts_with('/')) parts.folder = folder.substr(0, folder.find_last_not_of('\n') + 1);
  co_return parts;
}

/// Whether the host has made the user change an expired password here. It says so right after its greeting.
/// Until the next sign-in, OpenSSH then refuses everything but terminals on this connection.
bool has_changed_password(Terminal& terminal) {
  auto& output = terminal.history().chunks();
  return !output.empty() && as_text(output.front()).contains("WARNING: Your password has expired.");
}

}  // namespace

// One session

FileSession::FileSession(account::Scope& scope, connect::Connector& connector, Parts parts,
                         const ForRoot& for_root)
    : scope_(scope),
      parts_(std::move(parts)),
      programs_(std::make_shared<connect::ProgramRoom>(scope.back_end(), connector, parts_.connection,
                                                       connect::Purpose::sftp)),
      deletions_(std::make_shared<rt::Cancel>(scope.back_end())),
      lost_(scope.back_end()) {
  // Ties the connection to the token from its stay(), so that both are held and released together.
  struct Use {
    std::shared_ptr<connect::Connection> connection;
    std::shared_ptr<const void> stay;
  };
  auto use = std::make_shared<Use>(parts_.connection, parts_.connection->stay());
  // Points to the SSH connection but owns the Use. Whoever holds the files therefore also holds
  // the connection and its token, even after the session has let go of them.
  std::shared_ptr<wire::ssh::Connection> shell(use, &use->connection->ssh());
  // True only if the server is known to run one program; an unknown server counts as able to run
  // more.
  bool runs_one = connector.runs_several(*parts_.connection) == false;
  files_ = std::make_shared<RemoteFiles>(parts_.client, std::move(shell), attributes(), runs_one);
  // Applies to a root login, which look_around() must have detected by now. Root access gained
  // later comes with its own files through show_as_root().
  if (parts_.state.privilegeMode == PrivilegeMode::elevated)
    files_ = for_root(std::move(files_), parts_.client);
}

// The client is checked first because close() resets it before disconnect() takes the connection.
// A session with a client therefore still has a connection to ask.
bool FileSession::is_connected() const {
  return parts_.client && parts_.client->is_open() && parts_.connection->ssh().is_open();
}

// The SSH connection may have no end reason, for example when just the file channel has ended. The
// general sentence covers that case and a session whose connection is already gone.
std::string FileSession::why_lost() const {
  auto reason = parts_.connection ? parts_.connection->ssh().end_reason() : std::nullopt;
  return reason ? sessions::why_lost(*reason) : "The host closed the file session.";
}

void FileSession::show_as_root(connect::RootAccess access, std::shared_ptr<Files> files) {
  parts_.state.privilegeMode = PrivilegeMode::elevated;
  // Copied before the next line moves `access` away. `files_` stays as it is, so files_as(false)
  // still returns the user's own view.
  parts_.state.elevatedVia = std::string(access.tool);
  root_.emplace(std::move(access), std::move(files));
}

void FileSession::show_as_user() {
  if (!root_) return;  // a user who signed in as root stays root
  parts_.state.privilegeMode = PrivilegeMode::standard;
  parts_.state.elevatedVia.reset();
  root_.reset();
}

Task<SftpResult<void>> FileSession::run_deletion(Task<SftpResult<void>> deletion) {
  // This copy keeps the Cancel alive when stop_deleting() replaces the member. It also makes
  // is_deleting() true: with one deletion running, the use count is 2.
  auto running = deletions_;
  auto done = co_await running->run(std::move(deletion));
  // Empty if the deletion was cancelled; otherwise it holds the deletion's own result, success or
  // error.
  if (done) co_return std::move(*done);
  co_return invalid_input("Deletion stopped", ErrorKind::cancelled);
}

void FileSession::stop_deleting() {
  // Cancels every running deletion at once, as they share this object. The replacement has a use
  // count of 1, so is_deleting() turns false immediately and later deletions are independent of
  // the stopped ones.
  deletions_->cancel();
  deletions_ = std::make_shared<rt::Cancel>(scope_.back_end());
}

void FileSession::close() {
  Session::close();
  stop_deleting();
  // Transfers that are being cancelled still remove their temporary files on the host. They share the
  // channel, which closes with the last of them.
  root_.reset();
  // Drops just the session's own references; a transfer that holds the files or the client keeps
  // them alive. The connection stays for disconnect() to leave, and so does `programs_`, which
  // that still needs.
  files_.reset();
  parts_.client.reset();
  lost_.abandon();  // quitting waits for those transfers, but not for the channel
  programs_->close();
}

Task<> FileSession::disconnect() {
  close();
  // Taken out before the first wait, so that connection() returns null from here on, while the
  // local pointer keeps the connection alive until the programs have ended. The caller must keep
  // the session itself alive meanwhile.
  auto connection = std::exchange(parts_.connection, nullptr);
  co_await programs_->disconnect();
  auto left = co_await connect::leave(std::move(connection));
  if (!left) log.debug("[SFTP] close_session: {}", left.error().text);
}

// All sessions

FilesOf files_of(const Sessions& sessions) {
  // Looks the session up on each call, so a reconnected session or a changed view is picked up.
  // `sessions` is captured by reference and must outlive the returned function.
  return [&sessions](const std::string& id) -> std::shared_ptr<Files> {
    auto session = sessions.find<FileSession>(id);
    return session && session->is_connected() ? session->files() : nullptr;
  };
}

TransferQueue::Surroundings around_transfers(account::Scope& scope, const bridge::Events& events,
                                             const Sessions& sessions) {
  // Unlike the function above, this lookup takes the view from the caller and doesn't check the
  // connection. A transfer that needs root's view gets null rather than the user's files once that
  // view is gone. The scope and the sessions must outlive the queue.
  return {.back_end = scope.back_end(),
          .events = events,
          .spawn = [&scope](Task<> task) { scope.spawn(std::move(task)); },
          .files_of = [&sessions](const std::string& id, bool as_root) -> std::shared_ptr<Files> {
            auto session = sessions.find<FileSession>(id);
            return session ? session->files_as(as_root) : nullptr;
          },
          .is_connected =
              [&sessions](const std::string& id) {
                auto session = sessions.find<FileSession>(id);
                return session && session->is_connected();
              }};
}

// Tries the file session named in the input, then the terminal named there, then the first
// terminal that fits. Null means that start() must open a connection.
std::shared_ptr<connect::Connection> FileSessions::shared_connection(
    const SftpOpenSessionInput& input) const {
  auto serves = [&](const auto& session) {
    auto connection = session->connection();
    return connection && connector_.serves(*connection, input);
  };
  auto leads_to_host = [&](const auto& terminal) {
    // serves() must come first: it rules out a null connection, which the next check dereferences.
    return serves(terminal) && connector_.is_current(*terminal->connection()) &&
           !has_changed_password(*terminal);
  };
  auto beside = sessions_.find<FileSession>(input.besideSessionId.value_or(""));
  // This connection need not be current, so start() checks that itself before it falls back to a
  // new one.
  if (beside && serves(beside)) return beside->connection();
  auto wished = sessions_.find<Terminal>(input.terminalSessionId.value_or(""));
  if (wished && leads_to_host(wished)) return wished->connection();
  for (auto& terminal : sessions_.all<Terminal>())
    if (leads_to_host(terminal)) return terminal->connection();
  return nullptr;
}

// Tries a connection that exists and falls back to a new one where that can help. Each asker.run()
// returns an empty value if the user cancelled, around the result of the task itself.
Task<SftpResult<FileSession::Parts>> FileSessions::start(connect::Asker& asker,
                                                         const SftpOpenSessionInput& input) {
  auto failed = [](StartError error) {
    log.error("[SFTP] open_session_from_host_entry: Authentication failed: {}", error.text);
    return std::unexpected(SftpError(SftpError::Kind::ssh, "Connection failed: " + std::move(error.text)));
  };
  if (auto connection = shared_connection(input)) {
    bool is_current = connector_.is_current(*connection);  // else a new one would lead to another server
    bool is_shared = true;
    // An unknown server might end the terminal's connection. Only if the user had to sign in again, that is
    // shared nevertheless.
    if (!connector_.runs_several(*connection) && !connection->took_code()) {
      auto another = co_await asker.run(connector_.open_another(*connection, connect::Purpose::sftp));
      if (!another) co_return invalid_input("Connection cancelled", ErrorKind::cancelled);
      // A host that can't be reached ends the attempt. After any other failure, such as a refused
      // credential, `is_shared` stays true and the existing connection is used after all.
      if (!*another && another->error().kind == connect::ConnectError::Kind::connection)
        co_return std::unexpected(describe(std::move(another->error()), input.hostEntryId));
      is_shared = !*another;
      if (*another) connection = std::move(**another);
    }
    auto parts = co_await asker.run(start_sftp(connection, {.light_load = is_shared}));
    if (!parts) co_return invalid_input("Connection cancelled", ErrorKind::cancelled);
    // A file session that started beside another program proves that the server runs several, so
    // later sessions skip the extra connection.
    if (*parts && is_shared) connector_.note_runs_several(*connection, true);
    if (*parts) co_return std::move(**parts);
    // A new connection is worth a try only if nothing has run, the failed one was shared and it
    // leads to the current server. If a terminal's connection has no channel left, for instance,
    // all three hold and the code below opens another.
    if (parts->error().has_run_something || !is_shared || !is_current)
      co_return failed(std::move(parts->error()));
    // The server may limit the channels of a connection.
  }
  auto connection = co_await connector_.open(input, connect::Purpose::sftp, asker);
  if (!connection) {
    log.error("[SFTP] open_session_from_host_entry: Connection failed: {}", connection.error().reason);
    co_return std::unexpected(describe(std::move(connection.error()), input.hostEntryId));
  }
  auto parts = co_await asker.run(start_sftp(std::move(*connection)));
  if (!parts) co_return invalid_input("Connection cancelled", ErrorKind::cancelled);
  if (*parts) co_return std::move(**parts);
  co_return failed(std::move(parts->error()));
}

/// Starts a session and finds out who and where the user is.
Task<SftpResult<FileSession::Parts>> FileSessions::begin(connect::Asker& asker,
                                                         const SftpOpenSessionInput& input) {
  auto started = CO_TRY(co_await start(asker, input));
  auto terminal = sessions_.find<Terminal>(input.terminalSessionId.value_or(""));
  // The script searches among the processes of its own connection, so it can find the terminal's
  // shell only if the session really shares that connection, not merely the host.
  bool beside_terminal = terminal && terminal->connection() == started.connection;
  auto parts = co_await asker.run(look_around(connector_, std::move(started), beside_terminal));
  if (!parts) co_return invalid_input("Connection cancelled", ErrorKind::cancelled);
  co_return std::move(*parts);
}

Task<Result<SftpSessionState>> FileSessions::open_once(std::string id, Task<Result<SftpSessionState>> open) {
  // Inserts a null pointer if nobody is opening this id. Only the caller that inserted it fills it
  // in and runs its task; the others leave theirs unawaited.
  auto [place, is_first] = opening_.try_emplace(id);
  if (is_first) place->second = std::make_shared<Opening>(rt::Signal(scope_.back_end()));
  // Holds the Opening beyond its removal from the map, for callers that still wait. The result is
  // set before they are notified, and removal lets a later call start afresh.
  auto opening = place->second;
  if (is_first) {
    opening->result = co_await std::move(open);
    opening_.erase(id);
    opening->ended.notify_all();
  }
  while (!opening->result) co_await opening->ended.wait();
  // Copied, not moved, since several callers may read the same result.
  co_return *opening->result;
}

Task<SftpResult<SftpSessionState>> FileSessions::open(std::string id, connect::Asker& asker,
                                                      vault::SharedHost host, SftpOpenSessionInput input,
                                                      WatchedCopies& copies) {
  log.info("[SFTP] open_session_from_host_entry: Opening SFTP session for host {}", input.hostEntryId);
  log.debug("[SFTP] open_session_from_host_entry: Host {} loaded ({} jump host(s))", input.hostEntryId,
            host->jumpHostIds.size());
  auto lost = sessions_.find<FileSession>(id);
  if (lost && lost->is_connected()) {  // another pane was faster
    watcher_.began(lost->state(), lost->connection()->server());
    co_return lost->state();
  }
  // A new session reserves its id before the long sign-in. A lost one already has a reservation in
  // `reserved_ids_`, which is fetched only after the waits.
  std::optional<ReservedId> reserved;
  if (!lost) {
    auto is_new = sessions_.reserve(id);
    if (!is_new) co_return invalid_input(std::move(is_new.error().text));
    reserved.emplace(std::move(*is_new));
  }
  auto parts = CO_TRY(co_await begin(asker, input));
  // An unknown server may have ended the connection because of the first program. It gets no more of them.
  bool is_lost = !parts.connection->ssh().is_open();
  // look_around() may just have found out that the server runs a single program. The second
  // begin() then finds that recorded, and ask_host() returns without running the script.
  if (is_lost && connector_.runs_several(*parts.connection) == false)
    parts = CO_TRY(co_await begin(asker, input));
  parts.state.sessionId = id;
  // Not from the vault: a shared connection may lead to where the host was before.
  parts.state.hostname = parts.connection->hostname();
  parts.state.port = parts.connection->port();
  auto session = std::make_shared<FileSession>(scope_, connector_, std::move(parts), for_root_);
  // is_open() must be asked before the connection, which is null once the lost session has been
  // disconnected.
  bool is_same = lost && lost->is_open() && lost->connection()->server() == session->connection()->server();
  if (lost && !is_same) co_await copies.end_session(id);
  // Done after the last wait before registration, so that an end() or close() in the meantime is
  // noticed: it has removed the reservation, and the new session isn't registered.
  if (auto kept = reserved_ids_.extract(id)) reserved.emplace(std::move(kept.mapped()));
  // Without an id, the lost session was closed meanwhile.
  auto opened = reserved ? reserved->open(session) : fail(ErrorKind::cancelled, "Connection cancelled");
  if (!opened) {
    log.warn("[SFTP] open_session_from_host_entry: Session was opened for a previous account; closing it");
    // The session isn't registered anywhere, so nobody else would leave its connection.
    co_await session->disconnect();
    co_return invalid_input(std::move(opened.error().text));
  }
  reserved_ids_.emplace(id, std::move(*reserved));
  if (lost) {
    // Takes the session as a parameter, not a capture: the coroutine's frame keeps parameters,
    // while captures would vanish with the lambda. The old connection is left in the background,
    // so the page needn't wait for it.
    auto leave = [](std::shared_ptr<FileSession> lost) -> Task<> { co_await lost->disconnect(); };
    scope_.spawn(leave(std::move(lost)));
    // Comes after the new session was registered, so that transfers which go on find it under the
    // same id.
    transfers_.reconnected(id, is_same);
    copies.reconnected(id);
  }
  watcher_.began(session->state(), session->connection()->server());
  scope_.spawn(follow(id, session, session->lost()));
  log.info("[SFTP] open_session_from_host_entry: Session {} stored (total sessions: {})", id, count());
  co_return session->state();
}

Task<> FileSessions::follow(std::string id, std::weak_ptr<FileSession> weak, Task<> lost) {
  // watch_host() takes the id by reference, which is valid because this coroutine holds its own
  // copy throughout the wait. The weak pointer lets the session end meanwhile.
  co_await rt::unless(std::move(lost), watch_host(id, weak));
  auto session = weak.lock();
  if (!session || !session->is_open()) co_return;  // closed on this side
  auto why = session->why_lost();
  log.warn("[SFTP] Session {} was lost: {}", id, why);
  watcher_.lost(id, {why});
}

Task<> FileSessions::watch_host(const std::string& id, std::weak_ptr<FileSession> weak) const {
  // Fetches the connection anew on each call and holds the session just that long, so watching
  // doesn't prolong its life.
  auto connection = [&] {
    auto session = weak.lock();
    return session ? session->connection() : nullptr;
  };
  co_await watch_silence([&] { return network_.changed(); }, connection,
                         [&](bool silent) { watcher_.silent(id, silent); });
}

SftpResult<std::shared_ptr<FileSession>> FileSessions::find(const std::string& id) const {
  if (auto session = sessions_.find<FileSession>(id)) return session;
  return not_found("SFTP session " + id);
}

std::vector<std::string> FileSessions::like(const std::string& id) const {
  std::vector<std::string> found;
  auto session = sessions_.find<FileSession>(id);
  if (!session) return found;
  auto host = [](const FileSession& session) {
    // Ties references, so the comparison is by value without copies. The session keeps its
    // connection, and with it the referenced data, during the comparison. The session asked about
    // is among the results.
    return std::tie(session.connection()->input().hostEntryId, session.connection()->server());
  };
  for (auto& other : sessions_.all<FileSession>())
    if (host(*other) == host(*session)) found.push_back(other->state().sessionId);
  return found;
}

void FileSessions::close() {
  if (!reserved_ids_.empty())
    log.info("[SFTP] close_all_for_owner: Closing {} SFTP session(s) of the previous account",
             reserved_ids_.size());
  // An attempt to reconnect that is still under way finds its reservation gone and ends as
  // cancelled in open().
  reserved_ids_.clear();
}

Task<SftpResult<void>> FileSessions::end(std::string id, WatchedCopies& copies) {
  log.info("[SFTP] close_session: Closing SFTP session {}", id);
  // Stops deletions before the first wait, so that they don't go on while the local copies are
  // being ended.
  if (auto session = find(id)) (*session)->stop_deleting();
  co_await copies.end_session(id);
  // Searched again because the session may have been closed or replaced during the wait.
  auto session = find(id);
  if (!session) {
    log.warn("[SFTP] close_session: Session {} not found", id);
    co_return std::unexpected(std::move(session.error()));
  }
  // Commands no longer find the session, but its transfers can still remove their temporary files.
  (*session)->Session::close();
  // Taken out of the map but held until this coroutine returns, so the reservation outlasts the
  // transfers' clean-up.
  auto reserved = reserved_ids_.extract(id);
  // Must finish before disconnect(), which gives up the connection that the clean-up uses.
  co_await transfers_.end_session(id);
  co_await (*session)->disconnect();
  log.info("[SFTP] close_session: Session {} closed (remaining: {})", id, count());
  co_return SftpResult<void>();
}

}  // namespace vostel::sessions
