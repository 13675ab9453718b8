#pragma once

#include "bridge/commands.h"

namespace vostel::sessions {

/// Adds the commands for archives on this computer and on hosts.
void add_archive_commands(bridge::Commands& commands);

}  // namespace vostel::sessions
