#pragma once

#include <memory>
#include <vector>

#include "desk/events.h"
#include "rt/task.h"
#include "sessions/files/transfer_records.h"

namespace vostel::sessions {

/// Tells pages what becomes of transfers: each change by an event of its own, named after the job, and all
/// that changed within a frame by one "sftp-jobs-changed", which brings the jobs as they are now.
class JobEvents {
 public:
  JobEvents(rt::Executor back_end, const desk::Events& events)
      : back_end_(std::move(back_end)), events_(events) {}

  void status(const std::shared_ptr<const TransferJob>& job);
  void progress(const std::shared_ptr<const TransferJob>& job);
  void conflict(const TransferConflict& conflict);
  /// For what has no event of its own: it is there now, or belongs to another session.
  void changed(const std::shared_ptr<const TransferJob>& job);

 private:
  using Changed = std::vector<std::shared_ptr<const TransferJob>>;

  static Task<> tell(const desk::Events& events, std::shared_ptr<Changed> changed);

  rt::Executor back_end_;
  const desk::Events& events_;
  std::shared_ptr<Changed> changed_ = std::make_shared<Changed>();  ///< that pages haven't been told of yet
};

}  // namespace vostel::sessions
