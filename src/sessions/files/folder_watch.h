#pragma once

#include <boost/asio/posix/stream_descriptor.hpp>

#include "base/file.h"
#include "rt/task.h"

namespace vostel::sessions {

/// Watches a local folder for files that are written or moved there, and for its own end.
class FolderWatch {
 public:
  static Result<FolderWatch> begin(const rt::Executor& executor, const fs::path& folder);

  /// Waits for the next change since the last call.
  Task<> changed();

 private:
  explicit FolderWatch(rt::asio::posix::stream_descriptor events) : events_(std::move(events)) {}
  rt::asio::posix::stream_descriptor events_;
};

}  // namespace vostel::sessions
