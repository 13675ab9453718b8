#pragma once

namespace vostel::desk {

/// Whether this computer has nothing but its processor to draw OpenGL with: then drawing without OpenGL is
/// quicker, and takes less memory. Needs a display, and the main thread.
bool draws_opengl_by_software();

/// Where there's no graphics processor, the toolkit and the engine would still load and try all that draws
/// OpenGL by software: a third of the start. Call it before there is any other thread, or a window.
void spare_engine_needless_graphics();

/// Takes back, once GTK has begun, what of that would also reach the programs that we start.
void leave_graphics_to_others();

}  // namespace vostel::desk
