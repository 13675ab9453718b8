#pragma once

#include <functional>
#include <string>

namespace vostel::agents {

/// What a tool answers, also when it refuses or fails.
struct ToolResult {
  std::string text;
  bool is_error = false;
  std::function<void()> sent = {};  ///< called when the agent has been sent this; may be empty
};

inline ToolResult tool_error(std::string text) { return {std::move(text), true}; }

}  // namespace vostel::agents
