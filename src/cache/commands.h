#pragma once

#include "bridge/commands.h"

namespace vostel::cache {

/// Needs the shared state Cache.
void add_commands(bridge::Commands& commands);

}  // namespace vostel::cache
