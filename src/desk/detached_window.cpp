/*
 * Builds window specifications from an id that goes unescaped into the page's address, so the id
 * is checked before anything else.
 */
#include "desk/detached_window.h"

#include "base/text.h"

namespace vostel::desk {

Result<WindowSpec> detached_window(const std::string& id, std::string_view type) {
  if (id.empty() || id == "main" || !is_url_safe(id))
    return fail("Invalid window id: " + json::serialize(json::string(id)));
  // An accepted id "a1" with type "ssh" gives "/detached?window=a1&type=ssh".
  WindowSpec spec{.label = WindowName(id).label(), .page = "/detached?window=" + id};
  if (!type.empty()) spec.page.append("&type=").append(type);
  return spec;
}

Result<WindowSpec> dragged_window(const std::string& id, std::string_view type) {
  auto spec = TRY(detached_window(id, type));
  spec.on_top = true;
  spec.in_taskbar = false;
  return spec;
}

}  // namespace vostel::desk
