#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// Archives of this computer and of hosts.
void add_archive_commands(desk::Commands& commands);

}  // namespace vostel::sessions
