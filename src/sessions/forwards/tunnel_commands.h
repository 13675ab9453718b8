#pragma once

#include "bridge/commands.h"

namespace vostel::sessions {

/// Adds the commands for port forwards.
void add_tunnel_commands(bridge::Commands& commands);

}  // namespace vostel::sessions
