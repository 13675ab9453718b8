#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// Adds the commands for archives on this computer and on hosts.
void add_archive_commands(desk::Commands& commands);

}  // namespace vostel::sessions
