#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>

#include "rt/task.h"

namespace vostel::platform {

/// Detects that the network has changed, or that the computer has woken from sleep. Open connections may then
/// be dead without any error, and unreachable hosts may be reachable again.
class NetworkWatch {
 public:
  explicit NetworkWatch(const rt::Executor& executor);

  /// Waits for the next change. Returns at once if there was one since the last call.
  Task<> changed();

 private:
  void watch_clock();

  rt::asio::posix::stream_descriptor addresses_;  ///< reports changes of links, addresses and routes
  rt::asio::posix::stream_descriptor clock_;      ///< reports that the clock has jumped, as after sleep
};

}  // namespace vostel::platform
