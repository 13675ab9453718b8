#pragma once

#include <array>
#include <map>
#include <set>
#include <unordered_map>

#include "rt/file_threads.h"
#include "rt/race.h"
#include "sessions/files/job_events.h"
#include "sessions/files/local_files.h"
#include "sessions/files/transfer.h"
#include "sessions/files/transfer_leftovers.h"

namespace vostel::sessions {

/// A file to copy, with what is already known about both sides.
struct QueuedFile {
  std::string local_path, remote_path;
  std::optional<Attributes> source = {};  ///< from a listing, to save a request
  bool target_is_new = false;             ///< the target folder was just created
  std::shared_ptr<Files> local = {};      ///< how to access this computer's files; null for the default
  std::optional<Error> unsuitable = {};   ///< why it can't be copied; the job fails with this error
  bool is_folder = false;                 ///< a folder that couldn't be read; a retry transfers it as a batch
  bool as_root = false;                   ///< with root's view of the host, not the signed-in user's
  bool is_retried = false;                ///< by the user, or since its folder was deleted
};

/// Why transfers fail after their session has reconnected, until the user retries them.
inline constexpr const char* other_server = "The host's address, user or key has changed";

/// The transfers of all file sessions: each file is a job that can be paused, cancelled and retried, and a
/// folder is a batch of them. Nothing of it is stored. Used on the back end's thread.
///
/// The jobs of a session start in the order in which they were added. There are two slots; a session gets
/// both only while no other session waits. A slot transfers one large file, or up to 256 small ones at once
/// with 2 MiB in total.
///
/// Events: "sftp-job-status-ID", "sftp-job-progress-ID" and "sftp-job-conflict-ID" for each job, and one
/// "sftp-jobs-changed" per frame for all jobs that changed.
class TransferQueue {
 public:
  struct Surroundings {
    rt::Executor back_end;
    const bridge::Events& events;
    /// Starts a task and keeps the queue alive until it has ended.
    std::function<void(Task<>)> spawn;
    /// Returns a session's files as root or as the signed-in user sees them. Null if there is no such
    /// session, or if it doesn't show root's view now.
    std::function<std::shared_ptr<Files>(const std::string& session_id, bool as_root)> files_of;
    /// Whether a session is still connected to its host.
    std::function<bool(const std::string& session_id)> is_connected;
    std::chrono::steady_clock::duration longest_standstill = std::chrono::seconds(60);
  };
  explicit TransferQueue(Surroundings surroundings);

  /// Called with each new status of an upload, and with what the host has now once it has completed. One that
  /// completes without that was skipped. What it uses must outlive the queue.
  using UploadChanged = std::function<void(const TransferJob&, const Copied*)>;
  void watch_uploads(UploadChanged changed) { upload_changed_ = std::move(changed); }

  /// Queues one file and returns the job's id.
  std::string add(std::string session_id, TransferDirection direction, QueuedFile file,
                  std::optional<ConflictPolicy> policy = {}, std::optional<std::string> batch_id = {});
  /// Queues the files of a folder. With many files, lets other tasks run in between.
  Task<> add(TransferBatch batch, std::vector<QueuedFile> files);

  // These change nothing, and don't fail, if the job's status doesn't allow the step. An unknown id is an
  // error. With the id of a batch, they act on all of its jobs that allow the step, also on those that are
  // still being added.
  SftpResult<void> pause(const std::string& id);
  SftpResult<void> resume(const std::string& id);  ///< after a conflict: overwrites the target
  SftpResult<void> cancel(const std::string& id);
  /// Fails while the job's last run hasn't ended. Uses root's view if the session shows it now.
  SftpResult<void> retry(const std::string& id);
  SftpResult<void> resolve(const std::string& job_id, ConflictPolicy policy);
  /// Applies the policy to a job's conflict, and to all others that its batch has or may still meet.
  SftpResult<void> resolve_batch(const std::string& job_id, ConflictPolicy policy);

  std::optional<TransferConflict> conflict(const std::string& job_id) const;
  std::vector<TransferJob> jobs(const std::string& session_id) const;
  std::vector<TransferBatch> batches(const std::string& session_id) const;
  size_t unfinished() const;
  /// Whether a session has jobs that aren't finished.
  bool is_busy(const std::string& session_id) const;
  void clear_finished(const std::string& session_id);

  /// Ends all jobs of a session that is being closed, and forgets them. Waits briefly, so that running ones
  /// can still use its files to remove their temporary ones.
  Task<> end_session(std::string session_id);

  /// Restarts the jobs of a session that failed because its connection was lost. Jobs of root fail until the
  /// session shows root's view and they are retried. On another server, all fail until they are retried.
  void reconnected(const std::string& session_id, bool to_same_server);

  /// Cancels and forgets all jobs. Running ones still remove their temporary files on the hosts.
  void close();

 private:
  struct Slot {
    rt::Executor strand = file_strand();
    std::string session_id;
    size_t files = 0;
    uint64_t bytes = 0;
  };
  /// One attempt to carry out a job.
  struct Run {
    Run(const rt::Executor& back_end, Slot& slot, uint64_t bytes)
        : strand(slot.strand), cancel(back_end), work(back_end), slot(&slot), bytes(bytes) {}
    bool is_cut_off = false;  ///< its session has another connection by now
    rt::Executor strand;
    rt::Cancel cancel;
    rt::Abandonable work;  ///< abandoned once it has stalled
    std::shared_ptr<Progress> progress = std::make_shared<Progress>();
    Slot* slot;      ///< null while it's paused, and once it has ended
    uint64_t bytes;  ///< its share of the slot
    uint64_t signs_of_life = 0;
    std::chrono::steady_clock::time_point last_sign = std::chrono::steady_clock::now();
    std::optional<rt::FileWork> thread;  ///< set once it has stalled
  };
  struct Job {
    std::shared_ptr<TransferJob> record;
    QueuedFile file;
    uint64_t place;  ///< its position among all jobs
    std::optional<TransferConflict> conflict;
    std::vector<std::string> siblings;  ///< temporary files of its runs; a lost connection may leave some
    std::shared_ptr<Run> run;           ///< null unless it is running
    bool cut_off = false;               ///< it failed because the connection was lost, or the host silent
    int stalls = 0;
    bool may_be_there = false;  ///< see Progress
  };
  using SharedJob = std::shared_ptr<Job>;
  struct SessionJobs {
    std::map<uint64_t, SharedJob> all, queued;  ///< by their places
  };
  struct Batch {
    TransferBatch record;
    bool is_growing = true;  ///< further jobs are still to be added, with this status and policy:
    JobStatus next_status = JobStatus::queued;
    std::optional<ConflictPolicy> next_policy = {};
  };

  SharedJob make_job(std::string session_id, TransferDirection direction, QueuedFile file);
  void enqueue(const SharedJob& job);
  SftpResult<SharedJob> find(const std::string& job_id) const;
  void set_status(const SharedJob& job, JobStatus status, std::optional<Error> error = {},
                  const Copied* copied = nullptr);
  void resolve(const SharedJob& job, ConflictPolicy policy);
  Batch* find_batch(const std::string& batch_id);
  std::vector<SharedJob> jobs_of_batch(const TransferBatch& batch) const;
  SftpResult<void> take_step(const std::string& id, std::string_view name, bool (*allows)(JobStatus),
                             JobStatus leads_to, const std::function<void(const SharedJob&)>& act);
  Task<> forget_session(std::string session_id);
  void begin_anew(const SharedJob& job);
  void leave_to_user(const SharedJob& job);
  void go_on_if_cut_off(const SharedJob& job);
  void go_on_after_silence(const SharedJob& job);
  Task<> wait_for_host(std::string session_id);

  void start_jobs();
  SharedJob next_for(const Slot& slot);
  std::string next_session() const;
  bool others_wait(const std::string& session_id) const;
  void start(const SharedJob& job, Slot& slot);
  Task<> carry_out(SharedJob job, std::shared_ptr<Run> run);
  Task<std::optional<TransferOutcome>> copy_folder(SharedJob job, std::shared_ptr<Run> run,
                                                   std::shared_ptr<Files> remote);
  Transfer next_run(Job& job, const std::shared_ptr<Files>& remote) const;
  void leave_slot(Run& run);
  bool is_last(const Job& job) const;
  Task<> flush_downloads(const Job& last, Run& run);
  void tidy_beside(const Job& job);

  void ended(const SharedJob& job, std::optional<TransferOutcome> outcome);
  void ended_by_cancelling(const SharedJob& job, const Run& run);
  void ended_well(const SharedJob& job, const Copied& copied);
  void copy_again(const std::string& folder, const TransferJob& job);
  void ended_in_conflict(const SharedJob& job, InTheWay met);
  void ended_in_error(const SharedJob& job, const Run& run, const SftpError& error);

  Task<> watch();
  void look_at(const SharedJob& job);
  void tell_progress(const SharedJob& job);

  Surroundings surroundings_;
  UploadChanged upload_changed_ = [](auto&, auto*) {};
  JobEvents events_;
  std::shared_ptr<Files> local_ = std::make_shared<LocalFiles>();
  std::unordered_map<std::string, SharedJob> jobs_;
  std::map<std::string, SessionJobs> sessions_;
  std::vector<Batch> batches_;
  Leftovers leftovers_;
  std::array<Slot, 2> slots_;
  std::set<SharedJob> running_;
  std::vector<SharedJob> unflushed_;  ///< downloads that this computer's disks may not have yet
  uint64_t next_place_ = 0;
  bool watching_ = false;
  rt::Signal run_ended_;
  std::set<std::string> silent_;  ///< sessions whose hosts must answer before their stalled jobs go on
  rt::Cancel closed_;
};

}  // namespace vostel::sessions
