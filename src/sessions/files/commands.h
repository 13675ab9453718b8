#pragma once

#include "bridge/commands.h"

namespace vostel::sessions {

/// Adds the commands for files on this computer and on hosts, and for transfers between them.
void add_file_commands(bridge::Commands& commands);

// The parts of add_file_commands().
void add_local_commands(bridge::Commands& commands);
void add_sftp_commands(bridge::Commands& commands);
void add_transfer_commands(bridge::Commands& commands);
void add_file_log(bridge::Commands& commands);  ///< what the log says about them

}  // namespace vostel::sessions
