#pragma once

#include "bridge/commands.h"

namespace vostel::desk {

/// Operations on the text of this computer's paths: "path.join", "path.dirname", … Only
/// path.resolve_directory and path.resolve depend on the computer, and none of them looks at files.
void add_path_commands(bridge::Commands& commands);

}  // namespace vostel::desk
