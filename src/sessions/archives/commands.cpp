/*
 * Connects a page's archive commands to the functions that list, extract and create archives.
 * Commands for hosts look up their session first and hand it to the remote functions. Those for
 * this computer wrap a blocking function in a task for the file threads and for the drives it
 * uses, and translate its errors with told(). Listings are registered in ArchiveWork under session
 * and path while they run, so that another command can stop them. Extracting and creating on this
 * computer hold a turn from ArchiveWork instead, whose token can stop them.
 */
#include "sessions/archives/commands.h"

#include "base/log.h"
#include "platform/drives.h"
#include "rt/file_threads.h"
#include "sessions/archives/local_archives.h"
#include "sessions/archives/remote_archives.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::sftp::commands"};

// Keeps the order and moves each string out of the vector, which is the function's own.
std::vector<std::string> bytes_of(std::vector<PagePath> names) {
  std::vector<std::string> bytes;
  for (auto& name : names) bytes.push_back(std::move(name.bytes));
  return bytes;
}

using Listing = Result<std::vector<ArchiveEntry>>;

// Runs a listing that archive_stop_listing() can end. The key is the session's id and the
// archive's path, with an empty id for this computer. The same archive may be listed several times
// at once, each with its own entry.
template <class Listed>
Task<Listing> until_stopped(ArchiveWork& archives, std::pair<std::string, std::string> archive,
                            Task<Listed> list) {
  rt::Cancel stop(co_await rt::asio::this_coro::executor);
  auto running = archives.listings.emplace(std::move(archive), stop);
  auto listed = co_await stop.run(std::move(list));
  // Erases by position, not by key, which would also drop other listings of the same archive.
  archives.listings.erase(running);
  // Empty only if the listing was stopped. One that failed by itself has a value, which holds its
  // error.
  if (listed) co_return std::move(*listed);
  co_return fail(ErrorKind::cancelled, "Listing stopped");
}

/// Stops listing the contents of an archive on a host, or on this computer. That then fails as cancelled.
void archive_stop_listing(ArchiveWork& archives, std::optional<std::string> sessionId, PagePath archivePath) {
  // Stops every listing with this key, and does nothing if there is none, for example because it
  // has just ended.
  auto [at, end] = archives.listings.equal_range({sessionId.value_or(""), archivePath.bytes});
  for (; at != end; ++at) at->second.cancel();
}

// On hosts

/// Runs `work(session)`.
template <class Work, class Done = std::invoke_result_t<Work, std::shared_ptr<FileSession>>::value_type>
Task<Done> with_session(const FileSessions& sessions, std::string id, Work work) {
  auto session = sessions.find(id);
  if (!session) co_return std::unexpected(ArchiveError(session.error().text()));
  // `work` stays in this coroutine's frame until its task has ended. That matters for lambdas that
  // are coroutines themselves, such as `create` below: they read their captures from the lambda.
  co_return co_await work(std::move(*session));
}

Task<Result<ArchiveCapabilities>> sftp_archive_probe_capabilities(const FileSessions& sessions,
                                                                  std::string sessionId) {
  auto probe = [](auto session) -> Task<ArchiveResult<ArchiveCapabilities>> {
    auto found = co_await probe_archive_capabilities(std::move(session));
    if (found) co_return found->can;
    co_return std::unexpected(
        ArchiveError("Failed to probe archive capabilities: " + Error(found.error()).text));
  };
  co_return co_await with_session(sessions, std::move(sessionId), probe);
}

Task<Result<void>> sftp_create_archive(const FileSessions& sessions, std::string sessionId, PagePath baseDir,
                                       std::vector<PagePath> sourceNames, PagePath outputName,
                                       record::TextOf<ArchiveFormat> format) {
  auto create = [&](auto session) -> Task<ArchiveResult<void>> {
    // Moves the names out of the command's parameter, so this lambda can run only once.
    auto names = bytes_of(std::move(sourceNames));
    CO_TRY(validate_sources(names));
    co_return co_await create_remote_archive(std::move(session), baseDir.bytes, std::move(names),
                                             outputName.bytes, format);
  };
  co_return co_await with_session(sessions, std::move(sessionId), create);
}

Task<Listing> sftp_list_archive_contents(const FileSessions& sessions, ArchiveWork& archives,
                                         std::string sessionId, PagePath archivePath) {
  auto list = [&](auto session) { return list_remote_archive(std::move(session), archivePath.bytes); };
  // Both arguments need the session's id, and the order in which they are evaluated isn't fixed,
  // so neither may move it.
  co_return co_await until_stopped(archives, {sessionId, archivePath.bytes},
                                   with_session(sessions, sessionId, list));
}

Task<Result<void>> sftp_extract_archive(const FileSessions& sessions, std::string sessionId,
                                        PagePath archivePath, PagePath destinationDir) {
  auto extract = [&](auto session) {
    return extract_remote_archive(std::move(session), archivePath.bytes, destinationDir.bytes);
  };
  co_return co_await with_session(sessions, std::move(sessionId), extract);
}

// On this computer

using platform::DriveUse;

template <class T>
Result<T> told(SftpResult<T> done) {
  return with_error(std::move(done), archive_error);
}

Task<Listing> local_list_archive_contents(ArchiveWork& archives, PagePath archivePath) {
  std::stop_source stop;
  auto& path = archivePath.bytes;
  // Has its own copy of the path. The copied stop source shares its state with `stop`, so the
  // request below reaches it.
  auto list = [path, stop] { return told(list_archive(path, stop.get_token())); };
  auto listed = co_await until_stopped(
      archives, {"", path}, platform::on_drive(path, DriveUse::reading, rt::use_files(std::move(list))));
  // list_archive() looks only at its token, so cancelling the task doesn't end its loop. After a
  // listing that has finished, this changes nothing.
  stop.request_stop();
  co_return listed;
}

Task<Result<void>> local_extract_archive(const ArchiveWork& archives, PagePath archivePath,
                                         PagePath destinationDir) {
  // This function isn't a coroutine: it returns before the task starts, and its parameters end
  // with it. So the lambda must own copies of the paths. The turn begins here already and lasts as
  // long as the lambda.
  auto extract = [=, turn = archives.begin()] {
    return told(unpack(archivePath.bytes, destinationDir.bytes, turn->get_token()));
  };
  return platform::on_drive(
      archivePath.bytes, DriveUse::changing,
      platform::on_drive(destinationDir.bytes, DriveUse::changing, rt::use_files(std::move(extract))));
}

Task<Result<void>> local_create_archive(const ArchiveWork& archives, PagePath baseDir,
                                        std::vector<PagePath> sourceNames, PagePath outputName,
                                        record::TextOf<ArchiveFormat> format) {
  // As above, everything is captured by value. pack() validates the names and the format itself.
  auto create = [=, names = bytes_of(std::move(sourceNames)), turn = archives.begin()] {
    return told(pack(baseDir.bytes, names, format, outputName.bytes, turn->get_token()));
  };
  return platform::on_drive(baseDir.bytes, DriveUse::changing, rt::use_files(std::move(create)));
}

}  // namespace

void add_archive_commands(bridge::Commands& commands) {
  // `keys` names the command's parameters in their order, without the leading FileSessions and
  // ArchiveWork, which don't come from the page.
  auto add = [&](std::string name, auto command, std::vector<std::string> keys) {
    commands.add(std::move(name), bridge::all_windows, command, std::move(keys));
  };
  add("sftp_archive_probe_capabilities", sftp_archive_probe_capabilities, {"sessionId"});
  add("sftp_create_archive", sftp_create_archive,
      {"sessionId", "baseDir", "sourceNames", "outputName", "format"});
  add("sftp_list_archive_contents", sftp_list_archive_contents, {"sessionId", "archivePath"});
  add("archive.stop_listing", archive_stop_listing, {"sessionId", "archivePath"});
  add("sftp_extract_archive", sftp_extract_archive, {"sessionId", "archivePath", "destinationDir"});
  add("local_list_archive_contents", local_list_archive_contents, {"archivePath"});
  add("local_extract_archive", local_extract_archive, {"archivePath", "destinationDir"});
  add("local_create_archive", local_create_archive, {"baseDir", "sourceNames", "outputName", "format"});

  using enum bridge::LogLine::When;
  using enum Log::Level;
  // archive.stop_listing is in neither list, because it returns nothing that could fail. The
  // commands for this computer need a text of their own, as they have no sessionId.
  for (auto command : {"sftp_archive_probe_capabilities", "sftp_create_archive", "sftp_list_archive_contents",
                       "sftp_extract_archive"})
    commands.add_log(
        log, {{command, fails, error, "[SFTP] Command: {command} failed for session {sessionId}: {error}"}});
  for (auto command : {"local_list_archive_contents", "local_extract_archive", "local_create_archive"})
    commands.add_log(
        log, {{command, fails, error, "[SFTP] Command: {command} failed for this computer: {error}"}});
}

}  // namespace vostel::sessions
