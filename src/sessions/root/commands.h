#pragma once

#include "bridge/commands.h"

namespace vostel::sessions {

/// Adds the commands to become root, and those that work differently for root: deleting and changing
/// permissions.
void add_root_commands(bridge::Commands& commands);

}  // namespace vostel::sessions
