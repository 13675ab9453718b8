#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/result.h"

namespace vostel::platform {

/// Makes sure that only one instance of the program runs: a second one passes its arguments to the first, and
/// ends.
class SingleInstance {
 public:
  struct Start {
    std::vector<std::string> arguments;
    std::string startup_id = {};  ///< with it, the desktop allows the window to come to the front
  };

  /// Returns null if another instance is running and has accepted the start. Otherwise this is the running
  /// instance: until the returned object is destroyed, `started` is called for each later start, on a thread
  /// of its own.
  ///
  /// `displays` are those of this desktop session. It's an error if the other instance runs in another
  /// session of the same user, since its window would come to the front where the user doesn't see it. It's
  /// also one if the other instance is stopped or stuck, and doesn't accept the start within `patience`.
  static Result<std::unique_ptr<SingleInstance>> claim(
      std::string_view identifier, const Start& start, const std::vector<std::string>& displays,
      std::function<void(Start)> started, std::chrono::milliseconds patience = std::chrono::seconds(10));
  ~SingleInstance();

 private:
  class Listener;
  explicit SingleInstance(std::unique_ptr<Listener> listener);
  std::unique_ptr<Listener> listener_;
};

}  // namespace vostel::platform
