#pragma once

#include <boost/asio/io_context.hpp>
#include <memory>

#include "rt/task.h"

namespace vostel::rt {

/// Tasks that share one thread: whoever calls run().
class Loop {
 public:
  Loop();

  /// Drops the tasks that still run. Work on the pools that would come back here is waited for, but not for
  /// ever.
  ~Loop();

  Executor executor() { return context_->get_executor(); }
  void run();   ///< until stop()
  void stop();  ///< may be called from any thread

 private:
  std::unique_ptr<asio::io_context> context_;
};

}  // namespace vostel::rt
