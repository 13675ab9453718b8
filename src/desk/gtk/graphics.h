#pragma once

namespace vostel::desk {

/// Whether this computer has a graphics processor that programs can use.
bool has_graphics_processor();

/// Whether this computer draws OpenGL in software. If so, drawing without OpenGL is faster and takes less
/// memory. Requires a display; call it on the main thread.
bool draws_opengl_by_software();

}  // namespace vostel::desk
