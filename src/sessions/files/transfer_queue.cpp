/*
 * Takes uploads and downloads, shares a fixed set of slots among the sessions they belong to, and
 * follows each job until it is completed, failed, cancelled or waiting for an answer. A job passes
 * from enqueue() through start_jobs() and start() to carry_out(), and ended() turns the outcome
 * into a status. The status in the record is what the user wants or sees, while job->run is the
 * work itself; the two may differ for a while, as a paused job can keep its run and a cancelled
 * one may still be stopping. Whatever queues a job or frees a slot must be followed by
 * start_jobs(), or the queue stands still.
 */
#include "sessions/files/transfer_queue.h"

#include <ranges>

#include "base/log.h"
#include "base/random.h"
#include "sessions/files/names.h"
#include "sessions/files/prepare_folder.h"
#include "sessions/files/put_file.h"

namespace vostel::sessions {
namespace {

using Clock = std::chrono::steady_clock;

constexpr Log log{"vostel_lib::sftp::manager"};

constexpr size_t most_small_files = 256;     // in each of two slots: servers can usually open 1,024 files
constexpr size_t most_added_at_once = 1000;  // before other tasks have their turn
constexpr std::chrono::milliseconds between_looks{100};  // so that progress seems to be continuous
constexpr std::chrono::seconds last_moment{1};  // a host that doesn't respond must not hold up the next file
constexpr std::chrono::seconds longest_probe{5};  // a silent host has one more request to answer after each
constexpr int most_stalls = 3;  // a disk that never responds must not keep a job going forever
// How many times longer a silent operation may take, such as flushing a disk's cache or listing a folder.
constexpr int patience_with_silence = 10;

constexpr const char* session_gone = "SFTP session no longer exists";
constexpr const char* needs_root = "This transfer was started as root. Browse as root, then retry it.";

// The enumerator's number is the index, so the names must stand in the order of JobStatus, and a
// new status needs a name here, or the lookup reads past the end.
std::string_view name_of(JobStatus status) {
  static constexpr std::string_view names[] = {"Queued", "Running",   "Paused",  "Completed",
                                               "Failed", "Cancelled", "Conflict"};
  return names[size_t(status)];
}

// The time is rounded to the nearest second: 30,400 ms of silence are reported as 30 seconds.
SftpError stalled(const std::string& job_id, Clock::duration silence) {
  log.warn("[SFTP Queue] Job {} stalled; freeing its slot", job_id);
  auto seconds = std::chrono::round<std::chrono::seconds>(silence);
  return {SftpError::Kind::io, fmt::format("Transfer stalled: no progress for {} seconds", seconds.count())};
}

/// Whether two files belong to the same copy: to that of one folder, or to that of files from or into the
/// same folder of this computer.
bool are_together(const TransferJob& job, const TransferJob& other) {
  // The result points into `path`, so it is valid only as long as the record that holds the path.
  auto folder_of = [](const std::string& path) {
    return std::string_view(path).substr(0, name_begins(path));
  };
  // Two jobs without a batch have equal parentBatchIds too, so for them the local folder decides:
  // that of the sources for uploads, that of the targets for downloads.
  return job.sessionId == other.sessionId && job.direction == other.direction &&
         job.parentBatchId == other.parentBatchId &&
         (job.parentBatchId || folder_of(job.localPath.bytes) == folder_of(other.localPath.bytes));
}

}  // namespace

// The other members are built from surroundings_, not from the parameter that was moved away, so
// surroundings_ has to be declared before them in the class.
TransferQueue::TransferQueue(Surroundings surroundings)
    : surroundings_(std::move(surroundings)),
      events_(surroundings_.back_end, surroundings_.events),
      leftovers_(surroundings_.spawn),
      run_ended_(surroundings_.back_end),
      closed_(surroundings_.back_end) {}

// Adding jobs

std::string TransferQueue::add(std::string session_id, TransferDirection direction, QueuedFile file,
                               std::optional<ConflictPolicy> policy, std::optional<std::string> batch_id) {
  auto job = make_job(std::move(session_id), direction, std::move(file));
  // Policy and batch must be in the record before enqueue(), which may already report the job, as
  // it does for an unsuitable file.
  job->record->conflictPolicy = policy;
  job->record->parentBatchId = std::move(batch_id);
  enqueue(job);
  events_.changed(job->record);
  start_jobs();
  return job->record->jobId;
}

// Adds the files in rounds and lets other tasks run in between: 2,500 files take rounds of 1,000,
// 1,000 and 500. The batch is looked up again in each round, because during the wait it may have
// been moved within batches_ or removed. The parameter `files` lives in the coroutine, so the span
// into it stays valid.
Task<> TransferQueue::add(TransferBatch batch, std::vector<QueuedFile> files) {
  log.info("[SFTP Queue] Batch {} registered", batch.batchId);
  batches_.push_back({batch});
  for (auto rest = std::span(files);;) {
    auto* now = find_batch(batch.batchId);
    if (!now) co_return;  // the queue or the session was closed
    size_t count = std::min(rest.size(), most_added_at_once);
    for (auto& file : rest.first(count)) {
      auto job = make_job(now->record.sessionId, batch.direction, std::move(file));
      job->record->parentBatchId = batch.batchId;
      job->record->conflictPolicy = now->next_policy;
      enqueue(job);
      // A pause or cancellation of the batch can't reach files that aren't added yet. take_step()
      // and reconnected() leave the status for them in next_status, and it is applied here.
      if (now->next_status != JobStatus::queued && !is_finished(job->record->status))
        set_status(job, now->next_status);
    }
    rest = rest.subspan(count);
    // While this is set, clear_finished() keeps the batch even if all jobs added so far have
    // ended. Otherwise the next round wouldn't find it and would drop the remaining files.
    now->is_growing = !rest.empty();
    start_jobs();
    if (rest.empty()) co_return;
    co_await rt::asio::post(surroundings_.back_end, rt::asio::use_awaitable);
  }
}

TransferQueue::SharedJob TransferQueue::make_job(std::string session_id, TransferDirection direction,
                                                 QueuedFile file) {
  auto job = std::make_shared<Job>();
  job->record = std::make_shared<TransferJob>();
  auto& record = *job->record;
  record.jobId = new_id();
  record.sessionId = std::move(session_id);
  record.direction = direction;
  record.localPath = {file.local_path};
  record.remotePath = {file.remote_path};
  // A source without a known size counts as 0 bytes. Without a source the size isn't set here, and
  // next_for() gives a job of unset size only an empty slot.
  if (file.source) record.totalBytes = file.source->size.value_or(0);
  job->file = std::move(file);
  // The place orders the jobs of a session and never changes, so a job that is resumed or retried
  // is again ahead of those added after it.
  job->place = next_place_++;
  return job;
}

void TransferQueue::enqueue(const SharedJob& job) {
  auto& session = sessions_[job->record->sessionId];
  session.all.emplace(job->place, job);
  jobs_.emplace(job->record->jobId, job);
  log.info("[SFTP Queue] Job {} enqueued", job->record->jobId);
  // An unsuitable file is never queued but stays among the session's jobs, so that the user sees
  // the error. set_status() then also informs upload_changed_, hence the early return.
  if (job->file.unsuitable) return set_status(job, JobStatus::failed, job->file.unsuitable);
  session.queued.emplace(job->place, job);
  if (job->record->direction == TransferDirection::upload) upload_changed_(*job->record, nullptr);
}

// The user's actions

SftpResult<TransferQueue::SharedJob> TransferQueue::find(const std::string& job_id) const {
  auto found = jobs_.find(job_id);
  if (found == jobs_.end()) return not_found("Job not found: " + job_id);
  return found->second;
}

// Keeps `queued` in step with the status, so that next_for() finds just the jobs that wait for a
// slot. The job must still belong to the queue: sessions_[] would bring a dropped session back as
// an empty one.
void TransferQueue::set_status(const SharedJob& job, JobStatus status, std::optional<Error> error,
                               const Copied* copied) {
  auto& record = *job->record;
  auto& queued = sessions_[record.sessionId].queued;
  if (status == JobStatus::queued)
    queued.emplace(job->place, job);
  else
    queued.erase(job->place);
  // Every change of status clears these two. Who wants to set them must do it after this call, as
  // ended_in_conflict() and ended_in_error() do.
  job->conflict.reset();
  job->cut_off = false;
  record.status = status;
  record.errorMessage.reset();
  record.errorKind.reset();
  if (error) {
    record.errorMessage = std::move(error->text);
    record.errorKind = error->kind;
  }
  events_.status(job->record);
  if (record.direction == TransferDirection::upload) upload_changed_(record, copied);
}

/// Returns null if there is no such batch.
TransferQueue::Batch* TransferQueue::find_batch(const std::string& batch_id) {
  auto found = std::ranges::find(batches_, batch_id, [](auto& batch) { return batch.record.batchId; });
  return found == batches_.end() ? nullptr : &*found;
}

// Returns shared pointers of its own, in the order of adding, so that callers may change the jobs
// while they go through them.
std::vector<TransferQueue::SharedJob> TransferQueue::jobs_of_batch(const TransferBatch& batch) const {
  std::vector<SharedJob> found;
  auto session = sessions_.find(batch.sessionId);
  if (session == sessions_.end()) return found;
  for (auto& [place, job] : session->second.all)
    if (job->record->parentBatchId == batch.batchId) found.push_back(job);
  return found;
}

/// Calls `act` for a job, or for all jobs of a batch, if `allows` accepts their status. `leads_to` is the
/// status that this gives a queued or paused job.
SftpResult<void> TransferQueue::take_step(const std::string& id, std::string_view name,
                                          bool (*allows)(JobStatus), JobStatus leads_to,
                                          const std::function<void(const SharedJob&)>& act) {
  // The id is first taken for that of a batch, then for that of a job; if it is neither, the error
  // of find() is returned.
  auto* batch = find_batch(id);
  auto jobs = batch ? jobs_of_batch(batch->record) : std::vector{TRY(find(id))};
  // This is for files that add() has yet to bring in: if a batch is paused after its first 1,000
  // files, the later ones are paused as they arrive.
  if (batch && allows(batch->next_status)) batch->next_status = leads_to;
  for (auto& job : jobs) {
    auto status = job->record->status;
    // The jobs of a batch usually differ in status, so those that the step doesn't suit are passed
    // over silently. Only for a single job is it worth a warning.
    if (allows(status))
      act(job);
    else if (!batch)
      log.warn("[SFTP Queue] Cannot {} job {} with status {}", name, id, name_of(status));
  }
  start_jobs();
  return {};
}

// A running file keeps its run and merely gives up its slot, so that start() can later let the
// same transfer go on.
SftpResult<void> TransferQueue::pause(const std::string& id) {
  auto allows = [](JobStatus status) { return status == JobStatus::queued || status == JobStatus::running; };
  return take_step(id, "pause", allows, JobStatus::paused, [&](auto& job) {
    set_status(job, JobStatus::paused);
    if (!job->run) return;
    job->run->progress->is_paused = true;
    // Reading a folder can't be continued later, so it is cancelled. Its run then ends without
    // touching the status, and resuming leads to a new run.
    if (job->file.is_folder) job->run->cancel.cancel();
    leave_slot(*job->run);
  });
}

SftpResult<void> TransferQueue::resume(const std::string& id) {
  // Resuming a job with an open conflict means to overwrite the target. This holds for a single
  // job only: resuming a batch leaves its conflicts open.
  if (auto job = find(id); job && (*job)->record->status == JobStatus::conflict) {
    resolve(*job, ConflictPolicy::overwrite);
    log.info("[SFTP Queue] Conflict resumed for job {} with Overwrite policy", id);
    start_jobs();
    return {};
  }
  auto allows = [](JobStatus status) { return status == JobStatus::paused; };
  return take_step(id, "resume", allows, JobStatus::queued,
                   [&](auto& job) { set_status(job, JobStatus::queued); });
}

SftpResult<void> TransferQueue::cancel(const std::string& id) {
  // Those that failed with the connection must not go on after it.
  if (auto* batch = find_batch(id))
    for (auto& job : jobs_of_batch(batch->record)) job->cut_off = false;
  if (auto job = find(id)) (*job)->cut_off = false;
  auto allows = [](JobStatus status) { return !is_finished(status); };
  return take_step(id, "cancel", allows, JobStatus::cancelled, [&](auto& job) {
    // A paused job may have a run too, which must be stopped although the status changes at once.
    // If a running job completes before the cancellation takes effect, it is reported as
    // completed.
    if (job->run) job->run->cancel.cancel();
    if (job->record->status != JobStatus::running)
      set_status(job, JobStatus::cancelled);  // a running one reports it when it ends
  });
}

SftpResult<void> TransferQueue::retry(const std::string& id) {
  // A cancelled job may have a run that is still stopping. A single job is refused then; in a
  // batch it is queued, and next_for() holds it back until the old run has ended.
  if (auto job = find(id); job && (*job)->run)
    return invalid_input("Job " + id + " is still running; cannot retry yet");
  auto allows = [](JobStatus status) {
    return status == JobStatus::failed || status == JobStatus::cancelled;
  };
  return take_step(id, "retry", allows, JobStatus::queued, [&](auto& job) {
    // If the session has root access by now, the retry uses it. A job that once ran as root stays
    // so, and start() fails it if that access is missing.
    job->file.as_root |= surroundings_.files_of(job->record->sessionId, true) != nullptr;
    job->file.is_retried = true;
    begin_anew(job);
  });
}

// Keeps `siblings`, so that next_run() can still name the temporary files of earlier runs to the
// new one.
void TransferQueue::begin_anew(const SharedJob& job) {
  job->record->transferredBytes = 0;
  // Known from the time when it was added.
  job->file.source.reset();
  job->file.target_is_new = false;
  set_status(job, JobStatus::queued);
}

SftpResult<void> TransferQueue::resolve(const std::string& job_id, ConflictPolicy policy) {
  auto job = TRY(find(job_id));
  auto status = job->record->status;
  if (status == JobStatus::conflict) {
    resolve(job, policy);
    log.info("[SFTP Queue] Conflict resolved for job {} with policy {}", job_id,
             boost::describe::enum_to_string(policy, ""));
    start_jobs();
  } else {
    // This isn't returned as an error, and resolve_batch() relies on that: it goes on to the rest
    // of the batch even if its first job has no open conflict any more.
    log.warn("[SFTP Queue] Cannot resolve conflict for job {} with status {}", job_id, name_of(status));
  }
  return {};
}

void TransferQueue::resolve(const SharedJob& job, ConflictPolicy policy) {
  job->record->conflictPolicy = policy;
  set_status(job, JobStatus::queued);
}

// Applies an answer to the whole batch: open conflicts are queued again, other unfinished jobs get
// the policy, and next_policy holds it for files still to be added. A running job has already
// passed its old policy to its transfer; if that meets a conflict, ended_in_conflict() sees the
// new one and queues the job again.
SftpResult<void> TransferQueue::resolve_batch(const std::string& job_id, ConflictPolicy policy) {
  auto first = TRY(find(job_id));
  TRY(resolve(job_id, policy));
  if (!first->record->parentBatchId) return {};
  if (auto* batch = find_batch(*first->record->parentBatchId)) batch->next_policy = policy;
  // resolve() changes only the session's `queued`, never `all`, so going through `all` is possible
  // meanwhile.
  for (auto& [place, job] : sessions_[first->record->sessionId].all) {
    if (job->record->parentBatchId != first->record->parentBatchId || is_finished(job->record->status))
      continue;
    if (job->record->status == JobStatus::conflict)
      resolve(job, policy);
    else
      job->record->conflictPolicy = policy;
  }
  start_jobs();
  return {};
}

std::optional<TransferConflict> TransferQueue::conflict(const std::string& job_id) const {
  auto job = find(job_id);
  return job ? (*job)->conflict : std::nullopt;
}

std::vector<TransferJob> TransferQueue::jobs(const std::string& session_id) const {
  std::vector<TransferJob> jobs;
  if (auto session = sessions_.find(session_id); session != sessions_.end())
    for (auto& [place, job] : session->second.all) jobs.push_back(*job->record);
  return jobs;
}

std::vector<TransferBatch> TransferQueue::batches(const std::string& session_id) const {
  std::vector<TransferBatch> batches;
  for (auto& batch : batches_)
    if (batch.record.sessionId == session_id) batches.push_back(batch.record);
  return batches;
}

size_t TransferQueue::unfinished() const {
  return size_t(
      std::ranges::count_if(jobs_, [](auto& entry) { return !is_finished(entry.second->record->status); }));
}

// Paused jobs and open conflicts make a session busy as well, since they can still go on.
bool TransferQueue::is_busy(const std::string& session_id) const {
  auto session = sessions_.find(session_id);
  return session != sessions_.end() && std::ranges::any_of(session->second.all, [](auto& entry) {
           return !is_finished(entry.second->record->status);
         });
}

// A batch goes as well if none of its jobs is unfinished and no more files are being added to it.
// A cancelled job whose run is still stopping may be cleared; running_ and carry_out() hold it
// until then.
void TransferQueue::clear_finished(const std::string& session_id) {
  size_t cleared = 0;
  std::set<std::string> batches_with_jobs;
  if (auto session = sessions_.find(session_id); session != sessions_.end()) {
    cleared = std::erase_if(session->second.all, [&](auto& entry) {
      auto& record = *entry.second->record;
      if (!is_finished(record.status)) {
        if (record.parentBatchId) batches_with_jobs.insert(*record.parentBatchId);
        return false;
      }
      // The session's `all` still holds the job at this point, so `record` remains valid until the
      // lambda has returned.
      jobs_.erase(record.jobId);
      return true;
    });
  }
  size_t cleared_batches = std::erase_if(batches_, [&](auto& batch) {
    return batch.record.sessionId == session_id && !batch.is_growing &&
           !batches_with_jobs.contains(batch.record.batchId);
  });
  log.info("[SFTP Queue] Cleared {} finished jobs and {} finished batches for session {}", cleared,
           cleared_batches, session_id);
}

// All jobs get a final status before the first wait, which empties `queued`, so that nothing new
// starts for this session. The caller waits for at most 2 seconds, twice last_moment, as a
// cancelled upload may itself need one last_moment in carry_out(). After that, the rest is done in
// the background.
Task<> TransferQueue::end_session(std::string session_id) {
  auto session = sessions_.find(session_id);
  if (session == sessions_.end()) co_return;
  for (auto& [place, job] : session->second.all) {
    if (job->run) job->run->cancel.cancel();
    if (!is_finished(job->record->status)) set_status(job, JobStatus::failed, Error{session_gone});
  }
  if (!co_await rt::within(2 * last_moment, forget_session(session_id)))
    surroundings_.spawn(forget_session(session_id));
}

/// Drops all jobs of a session once the last of their runs has ended.
Task<> TransferQueue::forget_session(std::string session_id) {
  // ended() wakes the waiting tasks for the runs of any session, so after each wake-up running_
  // must be searched again.
  auto is_ours = [&](auto& job) { return job->record->sessionId == session_id; };
  while (std::ranges::any_of(running_, is_ours)) co_await run_ended_.wait();
  if (auto session = sessions_.extract(session_id))
    for (auto& [place, job] : session.mapped().all) jobs_.erase(job->record->jobId);
  std::erase_if(batches_, [&](auto& batch) { return batch.record.sessionId == session_id; });
}

void TransferQueue::reconnected(const std::string& session_id, bool to_same_server) {
  auto session = sessions_.find(session_id);
  if (session == sessions_.end()) return;
  for (auto& [place, job] : session->second.all) {
    // A run of the old connection may report its error only now, when is_connected() is true
    // again. The flag lets ended_in_error() still see that the connection was the cause.
    if (job->run) job->run->is_cut_off = true;
    if (to_same_server)
      go_on_if_cut_off(job);
    else
      leave_to_user(job);
  }
  for (auto& batch : batches_)
    if (batch.record.sessionId == session_id && !to_same_server) {
      // Files that add() has yet to bring into the batch must fail like the others instead of
      // going to the new server.
      batch.next_status = JobStatus::failed;
      batch.next_policy.reset();
    }
  start_jobs();
}

/// Lets a job fail until the user retries it, as its host is another server now. What is known of the old one
/// and of the user's answers about its files doesn't hold there.
void TransferQueue::leave_to_user(const SharedJob& job) {
  auto status = job->record->status;
  if (status == JobStatus::completed || status == JobStatus::cancelled) return;
  // Once the run is detached, carry_out() finds that it is no longer the job's and doesn't report
  // its outcome. It still frees the slot, which the run itself refers to.
  if (auto run = std::exchange(job->run, nullptr)) run->cancel.cancel();
  running_.erase(job);
  job->siblings.clear();
  job->may_be_there = false;
  job->record->conflictPolicy.reset();
  set_status(job, JobStatus::failed, Error{other_server});
}

/// Restarts a job that failed because the connection was lost, if there is a new connection.
void TransferQueue::go_on_if_cut_off(const SharedJob& job) {
  // begin_anew() clears cut_off through set_status(), so each loss of the connection restarts a
  // job only once.
  if (job->cut_off && surroundings_.is_connected(job->record->sessionId)) begin_anew(job);
}

/// Lets a stalled job go on once its host answers.
void TransferQueue::go_on_after_silence(const SharedJob& job) {
  // With most_stalls at 3, the first three stalls are each followed by another attempt, and the
  // fourth leaves the job failed.
  if (job->stalls == most_stalls) return;
  job->stalls += 1;
  job->cut_off = true;
  auto& session_id = job->record->sessionId;
  // silent_ makes sure that just one task probes a session, however many of its jobs have stalled.
  if (silent_.insert(session_id).second) surroundings_.spawn(wait_for_host(session_id));
}

// Sends the host a small request again and again, for up to 5 seconds each, on a strand of its
// own, as that of the stalled run may be blocked. If the connection is lost meanwhile, the jobs
// aren't restarted here; they keep cut_off, so that reconnected() can do it.
Task<> TransferQueue::wait_for_host(std::string session_id) {
  auto answers = [&](std::shared_ptr<Files> remote) {
    return rt::within(longest_probe, rt::on(file_strand(), remote->lstat("/")));
  };
  while (!closed_.cancelled() && surroundings_.is_connected(session_id)) {
    auto remote = surroundings_.files_of(session_id, false);
    auto answer = remote ? co_await closed_.run(answers(remote)) : std::nullopt;
    if (!remote || (answer && *answer)) break;
  }
  // Without this, the next stall of the session would find the entry and start no new probe.
  silent_.erase(session_id);
  auto session = sessions_.find(session_id);
  if (session == sessions_.end()) co_return;
  for (auto& [place, job] : session->second.all) go_on_if_cut_off(job);
  start_jobs();
}

void TransferQueue::close() {
  closed_.cancel();
  // running_ holds just the jobs that have a run, so the pointer can't be null here; start(),
  // ended() and leave_to_user() change both together. As the runs are detached, carry_out()
  // reports nothing more.
  for (auto& job : std::exchange(running_, {})) std::exchange(job->run, nullptr)->cancel.cancel();
  // Wakes forget_session(), which then finds running_ empty and can end.
  run_ended_.notify_all();
  jobs_.clear();
  sessions_.clear();
  batches_.clear();
}

// Choosing the next job

void TransferQueue::start_jobs() {
  // start() takes each job out of `queued`, whether it runs or fails at once. The inner loop
  // depends on this to come to an end.
  for (Slot& slot : slots_)
    while (auto job = next_for(slot)) start(job, slot);
}

/// Returns the next job that a slot may start now, or null.
TransferQueue::SharedJob TransferQueue::next_for(const Slot& slot) {
  // An empty slot goes to the session whose turn it is. A slot in use can only take more small
  // files of the session that it already serves.
  std::string session_id = slot.files == 0 ? next_session() : slot.session_id;
  auto session = sessions_.find(session_id);
  if (session == sessions_.end() || session->second.queued.empty()) return nullptr;
  // Only the first job in the queue is considered, so a large file at the front isn't overtaken by
  // small ones behind it.
  auto& job = session->second.queued.begin()->second;
  if (job->run && job->run->cancel.cancelled()) return nullptr;  // its last run hasn't ended yet
  if (slot.files == 0) return job;
  // Files share a slot while their sizes add up to no more than small_file. A larger one therefore
  // begins in an empty slot, and nothing joins it there.
  auto size = job->record->totalBytes;
  bool fits = size && slot.files < most_small_files && slot.bytes + *size <= small_file;
  return fits && !others_wait(session_id) ? job : nullptr;
}

/// Returns the session whose job a free slot takes: the one with the fewest slots, and among those the one
/// whose job was added first.
std::string TransferQueue::next_session() const {
  // Ranks compare the number of slots first: a session with one slot and a job at place 3 has (1,
  // 3) and loses to one without a slot whose job is at place 900, with (0, 900).
  std::optional<std::pair<size_t, uint64_t>> best;
  std::string next;
  for (auto& [id, session] : sessions_) {
    if (session.queued.empty()) continue;
    auto busy = size_t(
        std::ranges::count_if(slots_, [&](auto& slot) { return slot.files > 0 && slot.session_id == id; }));
    std::pair rank(busy, session.queued.begin()->first);
    if (best && rank >= *best) continue;
    best = rank;
    next = id;
  }
  return next;
}

/// Whether another session has queued jobs but no slot.
bool TransferQueue::others_wait(const std::string& session_id) const {
  // As long as this is true, next_for() adds no more small files to slots in use. These run empty,
  // and the waiting session gets one.
  return std::ranges::any_of(sessions_, [&](auto& entry) {
    auto& [id, session] = entry;
    return id != session_id && !session.queued.empty() &&
           std::ranges::none_of(slots_, [&](auto& slot) { return slot.files > 0 && slot.session_id == id; });
  });
}

// One run

void TransferQueue::start(const SharedJob& job, Slot& slot) {
  // Comes before the slot is charged, as a job that fails here has no run that would give the slot
  // back.
  if (job->file.as_root && !surroundings_.files_of(job->record->sessionId, true))
    return set_status(job, JobStatus::failed, Error{needs_root});
  // The run remembers this number, so that leave_slot() subtracts exactly what was added, even if
  // totalBytes has changed since.
  uint64_t bytes = job->record->totalBytes.value_or(small_file);
  slot.session_id = job->record->sessionId;
  slot.files += 1;
  slot.bytes += bytes;
  // The transfer and its carry_out() still exist and only wait, so they get the new slot and
  // nothing is started a second time.
  if (auto& run = job->run) {  // it was paused
    run->slot = &slot;
    run->bytes = bytes;
    run->progress->is_paused = false;
    return set_status(job, JobStatus::running);
  }
  job->run = std::make_shared<Run>(surroundings_.back_end, slot, bytes);
  job->run->progress->may_be_there = job->may_be_there;
  running_.insert(job);
  set_status(job, JobStatus::running);
  surroundings_.spawn(carry_out(job, job->run));
  // One watcher serves all runs. The job must be in running_ before, as watch() ends when it finds
  // nothing there.
  if (!std::exchange(watching_, true)) surroundings_.spawn(watch());
}

Task<> TransferQueue::carry_out(SharedJob job, std::shared_ptr<Run> run) {
  // Lets the caller finish first: a job must not end while start() is still at work.
  co_await rt::asio::post(surroundings_.back_end, rt::asio::use_awaitable);
  // Kept outside the task, so that a job that completes just as it is cancelled counts as completed.
  auto outcome = std::make_shared<std::optional<TransferOutcome>>();
  // Everything comes in as a parameter, which lives in the coroutine itself; captures would be
  // gone together with this lambda, while a blocked transfer may go on longer.
  auto keep = [](Transfer transfer, auto progress, auto outcome) -> Task<> {
    outcome->emplace(co_await run_transfer(std::move(transfer), progress));
  };
  auto remote = surroundings_.files_of(job->record->sessionId, job->file.as_root);
  auto strand = run->strand;
  if (remote && job->file.is_folder)
    *outcome = co_await copy_folder(job, run, remote);
  else if (remote)
    co_await run->cancel.run(
        rt::on(strand, run->work.track(keep(next_run(*job, remote), run->progress, outcome))));
  else
    outcome->emplace(SftpError(SftpError::Kind::not_found, session_gone));
  // A host answers requests in order: after this one, it has also removed the temporary file of a cancelled
  // upload.
  if (!*outcome && job->record->direction == TransferDirection::upload)
    co_await rt::within(last_moment, rt::on(strand, remote->lstat("/")));
  remote.reset();

  // The file is done, so others can have the slot while the disk is flushed below. is_last() also
  // counts only running jobs that hold a slot.
  leave_slot(*run);
  auto& record = *job->record;
  bool downloads = record.direction == TransferDirection::download;
  auto* copied = *outcome && job->run == run ? std::get_if<Copied>(&**outcome) : nullptr;
  // The target may have got another name than was asked for. The record must have it before
  // flush_downloads() and the events read the path from there.
  if (copied) (downloads ? record.localPath : record.remotePath).bytes = copied->target;
  if (copied && downloads && !job->file.is_folder) unflushed_.push_back(job);
  if (!*outcome && job->run == run) ended(job, std::nullopt);  // who cancels needn't wait for the disk
  // Others may end meanwhile, and the user may pause this one and resume it.
  auto is_with_it = [&](auto& other) { return are_together(*other->record, record); };
  // Of three downloads A, B and C into one folder, A and B are reported as completed while others
  // remain, and C, the last, flushes all three before it is reported. The condition is checked
  // again after each flush, since more files may have been finished or queued by then.
  while (downloads && is_last(*job) && std::ranges::any_of(unflushed_, is_with_it))
    co_await flush_downloads(*job, *run);
  // A job that was paused and resumed during the flush has been given a slot again, which must be
  // returned too. Otherwise this does nothing.
  leave_slot(*run);
  // The run is no longer the job's if something else has already ended it: the cancellation above,
  // a failed flush, look_at() or close().
  if (job->run == run) ended(job, std::move(*outcome));
  start_jobs();
}

/// Whether no other file of the same copy is being transferred, or will be.
bool TransferQueue::is_last(const Job& job) const {
  // A paused file has no slot and doesn't count, as it might hold up the flush forever. It is
  // flushed when it has been resumed and has ended.
  auto is_other = [&](auto& other) {
    return other.get() != &job && are_together(*other->record, *job.record);
  };
  auto session = sessions_.find(job.record->sessionId);
  return std::ranges::none_of(running_, [&](auto& other) { return other->run->slot && is_other(other); }) &&
         (session == sessions_.end() ||
          std::ranges::none_of(session->second.queued | std::views::values, is_other));
}

/// Waits until the disks have the downloads of the same copy. Those that a disk can't store have failed after
/// all.
Task<> TransferQueue::flush_downloads(const Job& last, Run& run) {
  std::map<std::shared_ptr<Files>, std::vector<SharedJob>> written;
  // Taking the jobs out before the first wait prevents another run that ends meanwhile from
  // flushing them again.
  std::erase_if(unflushed_, [&](auto& job) {
    bool is_with_it = are_together(*job->record, *last.record);
    if (is_with_it) written[job->file.local ? job->file.local : local_].push_back(job);
    return is_with_it;
  });
  run.progress->is_silent = true;
  start_jobs();  // others needn't wait
  for (auto& [files, jobs] : written) {
    std::vector<std::string> paths;
    for (auto& job : jobs) paths.push_back(job->record->localPath.bytes);
    auto flush = run.work.track(files->flush(std::move(paths)));
    if (run.cancel.cancelled()) run.work.abandon();
    auto flushed = co_await rt::on(file_strand(), std::move(flush));
    if (flushed) continue;
    SftpError error(flushed.error());
    log.error("[SFTP] execute_job_download: Failed to flush: {}", error.message);
    // The job that waits for the flush still has its run and is ended here. Earlier ones were
    // already reported as completed and now turn into failures. Those that were cleared from the
    // list get no new status, as set_status() requires a job of the queue.
    for (auto& job : jobs) {
      if (job->run)
        ended(job, error);
      else if (jobs_.contains(job->record->jobId))
        set_status(job, JobStatus::failed, Error(error));
      // The system may still show the whole file, so a retry must write it again.
      job->record->conflictPolicy = ConflictPolicy::overwrite;
      // Must come after ended(), which copies this flag from the run.
      job->may_be_there = false;
    }
  }
}

/// Retries a folder that couldn't be read: queues its files as a batch of their own.
Task<std::optional<TransferOutcome>> TransferQueue::copy_folder(SharedJob job, std::shared_ptr<Run> run,
                                                                std::shared_ptr<Files> remote) {
  auto& record = *job->record;
  FolderToCopy to_copy{.session_id = record.sessionId,
                       .direction = record.direction,
                       .local_path = job->file.local_path,
                       .remote_path = job->file.remote_path,
                       .parts_may_fail = true,
                       .local = job->file.local,
                       .is_part = true};
  run->progress->is_silent = true;
  auto folder = co_await run->cancel.run(
      rt::on(run->strand, run->work.track(prepare_folder(remote, std::move(to_copy)))));
  if (!folder || job->run != run) co_return std::nullopt;
  if (!*folder) co_return std::move(folder->error());
  // The files found in the folder need the same access as the folder job itself.
  for (auto& file : (*folder)->files) file.as_root = job->file.as_root;
  // The folder job completes only after its files have been queued; from then on they are
  // independent jobs in their own batch.
  co_await add(std::move((*folder)->batch), std::move((*folder)->files));
  auto& target = record.direction == TransferDirection::upload ? record.remotePath : record.localPath;
  co_return Copied{target.bytes};
}

Transfer TransferQueue::next_run(Job& job, const std::shared_ptr<Files>& remote) const {
  auto& record = *job.record;
  auto local = job.file.local ? job.file.local : local_;
  bool uploads = record.direction == TransferDirection::upload;
  auto &source = uploads ? record.localPath : record.remotePath,
       &target = uploads ? record.remotePath : record.localPath;
  // Copied before the new name is added: the first run gets no leftovers and uses name 1, the
  // second gets name 1 as a leftover and uses name 2. So a later run can deal with the temporary
  // files of those before it.
  auto leftovers = job.siblings;
  // What was known when the job was added is used only once. A job that is queued again after a
  // conflict doesn't pass through begin_anew(), so it must be ruled out here.
  bool is_first = leftovers.empty();
  job.siblings.push_back(sibling_of(target.bytes));
  return {.from = uploads ? local : remote,
          .to = uploads ? remote : local,
          .direction = record.direction,
          .source = source.bytes,
          .target = target.bytes,
          .policy = record.conflictPolicy,
          .source_attributes = is_first ? job.file.source : std::nullopt,
          .target_is_new = is_first && job.file.target_is_new,
          .leftovers = std::move(leftovers),
          .sibling = job.siblings.back(),
          .is_alone = is_last(job),
          .may_restore_folder = job.file.is_retried};
}

/// Looks for temporary files of a killed program beside a file that was just transferred.
void TransferQueue::tidy_beside(const Job& job) {
  if (job.file.target_is_new) return;  // in a new folder
  auto& record = *job.record;
  if (record.direction == TransferDirection::download)
    leftovers_.look_beside(record.localPath.bytes, "", local_);
  else
    leftovers_.look_beside(record.remotePath.bytes, record.sessionId,
                           surroundings_.files_of(record.sessionId, job.file.as_root));
}

void TransferQueue::leave_slot(Run& run) {
  // Makes repeated calls harmless: pause() or look_at() may have freed the slot before carry_out()
  // does. Starting other jobs is left to the callers.
  if (!run.slot) return;
  run.slot->files -= 1;
  run.slot->bytes -= run.bytes;
  run.slot = nullptr;
}

// Requires that the job still has its run, which callers check first. The progress is reported
// before the run is detached, as it is read from there.
void TransferQueue::ended(const SharedJob& job, std::optional<TransferOutcome> outcome) {
  tell_progress(job);
  auto run = std::exchange(job->run, nullptr);
  job->may_be_there = run->progress->may_be_there;
  // With overwriteIfNewer, the next run would leave a damaged file as it is.
  if (run->progress->is_in_place) job->record->conflictPolicy = ConflictPolicy::overwrite;
  running_.erase(job);
  run_ended_.notify_all();
  log.info("[SFTP Queue] Worker for job {} finished", job->record->jobId);
  auto& record = *job->record;
  bool has_stalled = outcome && std::holds_alternative<Stalled>(*outcome);
  // A stall becomes an ordinary error with a message, so that the branches below need no case of
  // their own for it. has_stalled remembers the difference for go_on_after_silence().
  if (has_stalled) {
    auto error = stalled(record.jobId, Clock::now() - run->last_sign);
    error.message += describe_damage(*run->progress);
    outcome = std::move(error);
  }
  // The user may have paused the job, and perhaps resumed or cancelled it since.
  bool still_wanted = record.status == JobStatus::running;
  if (!outcome) {
    ended_by_cancelling(job, *run);
  } else if (auto* copied = std::get_if<Copied>(&*outcome)) {
    // A finished copy counts whatever the status is, even if the user has paused or cancelled the
    // job in the meantime. Conflicts and skipped files matter only to a job that is still running.
    ended_well(job, *copied);
  } else if (auto* error = std::get_if<SftpError>(&*outcome)) {
    ended_in_error(job, *run, *error);
    if (has_stalled && record.status == JobStatus::failed) go_on_after_silence(job);
  } else if (auto* met = std::get_if<InTheWay>(&*outcome); met && still_wanted) {
    ended_in_conflict(job, std::move(*met));
  } else if (still_wanted) {
    set_status(job, JobStatus::completed);
    log.info("[SFTP Queue] Job {} skipped (conflict policy)", record.jobId);
  }
  // `restored` is the length of the folder's path within the target: with 4 and "/a/b/c.txt", the
  // folder is "/a/b".
  if (size_t length = run->progress->restored; length && outcome && record.parentBatchId) {
    auto& target = record.direction == TransferDirection::upload ? record.remotePath : record.localPath;
    copy_again(target.bytes.substr(0, length), record);
  }
}

void TransferQueue::ended_by_cancelling(const SharedJob& job, const Run& run) {
  auto status = job->record->status;
  // Stopping while the target itself is being written leaves it damaged, so even a paused or
  // cancelled job is shown as failed. One that is queued again is spared, as ended() has set its
  // policy to overwrite and the next run replaces the file.
  if (run.progress->is_in_place && status != JobStatus::queued)
    set_status(job, JobStatus::failed, Error{"Stopped" + std::string(describe_damage(*run.progress))});
  else if (status == JobStatus::running)
    set_status(job, JobStatus::cancelled);
}

void TransferQueue::ended_well(const SharedJob& job, const Copied& copied) {
  auto& record = *job->record;
  bool uploads = record.direction == TransferDirection::upload;
  job->siblings.clear();
  set_status(job, JobStatus::completed, {}, &copied);
  tidy_beside(*job);
  log.info("[SFTP Queue] {} job {} completed ({} bytes)", uploads ? "Upload" : "Download", record.jobId,
           record.transferredBytes);
}

/// Copies again what had arrived in a folder, with the batch of a job, before someone deleted the folder.
void TransferQueue::copy_again(const std::string& folder, const TransferJob& job) {
  for (auto& [place, other] : sessions_[job.sessionId].all) {
    auto& record = *other->record;
    auto& target = record.direction == TransferDirection::upload ? record.remotePath : record.localPath;
    // Skipped files are completed too, but fewer bytes than their size were transferred, such as 0
    // of 500. An empty file with 0 of 0 counts as copied and is copied again.
    bool was_skipped = record.transferredBytes < record.totalBytes.value_or(0);
    if (record.status != JobStatus::completed || was_skipped) continue;
    if (other->file.is_folder || record.jobId == job.jobId) continue;
    // The added slash keeps "/a/bc/x" from being taken for a file in "/a/b".
    if (!are_together(record, job) || !target.bytes.starts_with(folder + "/")) continue;
    other->file.is_retried = true;
    begin_anew(other);
  }
}

void TransferQueue::ended_in_conflict(const SharedJob& job, InTheWay met) {
  auto& record = *job->record;
  // The user may have answered for the whole batch while this file was being checked.
  if (record.conflictPolicy.value_or(ConflictPolicy::ask) != ConflictPolicy::ask)
    return set_status(job, JobStatus::queued);
  set_status(job, JobStatus::conflict);
  // Has to follow set_status(), which clears the conflict.
  job->conflict = {record.jobId, std::move(met.source), std::move(met.target), record.parentBatchId};
  events_.conflict(*job->conflict);
}

void TransferQueue::ended_in_error(const SharedJob& job, const Run& run, const SftpError& error) {
  auto status = job->record->status;
  // The error of a job that is paused or finished is dropped. Resuming a paused one then starts a
  // new run, as the old one is gone.
  if (is_finished(status) || status == JobStatus::paused) return;
  if (error.kind == SftpError::Kind::invalid_input)
    log.warn("[SFTP Queue] Job {} failed during preflight: {}", job->record->jobId, error.message);
  set_status(job, JobStatus::failed, Error(error));
  // If there is already a new connection, the job restarts at once; otherwise cut_off stays set
  // until reconnected() comes across it.
  job->cut_off = run.is_cut_off || !surroundings_.is_connected(job->record->sessionId);
  go_on_if_cut_off(job);
}

// Progress

Task<> TransferQueue::watch() {
  while (!running_.empty()) {
    co_await rt::sleep_for(between_looks);
    // Goes through a copy, because look_at() may end a job and so remove it from running_.
    for (auto& job : std::vector(running_.begin(), running_.end())) look_at(job);
  }
  // Nothing is awaited between the last check of running_ and this, so no job can start in between
  // and be left without a watcher.
  watching_ = false;
}

void TransferQueue::tell_progress(const SharedJob& job) {
  uint64_t copied = job->run->progress->copied;
  if (copied == job->record->transferredBytes) return;
  job->record->transferredBytes = copied;
  events_.progress(job->record);
}

void TransferQueue::look_at(const SharedJob& job) {
  tell_progress(job);
  Run& run = *job->run;
  uint64_t signs = run.progress->signs_of_life;
  auto now = Clock::now();
  // What counts is that the number differs from that of the last look, not how far it has moved;
  // each change starts the period of silence anew.
  if (std::exchange(run.signs_of_life, signs) != signs) run.last_sign = now;
  // For silent operations the limit is ten times as long: with a standstill of 30 seconds allowed,
  // a flush may take 300.
  auto limit = surroundings_.longest_standstill * (run.progress->is_silent ? patience_with_silence : 1);
  if (now - run.last_sign < limit) return;

  run.cancel.cancel();
  // The old strand may be blocked forever by a disk that doesn't respond.
  if (run.slot) run.slot->strand = file_strand();
  run.work.abandon();
  run.thread.emplace(surroundings_.back_end);
  // Clears run.slot, so the slot must have its new strand before this.
  leave_slot(run);
  // Doesn't wait for carry_out(), which may be stuck with the disk. When that goes on, it finds
  // the run detached and leaves the job's new status alone.
  ended(job, Stalled());
  start_jobs();
}

}  // namespace vostel::sessions
