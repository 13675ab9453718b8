#pragma once

#include "bridge/commands.h"

namespace vostel::app {

/// Adds the commands that belong to no subsystem: facts about this computer, random bytes, and the activities
/// of the whole program.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::app
