#pragma once

#include "record/json.h"

namespace vostel::agents {

/// The ten tools as agents see them: names, descriptions, and schemas of the arguments.
json::array agent_tool_list();

/// What an agent is told about the server as a whole.
extern const std::string_view agent_instructions;

}  // namespace vostel::agents
