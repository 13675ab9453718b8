#pragma once

#include <memory>
#include <vector>

#include "bridge/events.h"
#include "rt/task.h"
#include "sessions/files/transfer_records.h"

namespace vostel::sessions {

/// Sends pages the changes of transfers. Each change has its own event, named after the job. In addition, one
/// "sftp-jobs-changed" per frame has the current state of all jobs that changed.
class JobEvents {
 public:
  JobEvents(rt::Executor back_end, const bridge::Events& events)
      : back_end_(std::move(back_end)), events_(events) {}

  void status(const std::shared_ptr<const TransferJob>& job);
  void progress(const std::shared_ptr<const TransferJob>& job);
  void conflict(const TransferConflict& conflict);
  /// For changes without an event of their own: the job is new, or has moved to another session.
  void changed(const std::shared_ptr<const TransferJob>& job);

 private:
  using Changed = std::vector<std::shared_ptr<const TransferJob>>;

  static Task<> tell(const bridge::Events& events, std::shared_ptr<Changed> changed);

  rt::Executor back_end_;
  const bridge::Events& events_;
  std::shared_ptr<Changed> changed_ = std::make_shared<Changed>();  ///< not yet sent to pages
};

}  // namespace vostel::sessions
