#pragma once

#include <functional>

#include "agents/mcp/http.h"
#include "agents/mcp/tool_result.h"
#include "record/json.h"

namespace vostel::agents {

/// Runs a tool. It may take as long as its user needs for an answer.
using CallTool = std::function<Task<ToolResult>(std::string name, json::object arguments)>;

/// Answers one message of the Model Context Protocol, in the words of the revision that it speaks: those up
/// to 2025-11-25, which begin with "initialize", and 2026-07-28, where each request stands for itself. There
/// are no sessions and no streams, so that an agent never notices when vostel was started again.
///
/// The key was checked before; `call_tool` knows whose it is.
Task<HttpAnswer> answer_mcp(HttpRequest request, CallTool call_tool);

}  // namespace vostel::agents
