#include "desk/gtk/x11_stacking.h"

#include <gdk/gdkx.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <ranges>
#include <span>
#include <vector>

namespace vostel::desk {
namespace {

using Id = xcb_window_t;

struct Free {
  void operator()(void* reply) const { std::free(reply); }
};
template <class T>
using Reply = std::unique_ptr<T, Free>;  // null if the window no longer exists

/// A connection that can send many requests before it waits for the first reply, which Xlib can't. While a
/// tab is dragged, all windows of the desktop are asked for their places many times a second.
xcb_connection_t* connection() {
  static const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> opened(
      xcb_connect(gdk_display_get_name(gdk_display_get_default()), nullptr), xcb_disconnect);
  return opened.get();
}

Id desktop() { return static_cast<Id>(gdk_x11_get_default_root_xwindow()); }

/// Returns the topmost window inside another one that takes clicks at this point of the desktop, or 0.
Id child_at(Id window, int16_t x, int16_t y) {
  auto asked = xcb_translate_coordinates(connection(), desktop(), window, x, y);
  Reply<xcb_translate_coordinates_reply_t> reply(
      xcb_translate_coordinates_reply(connection(), asked, nullptr));
  return reply ? reply->child : 0;
}

/// Returns the next window under this one at the same point, or 0.
Id next_under(Id top, int x, int y) {
  auto* to = connection();
  Reply<xcb_query_tree_reply_t> tree(xcb_query_tree_reply(to, xcb_query_tree(to, desktop()), nullptr));
  if (!tree) return 0;
  std::span all(xcb_query_tree_children(tree.get()), tree->children_len);  // the lowest first
  struct Asked {
    Id window;
    xcb_get_window_attributes_cookie_t attributes;
    xcb_get_geometry_cookie_t geometry;
  };
  std::vector<Asked> lower;
  for (auto window : std::span(all.begin(), std::ranges::find(all, top)) | std::views::reverse)
    lower.push_back({window, xcb_get_window_attributes(to, window), xcb_get_geometry(to, window)});

  Id found = 0;
  for (auto& [window, attributes, geometry] : lower) {
    Reply<xcb_get_window_attributes_reply_t> state(xcb_get_window_attributes_reply(to, attributes, nullptr));
    Reply<xcb_get_geometry_reply_t> place(xcb_get_geometry_reply(to, geometry, nullptr));
    if (found || !state || !place || state->map_state != XCB_MAP_STATE_VIEWABLE) continue;
    int border = 2 * place->border_width;
    if (place->x <= x && x < place->x + place->width + border && place->y <= y &&
        y < place->y + place->height + border)
      found = window;
  }
  return found;
}

}  // namespace

GdkWindow* window_seen_at(int x, int y, GdkWindow* except) {
  auto* display = gdk_display_get_default();
  auto scale = gdk_window_get_scale_factor(gdk_get_default_root_window());
  auto at_x = static_cast<int16_t>(x * scale), at_y = static_cast<int16_t>(y * scale);
  // Window managers put windows into frames.
  auto ours_in = [&](Id frame) -> GdkWindow* {
    for (auto window = frame; window; window = child_at(window, at_x, at_y))
      if (auto* ours = gdk_x11_window_lookup_for_display(display, window))
        return gdk_window_get_toplevel(ours);
    return nullptr;
  };
  auto top = child_at(desktop(), at_x, at_y);
  auto* seen = ours_in(top);
  return seen && seen == except ? ours_in(next_under(top, at_x, at_y)) : seen;
}

}  // namespace vostel::desk
