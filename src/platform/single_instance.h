#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/file.h"

namespace vostel::platform {

/// Keeps a second start of the program from running beside the first: it hands over what it was started with,
/// and ends.
class SingleInstance {
 public:
  struct Start {
    std::vector<std::string> arguments;
    std::string startup_id = {};  ///< by which the desktop knows that the user wants the window now
  };

  /// Nothing when another instance runs and has taken the start. Otherwise this is the one, and hears from
  /// later starts by `started`, on a thread of its own, for as long as this lives.
  static std::unique_ptr<SingleInstance> claim(std::string_view identifier, const Start& start,
                                               std::function<void(Start)> started);
  ~SingleInstance();

 private:
  class Listener;
  explicit SingleInstance(std::unique_ptr<Listener> listener);
  std::unique_ptr<Listener> listener_;
};

}  // namespace vostel::platform
