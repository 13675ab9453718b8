#pragma once

#include "bridge/commands.h"

namespace vostel::people {

/// Adds the commands for logs, audits, promises and safety numbers. They require the shared states
/// KeyTransparency and Cache.
void add_transparency_commands(bridge::Commands& commands);

}  // namespace vostel::people
