#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "base/file.h"

namespace vostel::platform {

/// Keeps a second start of the program from running beside the first: it hands its arguments over and ends.
class SingleInstance {
 public:
  using Arguments = std::vector<std::string>;

  /// Nothing when another instance runs and has taken the arguments. Otherwise this is the one, and hears
  /// from later starts by `started`, on a thread of its own, for as long as this lives.
  static std::unique_ptr<SingleInstance> claim(std::string_view identifier, const Arguments& arguments,
                                               std::function<void(Arguments)> started);
  ~SingleInstance();

 private:
  class Listener;
  explicit SingleInstance(std::unique_ptr<Listener> listener);
  std::unique_ptr<Listener> listener_;
};

}  // namespace vostel::platform
