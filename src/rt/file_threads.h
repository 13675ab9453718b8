#pragma once

#include <boost/asio/steady_timer.hpp>

#include "rt/threads.h"

namespace vostel::rt {

/// Creates a strand for work with files at paths that users choose. On a network drive whose server is gone,
/// such work may block forever. So it has a pool of its own, and the work on blocking_pool() continues.
Executor new_file_strand();

/// To be held on `home` while work on such a strand may block its thread. Another thread takes the place of
/// one that has been blocked for a second, so that work with other folders continues.
class FileWork {
 public:
  explicit FileWork(const Executor& home);

  /// The end of the program no longer waits for this work.
  void give_up();

 private:
  struct StandIn;
  Executor home_;
  std::shared_ptr<std::optional<StandIn>> stand_in_;
  asio::steady_timer blocked_;
  std::shared_ptr<void> given_up_;
};

/// Like run_blocking(), for work with files at paths that users choose.
template <class Work>
Task<std::invoke_result_t<Work>> use_files(Work work) {
  FileWork watched(co_await asio::this_coro::executor);
  co_return co_await run_in_turn(new_file_strand(), std::move(work));
}

}  // namespace vostel::rt
