#pragma once

#include "bridge/commands.h"
#include "desk/desk.h"

namespace vostel::desk {

/// Whether pages may open an address with the system's programs: only e-mail, telephone and web links.
bool may_open(std::string_view url);

/// The operations of the window system that pages call: "window.minimize", "clipboard-manager.read_text", …
/// They require the shared state Desk.
void add_window_commands(bridge::Commands& commands);

}  // namespace vostel::desk
