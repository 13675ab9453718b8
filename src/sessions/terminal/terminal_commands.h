#pragma once

#include "desk/commands.h"

namespace vostel::ssh {

/// Opening terminals and working in them, their logs, and private keys that pages have at hand.
void add_terminal_commands(desk::Commands& commands);

void add_log_commands(desk::Commands& commands);
void add_key_commands(desk::Commands& commands);

}  // namespace vostel::ssh
