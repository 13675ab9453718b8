#pragma once

#include "desk/commands.h"

namespace vostel::cache {

/// Needs the shared state Cache.
void add_commands(desk::Commands& commands);

}  // namespace vostel::cache
