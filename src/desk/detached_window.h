#pragma once

#include "desk/desk.h"
#include "desk/window_name.h"

namespace vostel::desk {

/// A window beside the main one. Its page learns from its address which window it is, and of which type.
/// Refuses an id that could be more than a name there.
Result<WindowSpec> detached_window(const std::string& id, std::string_view type = {});

/// The same as it follows the pointer in a drag: over all others, and not in the taskbar yet.
Result<WindowSpec> dragged_window(const std::string& id, std::string_view type = {});

}  // namespace vostel::desk
