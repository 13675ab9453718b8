#pragma once

#include <functional>

#include "agents/mcp/http.h"
#include "agents/mcp/tool_result.h"
#include "record/json.h"

namespace vostel::agents {

struct ToolCalls {
  /// Runs a tool. This may take as long as the user needs to respond.
  std::function<Task<ToolResult>(std::string id, std::string name, json::object arguments)> run;
  /// Called when the client no longer needs the result of the call with this id.
  std::function<void(std::string id)> cancel;
};

/// Answers one message of the Model Context Protocol. Two generations are supported: the revisions up to
/// 2025-11-25, which begin with "initialize", and 2026-07-28, where each request is complete in itself. There
/// are no sessions and no streams, so agents don't notice a restart of vostel.
///
/// The access key was checked before. `calls` knows its agent.
Task<HttpAnswer> answer_mcp(HttpRequest request, ToolCalls calls);

}  // namespace vostel::agents
