#pragma once

namespace vostel::platform {

/// Lets the program go on when the desktop's session bus ends. Call it before anything else uses the bus:
/// otherwise GLib ends the process with it.
void outlive_session_bus();

}  // namespace vostel::platform
