#pragma once

namespace vostel::desk {

/// Whether this computer has a graphics processor that programs can use.
bool has_graphics_processor();

/// Whether this computer has nothing but its processor to draw OpenGL with: then drawing without OpenGL is
/// quicker, and takes less memory. Needs a display, and the main thread.
bool draws_opengl_by_software();

}  // namespace vostel::desk
