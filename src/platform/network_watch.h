#pragma once

#include "rt/race.h"

namespace vostel::platform {

/// Detects that the network has changed, or that the computer has woken from sleep. Open connections may then
/// be dead without any error, and unreachable hosts may be reachable again. All tasks that use it must run on
/// its executor.
class NetworkWatch {
 public:
  explicit NetworkWatch(const rt::Executor& executor);
  ~NetworkWatch() { ended_.cancel(); }
  NetworkWatch(const NetworkWatch&) = delete;

  /// Waits for the next change.
  Task<> changed() const { return changed_->wait(); }

 private:
  std::shared_ptr<rt::Signal> changed_;
  rt::Cancel ended_;
};

}  // namespace vostel::platform
