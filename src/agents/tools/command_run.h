#pragma once

#include "agents/mcp/tool_result.h"
#include "connect/remote_command.h"

namespace vostel::agents {

/// How a tool's action ended: what the agent gets, and what the activity log notes besides.
struct ActionResult : ToolResult {
  std::optional<int64_t> exit_code = {};
  std::optional<std::string> message = {};

  static ActionResult failed(std::string text) { return {{text, true}, {}, text}; }
};

/// The beginning and the end of what a program prints, whatever it prints.
class OutputEnds {
 public:
  static constexpr size_t half = 32 * 1024;

  void take(ByteView bytes);

  /// Under its name, as agents get it.
  std::string described(std::string_view name) const;

 private:
  Bytes head_, tail_;
  uint64_t total_ = 0;
};

/// Runs a command line without a terminal and without input, and tells all that an agent wants to know of it.
/// The connection outlives the task.
Task<ActionResult> run_and_tell(wire::ssh::Connection& connection, std::string command,
                                std::chrono::seconds limit);

}  // namespace vostel::agents
