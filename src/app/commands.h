#pragma once

#include "desk/commands.h"

namespace vostel::app {

/// The commands that belong to no subsystem: facts about this machine, random bytes.
void add_commands(desk::Commands& commands);

}  // namespace vostel::app
