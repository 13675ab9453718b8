#pragma once

#include <memory>

#include "rt/task.h"

namespace vostel::rt {

/// Runs tasks on one thread, the one that calls run().
class Loop {
 public:
  Loop();
  ~Loop();

  Executor executor();
  void run();   ///< until stop()
  void stop();  ///< may be called from any thread

  /// Destroys the remaining tasks after run() has returned, so that the caller can destroy what they use
  /// before the loop. Waits up to 10 seconds for work on the pools that will return here. Returns false if it
  /// is still running: then the caller must not destroy anything that the tasks use.
  bool drop_tasks();

 private:
  struct Context;
  std::unique_ptr<Context> context_;
};

}  // namespace vostel::rt
