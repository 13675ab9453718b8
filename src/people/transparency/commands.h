#pragma once

#include "desk/commands.h"

namespace vostel::people {

/// On logs, audits, promises and safety numbers. They need the shared states KeyTransparency and Cache.
void add_transparency_commands(desk::Commands& commands);

}  // namespace vostel::people
