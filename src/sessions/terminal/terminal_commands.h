#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// Adds the commands for terminals and their logs.
void add_terminal_commands(desk::Commands& commands);

void add_log_commands(desk::Commands& commands);

}  // namespace vostel::sessions
