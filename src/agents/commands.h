#pragma once

#include "bridge/commands.h"

namespace vostel::agents {

/// Adds the commands with which pages manage agents: settings, keys, shares and responses to requests.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::agents
