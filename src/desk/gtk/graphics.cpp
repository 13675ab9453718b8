/*
 * Tells whether OpenGL has hardware behind it, with the cheap test first: device nodes, then the
 * renderer's name from a real context.
 */
#include "desk/gtk/graphics.h"

#include <epoxy/gl.h>
#include <gdk/gdk.h>

#include <filesystem>
#include <memory>
#include <string>

#include "platform/gobject.h"

namespace vostel::desk {
namespace {

std::string renderer() {
  GdkWindowAttr form{.width = 1, .height = 1, .wclass = GDK_INPUT_OUTPUT, .window_type = GDK_WINDOW_TOPLEVEL};
  std::unique_ptr<GdkWindow, decltype(&gdk_window_destroy)> window(gdk_window_new(nullptr, &form, 0),
                                                                   gdk_window_destroy);
  // Declared after the window, so it's released before the window is destroyed.
  platform::GObjectRef<GdkGLContext> context(gdk_window_create_gl_context(window.get(), nullptr));
  if (!context || !gdk_gl_context_realize(context.get(), nullptr)) return "none";
  gdk_gl_context_make_current(context.get());
  auto* name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
  // Copied while the context is still current, because the string belongs to OpenGL.
  std::string kept = name ? name : "none";
  gdk_gl_context_clear_current();
  return kept;
}

}  // namespace

bool has_graphics_processor() {
  // Each graphics processor that programs can use has a node here.
  std::error_code error;
  // If the folder can't be opened, the loop is skipped and the answer is false.
  for (std::filesystem::directory_iterator node("/dev/dri", error), end; !error && node != end;
       node.increment(error))
    if (node->path().filename().native().starts_with("renderD")) return true;
  return false;
}

bool draws_opengl_by_software() {
  // Returns before a context would load the driver.
  if (!has_graphics_processor()) return true;
  auto name = renderer();
  // "none", for a failed context, counts as software too.
  return name == "none" || name.contains("llvmpipe") || name.contains("softpipe");
}

}  // namespace vostel::desk
