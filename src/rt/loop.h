#pragma once

#include <memory>

#include "rt/task.h"

namespace vostel::rt {

/// Tasks that share one thread: whoever calls run().
class Loop {
 public:
  Loop();
  ~Loop();

  Executor executor();
  void run();   ///< until stop()
  void stop();  ///< may be called from any thread

  /// Drops the tasks that still run, once run() has ended, so that what they use can go before the loop does.
  /// Waits for work on the pools that would come back here; false when that doesn't end: then all of it must
  /// stay.
  bool drop_tasks();

 private:
  struct Context;
  std::unique_ptr<Context> context_;
};

}  // namespace vostel::rt
