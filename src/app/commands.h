#pragma once

#include "desk/commands.h"

namespace vostel::app {

/// The commands that belong to no subsystem: facts about this machine, random bytes, and what is going on in
/// the whole program.
void add_commands(desk::Commands& commands);

}  // namespace vostel::app
