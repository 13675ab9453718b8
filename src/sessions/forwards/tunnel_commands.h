#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// Adds the commands for port forwards.
void add_tunnel_commands(desk::Commands& commands);

}  // namespace vostel::sessions
