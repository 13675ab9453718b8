#pragma once

#include <vector>

#include "sessions/files/sftp_error.h"

namespace vostel::sessions {

/// Ends when all have ended. They run on this task's executor, and a cancellation reaches them all.
Task<> all_of(std::vector<Task<>> tasks);
/// Makes a task that gives something one of these.
template <class T>
Task<> into(T& place, Task<T> task) {
  place = co_await std::move(task);
}

/// Does `work` for each item, several at once and begun in their order, so that a distant host is asked many
/// things in the time of one. After a failure nothing more is begun, and the first one comes back.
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
