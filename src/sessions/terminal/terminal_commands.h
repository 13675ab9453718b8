#pragma once

#include "bridge/commands.h"

namespace vostel::sessions {

/// Adds the commands for terminals and their logs.
void add_terminal_commands(bridge::Commands& commands);

void add_log_commands(bridge::Commands& commands);

}  // namespace vostel::sessions
