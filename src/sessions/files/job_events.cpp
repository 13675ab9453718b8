/*
 * Sends each change of a job at once as an event of its own, and also gathers the changed jobs in
 * a list that tell() sends as one event after a frame. status() and progress() do both, conflict()
 * only the first, changed() only the second.
 */
#include "sessions/files/job_events.h"

#include <unordered_set>

namespace vostel::sessions {
namespace {

constexpr std::chrono::milliseconds frame{16};

struct StatusChange {
  JobStatus status;
  std::optional<std::string> errorMessage;
};
BOOST_DESCRIBE_STRUCT(StatusChange, (), (status, errorMessage))

struct ProgressChange {
  uint64_t transferredBytes;
  std::optional<uint64_t> totalBytes;
};
BOOST_DESCRIBE_STRUCT(ProgressChange, (), (transferredBytes, totalBytes))

const bridge::EventOf<StatusChange> status_changed("sftp-job-status-");
const bridge::EventOf<ProgressChange> progressed("sftp-job-progress-");
const bridge::EventOf<TransferConflict> conflict_found("sftp-job-conflict-");
/// All jobs that changed within one frame, in their current state.
const bridge::EventOf<std::vector<TransferJob>> jobs_changed("sftp-jobs-changed");

}  // namespace

void JobEvents::status(const std::shared_ptr<const TransferJob>& job) {
  events_.emit(status_changed(job->jobId), {job->status, job->errorMessage});
  changed(job);
}

void JobEvents::progress(const std::shared_ptr<const TransferJob>& job) {
  events_.emit(progressed(job->jobId), {job->transferredBytes, job->totalBytes});
  changed(job);
}

void JobEvents::conflict(const TransferConflict& conflict) {
  events_.emit(conflict_found(conflict.jobId), conflict);
}

void JobEvents::changed(const std::shared_ptr<const TransferJob>& job) {
  // Only the first job in an empty list starts a tell(); later ones join the list that it is
  // waiting to send.
  if (changed_->empty()) rt::spawn(back_end_, tell(events_, changed_));
  changed_->push_back(job);
}

Task<> JobEvents::tell(const bridge::Events& events, std::shared_ptr<Changed> changed) {
  co_await rt::sleep_for(frame);
  std::vector<TransferJob> jobs;
  std::unordered_set<const TransferJob*> told;
  // Taking the list leaves it empty, so the next change starts a new frame. Changes to A, B and A
  // again send A and B once, copied only now, after the wait.
  for (auto& job : std::exchange(*changed, {}))
    if (told.insert(job.get()).second) jobs.push_back(*job);
  events.emit(jobs_changed(), jobs);
}

}  // namespace vostel::sessions
