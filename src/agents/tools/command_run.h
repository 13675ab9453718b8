#pragma once

#include "agents/mcp/tool_result.h"
#include "connect/connection.h"
#include "connect/programs/remote_command.h"

namespace vostel::agents {

/// The result of a tool's action: the agent's part, and what the activity log stores in addition.
struct ActionResult : ToolResult {
  std::optional<int64_t> exit_code = {};
  std::optional<std::string> message = {};

  static ActionResult failed(std::string text) { return {{text, true}, {}, text}; }
};

/// Keeps the beginning and the end of a program's output, however long it is.
class OutputEnds {
 public:
  static constexpr size_t half = 32 * 1024;

  void take(ByteView bytes);

  /// Returns the output under this name, in the form for agents.
  std::string described(std::string_view name) const;

 private:
  Bytes head_, tail_;
  uint64_t total_ = 0;
};

/// Runs a command line without a terminal and without input, and returns its exit code and output in the form
/// for agents. Fails if it can't be started. If the task is cancelled, the command gets the signal that it
/// would get if its terminal closed.
Task<Result<ActionResult, connect::RemoteFailure>> run_and_tell(
    std::shared_ptr<connect::Connection> connection, std::string command, std::chrono::seconds limit);

}  // namespace vostel::agents
