#pragma once

#include <gdk/gdk.h>

namespace vostel::desk {

/// Returns this program's window that the user sees at a point of an X11 desktop, as if `except` weren't
/// there. Returns null if another program's window covers the point, or none does. The point is in the
/// desktop's logical pixels; `except` may be null.
GdkWindow* window_seen_at(int x, int y, GdkWindow* except);

}  // namespace vostel::desk
