#pragma once

#include "desk/commands.h"

namespace vostel::connect {

void add_commands(desk::Commands& commands);

/// The commands for answering questions, cancelling attempts, and host keys.
void add_connection_commands(desk::Commands& commands);

}  // namespace vostel::connect
