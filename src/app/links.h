#pragma once

#include <optional>
#include <string>
#include <vector>

#include "bridge/commands.h"
#include "bridge/events.h"

namespace vostel::app {

/// The last link with which the program was started, for the page to open.
class DeepLinks {
 public:
  DeepLinks(const bridge::Events& events, std::vector<std::string> schemes)
      : events_(events), schemes_(std::move(schemes)) {}

  /// Takes the arguments of a start. Ignores them unless there is exactly one, which must be a link with one
  /// of the program's schemes.
  void started(const std::vector<std::string>& arguments);

  const std::optional<std::string>& current() const { return current_; }

 private:
  const bridge::Events& events_;
  std::vector<std::string> schemes_;
  std::optional<std::string> current_;
};

void add_link_commands(bridge::Commands& commands);

}  // namespace vostel::app
