#pragma once

namespace vostel::desk {

/// Returns how many device pixels a logical one has on the finest monitor, or 0 if there is no Wayland
/// desktop. GDK would take 30 ms to connect to it.
int finest_wayland_scale();

}  // namespace vostel::desk
