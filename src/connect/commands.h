#pragma once

#include "bridge/commands.h"

namespace vostel::connect {

void add_commands(bridge::Commands& commands);

/// The commands for answering questions, cancelling attempts, and host keys.
void add_connection_commands(bridge::Commands& commands);

}  // namespace vostel::connect
