#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// Files of this computer and of hosts, and what travels between them.
void add_file_commands(desk::Commands& commands);

// Its parts.
void add_local_commands(desk::Commands& commands);
void add_sftp_commands(desk::Commands& commands);
void add_transfer_commands(desk::Commands& commands);

}  // namespace vostel::sessions
