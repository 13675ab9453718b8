#pragma once

#include "bridge/commands.h"

namespace vostel::account {

/// The commands for accounts with a server: signing in, moving a local vault there, a new password, recovery.
/// They require the same states as add_commands().
void add_server_commands(bridge::Commands& commands);

}  // namespace vostel::account
