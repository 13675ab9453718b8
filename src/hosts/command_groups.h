#pragma once

#include "desk/commands.h"

/// What hosts/commands.cpp puts together.
namespace vostel::hosts {

void add_sealing_commands(desk::Commands& commands);
void add_folder_commands(desk::Commands& commands);
void add_fingerprint_commands(desk::Commands& commands);

}  // namespace vostel::hosts
