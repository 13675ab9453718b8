#pragma once

#include "desk/commands.h"

namespace vostel::workspace {

/// Windows, tabs and panes, as pages change them. They work on Workspace, Windows, Drags, the spare window
/// and the desk.
void add_commands(desk::Commands& commands);

void add_window_commands(desk::Commands& commands);  ///< on the real windows
void add_drag_commands(desk::Commands& commands);

}  // namespace vostel::workspace
