#pragma once

#include "record/json.h"

namespace vostel::agents {

/// The ten tools for agents: names, descriptions, and schemas of the arguments.
json::array agent_tool_list();

/// The text that describes the whole server to agents.
extern const std::string_view agent_instructions;

}  // namespace vostel::agents
