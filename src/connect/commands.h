#pragma once

#include "desk/commands.h"

namespace vostel::connect {

void add_commands(desk::Commands& commands);

/// Answering, cancelling and asking hosts.
void add_connection_commands(desk::Commands& commands);

}  // namespace vostel::connect
