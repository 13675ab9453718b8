#pragma once

#include "desk/commands.h"

namespace vostel::workspace {

/// The commands with which pages change windows, tabs and panes. They require Workspace, Windows, Drags, the
/// spare window and the desk.
void add_commands(desk::Commands& commands);

void add_window_commands(desk::Commands& commands);  ///< for the real windows
void add_drag_commands(desk::Commands& commands);

}  // namespace vostel::workspace
