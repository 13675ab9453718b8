#pragma once

#include <functional>
#include <string>

namespace vostel::agents {

/// The result of a tool, also when the call is refused or fails.
struct ToolResult {
  std::string text;
  bool is_error = false;
  std::function<void()> sent = {};  ///< called after the result was sent to the agent; may be empty
};

inline ToolResult tool_error(std::string text) { return {std::move(text), true}; }

}  // namespace vostel::agents
