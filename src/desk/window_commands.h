#pragma once

#include "desk/commands.h"
#include "desk/desk.h"

namespace vostel::desk {

/// Whether an address is one that pages may hand to the system: e-mail, telephone and web links.
bool may_open(std::string_view url);

/// The operations of the window system that pages call: "window.minimize", "clipboard-manager.read_text", …
/// They work on the shared state Desk.
void add_window_commands(Commands& commands);

}  // namespace vostel::desk
