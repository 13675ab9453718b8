/*
 * Turns commands from a page into calls on the transfer queue. The commands that add work first
 * pass the update gate, then go through enqueue() for single files or enqueue_folder() for
 * folders. Both look up the session, wait while the source is examined, and check that the session
 * is still open before they add anything. The remaining commands go straight to the queue with a
 * session's or job's id. Handlers are coroutines or plain functions that get the shared services
 * by reference, and the functions at the end register them under the names and keys that the page
 * uses.
 */
#include "sessions/files/answer.h"
#include "sessions/files/commands.h"
#include "sessions/files/local_work.h"
#include "sessions/files/prepare_folder.h"
#include "sessions/files/side_by_side.h"
#include "sessions/files/watched_copies.h"
#include "update/mandatory_gate.h"

namespace vostel::sessions {
namespace {

/// Returns the attributes of a job's source, or nothing if they can't be read. Fails for a folder.
Task<SftpResult<std::optional<Attributes>>> look_at_source(std::shared_ptr<Files> files, std::string path,
                                                           std::string_view refusal) {
  auto found = co_await files->stat(std::move(path));
  if (!found) co_return std::nullopt;  // the job will fail with the reason
  // A folder is the one case that refuses the job up front. A missing file gives an empty value,
  // which still counts as success, so its job is queued and fails later.
  if (found->is_directory()) co_return invalid_input(std::string(refusal));
  co_return *found;
}

/// Fails if a session has ended or reconnected, maybe to another server, which must not get its transfers.
SftpResult<void> still_open(const FileSession& session) {
  // Callers hold the session across their waits, so the object still exists here even if it was
  // closed in the meantime.
  if (session.is_open()) return {};
  return not_found("SFTP session " + session.state().sessionId);
}

/// A file that a page wants to copy.
struct FileToCopy {
  // Named by side, not by role: localPath is the source of an upload but the target of a download.
  PagePath localPath, remotePath;
};
// Reflection sees just the members listed here, so a new field has to be added to this list too.
BOOST_DESCRIBE_STRUCT(FileToCopy, (), (localPath, remotePath))

/// What transfers are made from.
struct Parties {
  // The services are references and must outlive every coroutine that gets a Parties. The id is a
  // copy of its own.
  const FileSessions& sessions;
  const WatchedCopies& copies;
  TransferQueue& transfers;
  std::string session_id;
};

// Adds one file to the queue and returns the queue's answer. Without a policy from the caller, an
// upload of a watched copy gets one derived from that copy; otherwise the policy stays empty and
// the queue receives it that way.
Task<SftpResult<std::string>> enqueue(Parties parties, TransferDirection direction, FileToCopy file,
                                      std::optional<ConflictPolicy> policy = {},
                                      std::optional<std::string> batch = {}) {
  auto& [sessions, copies, transfers, session_id] = parties;
  // These are references into `file`, which lives in the coroutine's frame, so they stay valid
  // across the waits, and assigning to `there` changes the path that is queued.
  auto &here = file.localPath.bytes, &there = file.remotePath.bytes;
  bool uploads = direction == TransferDirection::upload;
  // Checked for downloads, where the local path is the one that gets written. For uploads it is
  // merely read.
  if (!uploads) CO_TRY(reject_parent_traversal(here));
  auto session = CO_TRY(sessions.find(session_id));
  SftpResult<std::optional<Attributes>> source;
  if (uploads) {
    auto local = std::make_shared<LocalFiles>();
    auto look = look_at_source(local, here, "Directory transfer not supported yet.");
    // If run_here() comes back without a value, the attributes count as unknown and the file is
    // queued without them.
    source = (co_await run_here(looking, local, std::move(look))).value_or(std::nullopt);
  } else {
    source = co_await rt::on(
        file_strand(),
        look_at_source(session->files(), there, "Use enqueue_directory_download for directories."));
  }
  if (!source) co_return std::unexpected(std::move(source.error()));
  auto copy = uploads ? co_await copies.find_edited(session_id, here, there) : std::nullopt;
  // Has to follow the last wait. From here to add() the coroutine doesn't suspend again, so the
  // session that was checked is the one the job is added for.
  CO_TRY(still_open(*session));
  // Either reason is enough: the session works as root now, or the watched copy is marked as
  // needing it.
  bool as_root = session->root_access() || (copy && copy->as_root);
  if (copy) {
    // The upload goes to the path recorded with the copy, which may differ from the one the page
    // passed.
    there = copy->real_path;
    // A policy chosen by the caller wins. Otherwise a copy with a rival asks first, and one
    // without a rival overwrites, as the file in the way is the one that was opened for editing.
    if (!policy) policy = copy->has_rival ? ConflictPolicy::ask : ConflictPolicy::overwrite;
  }
  co_return transfers.add(session_id, direction,
                          {.local_path = here, .remote_path = there, .source = *source, .as_root = as_root},
                          policy, std::move(batch));
}

Task<Result<std::string>> sftp_enqueue_upload(const update::MandatoryGate& updates,
                                              const FileSessions& sessions, const WatchedCopies& copies,
                                              TransferQueue& transfers, std::string sessionId,
                                              PagePath localPath, PagePath remotePath,
                                              std::optional<std::string> parentBatchId,
                                              std::optional<ConflictPolicy> conflictPolicy) {
  // Comes first, so that a refused upload neither touches the disk nor reaches the queue.
  CO_TRY(co_await updates.check_mandatory_update_gate("file upload"));
  co_return answer("Failed to enqueue upload: ",
                   co_await enqueue({sessions, copies, transfers, sessionId}, TransferDirection::upload,
                                    {localPath, remotePath}, conflictPolicy, parentBatchId));
}

// Takes the remote path before the local one, the reverse of the upload, but FileToCopy is filled
// local first in both. There is no policy parameter, so the queue gets an empty one.
Task<Result<std::string>> sftp_enqueue_download(const update::MandatoryGate& updates,
                                                const FileSessions& sessions, const WatchedCopies& copies,
                                                TransferQueue& transfers, std::string sessionId,
                                                PagePath remotePath, PagePath localPath,
                                                std::optional<std::string> parentBatchId) {
  CO_TRY(co_await updates.check_mandatory_update_gate("file download"));
  co_return answer("Failed to enqueue download: ",
                   co_await enqueue({sessions, copies, transfers, sessionId}, TransferDirection::download,
                                    {localPath, remotePath}, {}, parentBatchId));
}

/// Queues many files, which goes on if the page closes. Returns the positions of those that aren't queued;
/// the command for a single file says why.
Task<Result<std::vector<size_t>>> sftp_enqueue_files(const update::MandatoryGate& updates,
                                                     const FileSessions& sessions,
                                                     const WatchedCopies& copies, TransferQueue& transfers,
                                                     std::string sessionId, TransferDirection direction,
                                                     std::vector<FileToCopy> files) {
  constexpr size_t most_at_once = 100;
  bool uploads = direction == TransferDirection::upload;
  CO_TRY(co_await updates.check_mandatory_update_gate(uploads ? "file upload" : "file download"));
  Parties parties{sessions, copies, transfers, sessionId};
  // Looks the session up anew on each call, so it sees a reconnect. Empty if there is no such
  // session.
  auto server = [&]() -> std::optional<connect::Server> {
    auto session = sessions.find(sessionId);
    if (!session) return {};
    return (*session)->connection()->server();
  };
  auto meant = server();
  // The session may reconnect meanwhile, and the host be another server then.
  auto is_elsewhere = [&] {
    // A session that is gone doesn't count as elsewhere: enqueue() then fails for each remaining
    // file, and its position is reported. If the session began on server A and is now on B, this
    // is true and the whole command fails.
    auto now = server();
    return now && now != meant;
  };
  // Filled in the order in which files fail, not sorted: with files running side by side, position
  // 7 may come before 3.
  std::vector<size_t> refused;
  auto enqueue_one = [&](const FileToCopy& file) -> Task<SftpResult<void>> {
    if (is_elsewhere()) co_return not_found("SFTP session " + sessionId);
    auto job = co_await enqueue(parties, direction, file);
    // The position comes from the element's address, so `file` must refer into `files` itself, not
    // to a copy, and the vector mustn't change meanwhile. For the fourth file, &files[3] -
    // files.data() is 3.
    if (!job) refused.push_back(size_t(&file - files.data()));
    // Success even for a refused file, so that side_by_side() gets an error just when the server
    // has changed.
    co_return SftpResult<void>();
  };
  (void)co_await side_by_side(files, most_at_once, enqueue_one);
  // Checked once more at the end, as the server may have changed after the last file began. The
  // command then fails even if some files were queued before that.
  if (is_elsewhere()) co_return fail(other_server);
  co_return refused;
}

/// Prepares a folder and adds it to the queue.
Task<SftpResult<TransferBatch>> enqueue_folder(const FileSessions& sessions, TransferQueue& transfers,
                                               FolderToCopy to_copy) {
  auto session_id = to_copy.session_id;
  auto session = CO_TRY(sessions.find(session_id));
  // Read before the long wait, so all files of the folder get the rights the session had when the
  // command began.
  bool as_root = session->root_access();
  rt::FileWork watched(co_await rt::asio::this_coro::executor);
  auto folder = CO_TRY(co_await rt::on(file_strand(), prepare_folder(session->files(), std::move(to_copy))));
  // Listing a large folder can take a while, in which the session may have ended or reconnected.
  CO_TRY(still_open(*session));
  // Lets go of the session before the next wait, so that adding the files doesn't keep it alive.
  // It can't be used below.
  session.reset();
  for (auto& file : folder.files) file.as_root = as_root;
  // Copied because the original is moved into the queue on the next line, while the page still
  // needs it as the answer.
  TransferBatch batch = folder.batch;
  co_await transfers.add(std::move(folder.batch), std::move(folder.files));
  co_return batch;
}

/// With `partsMayFail`, copies the rest if parts of the folder can't be copied. Each of those becomes a
/// failed job.
Task<Result<TransferBatch>> sftp_enqueue_directory_upload(const update::MandatoryGate& updates,
                                                          const FileSessions& sessions,
                                                          TransferQueue& transfers, std::string sessionId,
                                                          PagePath localPath, PagePath remotePath,
                                                          std::optional<bool> partsMayFail) {
  CO_TRY(co_await updates.check_mandatory_update_gate("folder upload"));
  // A missing partsMayFail counts as false. The paths go in local first, whatever the direction.
  co_return answer("Failed to enqueue directory upload: ",
                   co_await enqueue_folder(sessions, transfers,
                                           {sessionId, TransferDirection::upload, localPath.bytes,
                                            remotePath.bytes, partsMayFail.value_or(false)}));
}

/// With `partsMayFail`, copies the rest if parts of the folder can't be copied. Each of those becomes a
/// failed job.
Task<Result<TransferBatch>> sftp_enqueue_directory_download(const update::MandatoryGate& updates,
                                                            const FileSessions& sessions,
                                                            TransferQueue& transfers, std::string sessionId,
                                                            PagePath remotePath, PagePath localPath,
                                                            std::optional<bool> partsMayFail) {
  CO_TRY(co_await updates.check_mandatory_update_gate("folder download"));
  co_return answer("Failed to enqueue directory download: ",
                   co_await enqueue_folder(sessions, transfers,
                                           {sessionId, TransferDirection::download, localPath.bytes,
                                            remotePath.bytes, partsMayFail.value_or(false)}));
}

// The id goes to the queue without a look at the open sessions, so this doesn't fail for one that
// has ended.
std::vector<TransferJob> sftp_list_jobs(const TransferQueue& transfers, std::string sessionId) {
  return transfers.jobs(sessionId);
}
std::vector<TransferBatch> sftp_list_transfer_batches(const TransferQueue& transfers, std::string sessionId) {
  return transfers.batches(sessionId);
}
void sftp_clear_finished_jobs(TransferQueue& transfers, std::string sessionId) {
  transfers.clear_finished(sessionId);
}

// One job

Result<void> sftp_pause_job(TransferQueue& transfers, std::string jobId) {
  return answer("Failed to pause job: ", transfers.pause(jobId));
}
/// With a folder's id, applies to all of its files.
Result<void> sftp_resume_job(TransferQueue& transfers, std::string jobId) {
  return answer("Failed to resume job: ", transfers.resume(jobId));
}
/// With a folder's id, applies to all of its files.
Result<void> sftp_cancel_job(TransferQueue& transfers, std::string jobId) {
  return answer("Failed to cancel job: ", transfers.cancel(jobId));
}
/// With a folder's id, applies to all of its files.
Result<void> sftp_retry_job(TransferQueue& transfers, std::string jobId) {
  return answer("Failed to retry job: ", transfers.retry(jobId));
}

record::Nullable<TransferConflict> sftp_get_job_conflict(const TransferQueue& transfers, std::string jobId) {
  return transfers.conflict(jobId);
}

/// With `wholeBatch`, the policy also applies to the rest of the job's folder.
Result<void> sftp_resolve_conflict(TransferQueue& transfers, std::string jobId, ConflictPolicy policy,
                                   std::optional<bool> wholeBatch) {
  // Without wholeBatch, the policy settles the conflict of this one job.
  return answer("Failed to resolve conflict: ", wholeBatch.value_or(false)
                                                    ? transfers.resolve_batch(jobId, policy)
                                                    : transfers.resolve(jobId, policy));
}

}  // namespace

// Registers the commands above. The keys name the handler's parameters after the services, in the
// same order, so a parameter that is added or moved needs the same change in its list.
void add_transfer_commands(bridge::Commands& commands) {
  auto add = [&](std::string name, auto command, std::vector<std::string> keys) {
    commands.add(std::move(name), bridge::all_windows, command, std::move(keys));
  };
  add("sftp_enqueue_upload", sftp_enqueue_upload,
      {"sessionId", "localPath", "remotePath", "parentBatchId", "conflictPolicy"});
  add("sftp_enqueue_download", sftp_enqueue_download,
      {"sessionId", "remotePath", "localPath", "parentBatchId"});
  // The name has a dot here, unlike that of the function, so a search for one won't find the
  // other.
  add("sftp.enqueue_files", sftp_enqueue_files, {"sessionId", "direction", "files"});
  add("sftp_enqueue_directory_upload", sftp_enqueue_directory_upload,
      {"sessionId", "localPath", "remotePath", "partsMayFail"});
  add("sftp_enqueue_directory_download", sftp_enqueue_directory_download,
      {"sessionId", "remotePath", "localPath", "partsMayFail"});
  add("sftp_list_jobs", sftp_list_jobs, {"sessionId"});
  add("sftp_list_transfer_batches", sftp_list_transfer_batches, {"sessionId"});
  add("sftp_clear_finished_jobs", sftp_clear_finished_jobs, {"sessionId"});
  add("sftp_pause_job", sftp_pause_job, {"jobId"});
  add("sftp_resume_job", sftp_resume_job, {"jobId"});
  add("sftp_cancel_job", sftp_cancel_job, {"jobId"});
  add("sftp_retry_job", sftp_retry_job, {"jobId"});
  add("sftp_get_job_conflict", sftp_get_job_conflict, {"jobId"});
  add("sftp_resolve_conflict", sftp_resolve_conflict, {"jobId", "policy", "wholeBatch"});
}

// Registers all file commands, the local and SFTP ones and the log included. A new group of them
// has to be called from here as well.
void add_file_commands(bridge::Commands& commands) {
  add_local_commands(commands);
  add_sftp_commands(commands);
  add_transfer_commands(commands);
  add_file_log(commands);
}

}  // namespace vostel::sessions
