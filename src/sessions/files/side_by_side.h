#pragma once

#include <vector>

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// Runs all tasks on this task's executor and waits for them. Cancelling it cancels them all.
Task<> all_of(std::vector<Task<>> tasks);
/// Runs a task and stores its result in `place`.
template <class T>
Task<> into(T& place, Task<T> task) {
  place = co_await std::move(task);
}

/// Runs `work` for each item, several at once and started in order, so that many requests to a host take the
/// time of one. Starts nothing more after a failure, and returns the first one.
template <class Items, class Work>
Task<SftpResult<void>> side_by_side(Items& items, size_t most_at_once, Work work) {
  auto next = std::begin(items);
  SftpResult<void> done;
  auto worker = [&]() -> Task<> {
    while (done && next != std::end(items)) {
      auto result = co_await work(*next++);
      if (!result && done) done = std::unexpected(std::move(result.error()));
    }
  };
  std::vector<Task<>> workers;
  for (size_t count = std::min(most_at_once, std::size(items)); count > 0; --count)
    workers.push_back(worker());
  co_await all_of(std::move(workers));
  co_return done;
}

}  // namespace vostel::sessions
