#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>

#include "rt/task.h"

namespace vostel::platform {

/// Notices that the network has become another, or that the machine has slept: what was connected may be dead
/// without knowing it, and what couldn't be reached may be there again.
class NetworkWatch {
 public:
  explicit NetworkWatch(const rt::Executor& executor);

  /// Waits for the next change. Those that come while nobody waits count, too.
  Task<> changed();

 private:
  void watch_clock();

  rt::asio::posix::stream_descriptor addresses_;  ///< tells of links, addresses and routes
  rt::asio::posix::stream_descriptor clock_;      ///< tells that time has jumped, as it does after a sleep
};

}  // namespace vostel::platform
