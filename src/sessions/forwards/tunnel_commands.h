#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// The commands on port forwards.
void add_tunnel_commands(desk::Commands& commands);

}  // namespace vostel::sessions
