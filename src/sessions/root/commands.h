#pragma once

#include "desk/commands.h"

namespace vostel::sessions {

/// A host's files as root, and what root must do otherwise than others: deleting and changing rights.
void add_root_commands(desk::Commands& commands);

}  // namespace vostel::sessions
