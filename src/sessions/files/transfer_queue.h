#pragma once

#include <array>
#include <map>
#include <set>
#include <unordered_map>

#include "rt/race.h"
#include "sessions/files/job_events.h"
#include "sessions/files/local_files.h"
#include "sessions/files/transfer.h"
#include "sessions/files/transfer_leftovers.h"

namespace vostel::sessions {

/// A file to copy, with what is already known of both sides.
struct QueuedFile {
  std::string local_path, remote_path;
  std::optional<Attributes> source = {};       ///< what a listing told of the file; saves a question
  bool target_is_new = false;                  ///< the folder that it goes to was just made
  std::shared_ptr<Files> local = {};           ///< this computer's files, if not all may be used
  std::optional<std::string> unsuitable = {};  ///< why it can't be copied: the job shows that, and has failed
  bool is_folder = false;  ///< that couldn't be read; tried again, it becomes a transfer of its own
};

/// The transfers of all file sessions: each file is a job that can be paused, cancelled and retried, and a
/// folder is a batch of them. Nothing of it is stored. Used on the back end's thread.
///
/// Jobs of one session start in the order in which they came. Two slots carry them; a session has both only
/// while no other one waits. One large file fills a slot, or up to 256 small ones at once, 2 MiB together.
///
/// Pages hear of each job by "sftp-job-status-ID", "sftp-job-progress-ID" and "sftp-job-conflict-ID", and of
/// all that changed within a frame by one "sftp-jobs-changed".
class TransferQueue {
 public:
  struct Surroundings {
    rt::Executor back_end;
    const desk::Events& events;
    /// Starts a task that keeps the queue alive.
    std::function<void(Task<>)> spawn;
    /// The files of a session as they are to be used now; null when there is no such session.
    FilesOf files_of;
    /// Whether a session's line to its host still stands.
    std::function<bool(const std::string& session_id)> is_connected;
    std::chrono::steady_clock::duration longest_standstill = std::chrono::seconds(60);
  };
  explicit TransferQueue(Surroundings surroundings);

  /// Called when a file has arrived on its host, with the checksum of what that has now. For one that lives
  /// as long as the queue.
  using Uploaded = std::function<void(const TransferJob&, const crypto::Digest& content)>;
  void watch_uploads(Uploaded uploaded) { uploaded_ = std::move(uploaded); }

  /// Queues one file and gives the job's id.
  std::string add(std::string session_id, TransferDirection direction, QueuedFile file,
                  std::optional<ConflictPolicy> policy = {}, std::optional<std::string> batch_id = {});
  /// Queues the files of a folder, with pauses for others when they are many.
  Task<> add(TransferBatch batch, std::vector<QueuedFile> files);

  // A job that can't take the step stays as it is, which is no error. An unknown one is. With the id of a
  // batch these do the same for all of its jobs that can take the step.
  SftpResult<void> pause(const std::string& id);
  SftpResult<void> resume(const std::string& id);  ///< one job from a conflict: overwrites
  SftpResult<void> cancel(const std::string& id);
  SftpResult<void> retry(const std::string& id);  ///< fails while a job's last run still goes on
  SftpResult<void> resolve(const std::string& job_id, ConflictPolicy policy);
  /// The same for a job and all of its batch that wait for an answer or may need one yet.
  SftpResult<void> resolve_batch(const std::string& job_id, ConflictPolicy policy);

  std::optional<TransferConflict> conflict(const std::string& job_id) const;
  std::vector<TransferJob> jobs(const std::string& session_id) const;
  std::vector<TransferBatch> batches(const std::string& session_id) const;
  size_t unfinished() const;
  /// Whether a session has jobs that aren't finished.
  bool is_busy(const std::string& session_id) const;
  void clear_finished(const std::string& session_id);

  /// For a session that ends: all of its jobs end with it. Gives those that run a moment in which they can
  /// still use its files, to clear away what they have begun.
  Task<> end_session(std::string session_id);

  /// For a session that takes the place of a lost one: all jobs go over to it, and those that failed with the
  /// line begin anew.
  void take_over(const std::string& lost_session, const std::string& session_id);

  /// Forgets everything and ends what runs, which still clears up on its hosts.
  void close();

 private:
  struct Slot {
    rt::Executor strand = file_strand();
    std::string session_id;
    size_t files = 0;
    uint64_t bytes = 0;
  };
  /// One time that a job is carried out.
  struct Run {
    Run(const rt::Executor& back_end, Slot& slot, uint64_t bytes)
        : session_id(slot.session_id), cancel(back_end), slot(&slot), bytes(bytes) {}
    std::string session_id;  ///< whose files it works with
    rt::Cancel cancel;
    std::shared_ptr<Progress> progress = std::make_shared<Progress>();
    Slot* slot;      ///< null once it doesn't count there any more
    uint64_t bytes;  ///< that it counts for
    uint64_t signs_of_life = 0;
    std::chrono::steady_clock::time_point last_sign = std::chrono::steady_clock::now();
  };
  struct Job {
    std::shared_ptr<TransferJob> record;
    QueuedFile file;
    uint64_t place;  ///< in the order of all jobs
    std::optional<TransferConflict> conflict;
    std::vector<std::string> siblings;  ///< what its runs wrote to: a lost line may have left them behind
    std::shared_ptr<Run> run;           ///< null while none is under way
    bool cut_off = false;               ///< it failed because the line was lost
    bool folder_was_made = false;       ///< for it: nobody can have left anything there
    bool may_be_there = false;          ///< see Progress
  };
  using SharedJob = std::shared_ptr<Job>;
  struct SessionJobs {
    std::map<uint64_t, SharedJob> all, queued;  ///< by their places
  };

  SharedJob make_job(std::string session_id, TransferDirection direction, QueuedFile file);
  void enqueue(const SharedJob& job);
  SftpResult<SharedJob> find(const std::string& job_id) const;
  void set_status(const SharedJob& job, JobStatus status, std::optional<std::string> error = {});
  void resolve(const SharedJob& job, ConflictPolicy policy);
  std::vector<SharedJob> jobs_of_batch(const std::string& batch_id) const;
  SftpResult<void> take_step(const std::string& id, std::string_view name, bool (*allows)(JobStatus),
                             const std::function<void(const SharedJob&)>& act);
  void begin_anew(const SharedJob& job);
  void go_on_if_cut_off(const SharedJob& job);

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
  void tidy_beside(const Job& job);
  void ended(const SharedJob& job, std::optional<TransferOutcome> outcome);

  Task<> watch();
  void look_at(const SharedJob& job);
  void tell_progress(const SharedJob& job);

  Surroundings surroundings_;
  Uploaded uploaded_ = [](auto&, auto&) {};
  JobEvents events_;
  std::shared_ptr<Files> local_ = std::make_shared<LocalFiles>();
  std::unordered_map<std::string, SharedJob> jobs_;
  std::map<std::string, SessionJobs> sessions_;
  std::vector<TransferBatch> batches_;
  Leftovers leftovers_;
  std::array<Slot, 2> slots_;
  std::set<SharedJob> running_;
  uint64_t next_place_ = 0;
  bool watching_ = false;
  rt::Signal run_ended_;
};

}  // namespace vostel::sessions
