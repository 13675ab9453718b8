#pragma once

#include "desk/commands.h"

namespace vostel::agents {

/// What pages do with agents: settings, keys, shares, answers.
void add_commands(desk::Commands& commands);

}  // namespace vostel::agents
