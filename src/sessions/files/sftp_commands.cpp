/*
 * Connects the commands that pages call for SFTP with the sessions, the file operations and the
 * watched local copies. A typical command finds the session by its id, runs one operation on that
 * session's files and puts a phrase such as "Failed to rename: " before an error. Opening is
 * different: it has to register the attempt before it connects, and notes a failure under the
 * session's id. add_sftp_commands() at the end ties each function to the name and the argument
 * keys that pages use.
 */
#include "connect/page_asker.h"
#include "sessions/files/answer.h"
#include "sessions/files/changes.h"
#include "sessions/files/commands.h"
#include "sessions/files/listing.h"
#include "sessions/files/text_file.h"
#include "sessions/files/watched_copies.h"
#include "update/mandatory_gate.h"

namespace vostel::sessions {
namespace {

// Sessions

Task<Result<SftpSessionState>> open_session(const update::MandatoryGate& updates,
                                            const vault::HostManagerState& hosts, FileSessions& files,
                                            WatchedCopies& copies, std::string id, connect::Asker& asker,
                                            SftpOpenSessionInput input) {
  // Comes before the host is looked up, so nothing is connected if this check fails. Its error is
  // returned without the phrase below.
  CO_TRY(co_await updates.check_mandatory_update_gate("SFTP session"));
  constexpr std::string_view failure = "Failed to open SFTP session: ";
  auto host = hosts.find(input.hostEntryId);
  if (!host) co_return answer<SftpSessionState>(failure, not_found("Host " + input.hostEntryId));
  co_return answer(failure, co_await files.open(id, asker, std::move(host), std::move(input), copies));
}

/// With the id of a session whose connection was lost, connects that session again. With the id of a terminal
/// on the same host, starts in the folder that its shell is in.
Task<Result<SftpSessionState>> sftp_open_session(const update::MandatoryGate& updates,
                                                 connect::ConnectionManager& attempts,
                                                 const vault::HostManagerState& hosts, FileSessions& files,
                                                 WatchedCopies& copies, SftpOpenSessionInput input) {
  // An id from the page is kept, so a session that reconnects is still known by it. Otherwise the
  // session gets a new one.
  auto id = input.sessionId.value_or(new_id());
  auto open = [&]() -> Task<Result<SftpSessionState>> {
    // Has to come before the call below, which moves `input` away. `asker` is passed on by
    // reference, so this frame must hold it until the session is open or has failed.
    auto asker = attempts.register_connection(input, id);
    auto opened = co_await open_session(updates, hosts, files, copies, id, *asker, std::move(input));
    // The error is noted under the id and also returned, so the caller still gets it.
    if (!opened) files.note_failure(id, opened.error());
    co_return opened;
  };
  // The task uses `open`, its captures and this function's parameters by reference. It has to be
  // awaited here, while they exist; returning it from a plain function would leave them dangling.
  co_return co_await files.open_once(id, open());
}

Task<Result<void>> sftp_close_session(FileSessions& files, WatchedCopies& copies, std::string sessionId) {
  co_return answer("Failed to close SFTP session: ", co_await files.end(sessionId, copies));
}

/// Returns the folder that the session started in.
Result<PagePath> sftp_get_session_state(const FileSessions& files, std::string sessionId) {
  // Finds the session only to read its stored folder. The host isn't asked, so no Task is needed.
  auto session = files.find(sessionId);
  if (session) return PagePath{(*session)->current_directory()};
  return answer<PagePath>("Failed to get session state: ", std::unexpected(std::move(session.error())));
}

// Stores the path as it is given, without asking the host whether such a folder exists. The next
// sftp_get_session_state() returns it. The const reference protects the set of sessions, not the
// session that is changed here.
Result<void> sftp_set_current_directory(const FileSessions& files, std::string sessionId, PagePath path) {
  auto session = files.find(sessionId);
  if (!session)
    return answer<void>("Failed to set current directory: ", std::unexpected(std::move(session.error())));
  (*session)->current_directory() = std::move(path.bytes);
  return {};
}

// Folders and files

Task<Result<RemoteListing>> sftp_list_dir(const FileSessions& sessions, std::string sessionId,
                                          PagePath path) {
  // This function is no coroutine: it hands back the task of answer_with(), and its parameters are
  // gone once it returns. The lambda therefore takes a copy of the path, where a reference would
  // dangle. The commands below that do the same follow this rule as well.
  return answer_with(sessions, std::move(sessionId), "Failed to list directory: ", [path](auto files) {
    return list_folder(files, path.bytes);
  });
}

/// Follows links. Returns null if there is nothing at the path that the user may see.
Task<Result<record::Nullable<RemoteEntry>>> sftp_check_exists(const FileSessions& sessions,
                                                              std::string sessionId, PagePath path) {
  return answer_with(sessions, std::move(sessionId), "Failed to check existence: ", [path](auto files) {
    return look_at_path(files, path.bytes);
  });
}

/// Returns the target as the link names it.
Task<Result<PagePath>> sftp_read_link(const FileSessions& sessions, std::string sessionId, PagePath path) {
  return answer_with(sessions, std::move(sessionId),
                     "Failed to read link: ", [path](auto files) { return read_link(files, path.bytes); });
}

Task<Result<void>> sftp_mkdir(const FileSessions& sessions, std::string sessionId, PagePath path) {
  return answer_with(sessions, std::move(sessionId), "Failed to create directory: ", [path](auto files) {
    return make_folder(files, path.bytes);
  });
}

Task<Result<void>> sftp_create_file(const FileSessions& sessions, std::string sessionId, PagePath path) {
  return answer_with(sessions, std::move(sessionId), "Failed to create file: ", [path](auto files) {
    return create_file(files, path.bytes);
  });
}

Task<Result<void>> sftp_rename(const FileSessions& sessions, WatchedCopies& copies, std::string sessionId,
                               PagePath from, PagePath to) {
  // Copies the id and both paths, because they are needed again for follow_rename(). The rename
  // isn't awaited here; it goes on as a task, so that the copies can be kept in step with its
  // outcome.
  auto rename = answer_with(sessions, sessionId, "Failed to rename: ", [from, to](auto files) {
    return rename_entry(files, from.bytes, to.bytes);
  });
  return copies.follow_rename(sessions.like(sessionId), from.bytes, to.bytes, std::move(rename));
}

/// Reads text of at most 5 MiB.
Task<Result<std::string>> sftp_read_file(const FileSessions& sessions, std::string sessionId, PagePath path) {
  // read_text_file() gives the kind notText for a file that is too long, has a zero byte near its
  // start or isn't valid UTF-8. A page can tell these from failures to read.
  return answer_with(sessions, std::move(sessionId), "Failed to read file: ", [path](auto files) {
    return read_text_file(files, path.bytes);
  });
}

Task<Result<void>> sftp_write_file(const FileSessions& sessions, std::string sessionId, PagePath path,
                                   std::string content) {
  // Captures the path and the whole text by value, as both must outlive this call.
  // write_text_file() then gets its own copy of the text, since a lambda that isn't mutable can't
  // move its captures out.
  return answer_with(sessions, std::move(sessionId), "Failed to write file: ", [=](auto files) {
    return write_text_file(files, path.bytes, content);
  });
}

// Programs on this computer

/// Opens a local copy in a program. The back end never uploads it: see "sftp://file-watcher-changed".
Task<Result<WatchInfo>> sftp_open_with_external(const FileSessions& sessions,
                                                const vault::HostManagerState& hosts, WatchedCopies& copies,
                                                std::string sessionId, PagePath remotePath,
                                                PagePath programPath) {
  constexpr std::string_view failure = "Failed to open with external program: ";
  auto session = sessions.find(sessionId);
  if (!session) co_return answer<WatchInfo>(failure, std::unexpected(std::move(session.error())));
  // The host may be missing from the list although its session is still open. Then the name of the
  // host comes from the session's own state.
  auto host = hosts.find((*session)->connection()->input().hostEntryId);
  // Gathers what the copy needs to know about its origin. `as_root` is true if the session has
  // root access, and `remotePath` is empty of use after this, because its bytes are moved out.
  WatchedCopies::Opened file{.remote = (*session)->files(),
                             .as_root = (*session)->root_access() != nullptr,
                             .session_id = sessionId,
                             .host_name = host ? host->name : (*session)->state().hostname,
                             .path = std::move(remotePath.bytes)};
  co_return answer(failure,
                   co_await copies.open_with_external(std::move(file), std::move(programPath.bytes)));
}

/// Stops fetching a file for a program. `sftp_open_with_external` then fails as cancelled.
void sftp_stop_opening(WatchedCopies& copies, std::string sessionId, PagePath remotePath) {
  // The fetch is named by session and path together, so both have to be given as they were to
  // sftp_open_with_external. No result says whether there was anything to stop.
  copies.stop_opening(sessionId, remotePath.bytes);
}

std::vector<WatchInfo> sftp_list_file_watchers(const WatchedCopies& copies, std::string sessionId) {
  // The id isn't looked up among the sessions, so this function reports no error for one that has
  // ended.
  return copies.of_session(sessionId);
}

/// Returns the hosts' files of which a vault, even a locked one, has edited copies that weren't uploaded.
/// accounts_remove deletes them.
Task<std::vector<PagePath>> sftp_list_unsaved_copies(const WatchedCopies& copies, std::string userId) {
  // Asks by user and not by session, so no session has to be open.
  return copies.unsaved_of(std::move(userId));
}

/// Replaces the copy's content without an event.
Task<Result<void>> sftp_write_watched_file(WatchedCopies& copies, std::string watchId, std::string content) {
  // The watch id alone names the copy, so unlike sftp_write_file this needs neither a session nor
  // a path.
  co_return answer("Failed to write watched file: ", co_await copies.write(watchId, std::move(content)));
}

Task<> sftp_stop_file_watcher(WatchedCopies& copies, std::string watchId) {
  return copies.stop(std::move(watchId));
}

}  // namespace

// The keys name the arguments that come from the page, in the order of the function's last
// parameters. Those before them, such as the sessions or the copies, have no key. Keys are plain
// strings, so the compiler wouldn't notice if "from" and "to" were swapped.
void add_sftp_commands(bridge::Commands& commands) {
  // Takes the function as `auto` because the signatures differ. Each command is added for all
  // windows.
  auto add = [&](std::string name, auto command, std::vector<std::string> keys) {
    commands.add(std::move(name), bridge::all_windows, command, std::move(keys));
  };
  add("sftp_open_session", sftp_open_session, {"input"});
  add("sftp_close_session", sftp_close_session, {"sessionId"});
  add("sftp_get_session_state", sftp_get_session_state, {"sessionId"});
  add("sftp_set_current_directory", sftp_set_current_directory, {"sessionId", "path"});
  add("sftp_list_dir", sftp_list_dir, {"sessionId", "path"});
  add("sftp_check_exists", sftp_check_exists, {"sessionId", "path"});
  // Pages use the string and not the function's name. Three names have a dot after "sftp" where
  // the function has an underscore, so a search for one spelling misses the other.
  add("sftp.read_link", sftp_read_link, {"sessionId", "path"});
  add("sftp_mkdir", sftp_mkdir, {"sessionId", "path"});
  add("sftp_create_file", sftp_create_file, {"sessionId", "path"});
  add("sftp_rename", sftp_rename, {"sessionId", "from", "to"});
  add("sftp_read_file", sftp_read_file, {"sessionId", "path"});
  add("sftp_write_file", sftp_write_file, {"sessionId", "path", "content"});
  add("sftp_open_with_external", sftp_open_with_external, {"sessionId", "remotePath", "programPath"});
  add("sftp.stop_opening", sftp_stop_opening, {"sessionId", "remotePath"});
  add("sftp_list_file_watchers", sftp_list_file_watchers, {"sessionId"});
  add("sftp.list_unsaved_copies", sftp_list_unsaved_copies, {"userId"});
  add("sftp_write_watched_file", sftp_write_watched_file, {"watchId", "content"});
  add("sftp_stop_file_watcher", sftp_stop_file_watcher, {"watchId"});
}

}  // namespace vostel::sessions
