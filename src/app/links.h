#pragma once

#include <optional>
#include <string>
#include <vector>

#include "desk/commands.h"
#include "desk/events.h"

namespace vostel::app {

/// The link with which the program was started last, for the page to follow.
class DeepLinks {
 public:
  DeepLinks(const desk::Events& events, std::vector<std::string> schemes)
      : events_(events), schemes_(std::move(schemes)) {}

  /// What a start was called with. Only one argument alone, a link of one of our schemes, counts.
  void started(const std::vector<std::string>& arguments);

  const std::optional<std::string>& current() const { return current_; }

 private:
  const desk::Events& events_;
  std::vector<std::string> schemes_;
  std::optional<std::string> current_;
};

void add_link_commands(desk::Commands& commands);

}  // namespace vostel::app
