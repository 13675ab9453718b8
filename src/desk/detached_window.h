#pragma once

#include "desk/desk.h"
#include "desk/window_name.h"

namespace vostel::desk {

/// The specification of a window other than the main one. Its page's address contains the window's id and
/// type. Fails for an id that would need escaping there.
Result<WindowSpec> detached_window(const std::string& id, std::string_view type = {});

/// The same for a window that follows the pointer during a drag: on top of all others, and not in the
/// taskbar.
Result<WindowSpec> dragged_window(const std::string& id, std::string_view type = {});

}  // namespace vostel::desk
