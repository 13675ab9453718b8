#pragma once

#include "bridge/commands.h"

namespace vostel::workspace {

/// The commands with which pages change windows, tabs and panes. They require Workspace, Windows, Drags, the
/// spare window and the desk.
void add_commands(bridge::Commands& commands);

void add_window_commands(bridge::Commands& commands);  ///< for the real windows
void add_drag_commands(bridge::Commands& commands);

}  // namespace vostel::workspace
