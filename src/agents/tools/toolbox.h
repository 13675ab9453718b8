#pragma once

#include "agents/tools/arguments.h"
#include "agents/tools/connections.h"
#include "agents/tools/errands.h"
#include "agents/tools/terminals.h"

namespace vostel::agents {

/// What the tools work with.
struct Toolbox {
  AgentSettings& rights;
  ActivityLog& activity;
  WindowBridge& window;
  AgentConnections& connections;
  AgentTerminals& terminals;
  Errands& errands;

  /// Finds a server by its id, or else by its name. Fails when the agent may not use it.
  Result<SharedServer> find_server(const Agent& agent, const std::string& text) const;
};

/// Runs a tool for an agent. Every call returns one result, also when it is refused.
Task<ToolResult> call_tool(Toolbox& box, Agent agent, std::string name, json::object arguments);

// The tools with their arguments. The catalogue describes them.

Task<ToolResult> list_servers(Toolbox& box, Agent agent);
Task<ToolResult> await_request(Toolbox& box, Agent agent, AwaitArgs args);
Task<ToolResult> run_command(Toolbox& box, Agent agent, RunCommandArgs args);

Task<ToolResult> list_directory(Toolbox& box, Agent agent, ListDirectoryArgs args);
Task<ToolResult> read_file(Toolbox& box, Agent agent, ReadFileArgs args);
Task<ToolResult> write_file(Toolbox& box, Agent agent, WriteFileArgs args);

Task<ToolResult> open_terminal(Toolbox& box, Agent agent, ServerArgs args);
Task<ToolResult> terminal_send(Toolbox& box, Agent agent, TerminalSendArgs args);
Task<ToolResult> terminal_read(Toolbox& box, Agent agent, TerminalReadArgs args);
Task<ToolResult> close_terminal(Toolbox& box, Agent agent, TerminalArgs args);

}  // namespace vostel::agents
