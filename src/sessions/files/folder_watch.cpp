/*
 * Turns inotify into one awaitable signal: begin() hands a non-blocking descriptor to Asio, and
 * changed() waits until it is readable, then empties it.
 */
#include "sessions/files/folder_watch.h"

#include <sys/inotify.h>

#include <cstring>

#include "base/descriptor.h"

namespace vostel::sessions {

Result<FolderWatch> FolderWatch::begin(const rt::Executor& executor, const fs::path& folder) {
  Descriptor events(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
  constexpr uint32_t kinds = IN_MODIFY | IN_CLOSE_WRITE | IN_MOVED_TO | IN_DELETE_SELF | IN_ONLYDIR;
  if (events < 0 || inotify_add_watch(events, folder.c_str(), kinds) < 0) return fail(std::strerror(errno));
  return FolderWatch(rt::asio::posix::stream_descriptor(executor, events.release()));
}

Task<> FolderWatch::changed() {
  co_await events_.async_wait(events_.wait_read, rt::asio::use_awaitable);
  std::array<char, 4096> told;  // the events themselves aren't needed
  // Emptying the queue merges a burst into one wake-up. The loop ends because a non-blocking read
  // fails when nothing is left.
  while (::read(events_.native_handle(), told.data(), told.size()) > 0) {
  }
}

}  // namespace vostel::sessions
