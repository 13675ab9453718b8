#include "desk/gtk/wayland_scale.h"

#include <wayland-client.h>

#include <algorithm>
#include <string_view>
#include <vector>

namespace vostel::desk {
namespace {

struct Monitors {
  std::vector<wl_output*> all;
  int finest = 1;
};

constexpr wl_output_listener monitor_events{
    .geometry = [](auto...) {},
    .mode = [](auto...) {},
    .done = [](auto...) {},
    .scale =
        [](void* monitors, wl_output*, int32_t scale) {
          auto& finest = static_cast<Monitors*>(monitors)->finest;
          finest = std::max(finest, scale);
        },
    .name = nullptr,
    .description = nullptr,
};

constexpr wl_registry_listener registry_events{
    .global =
        [](void* monitors, wl_registry* registry, uint32_t name, const char* interface, uint32_t version) {
          constexpr uint32_t knows_scale = 2;
          if (std::string_view(interface) != wl_output_interface.name || version < knows_scale) return;
          auto* monitor =
              static_cast<wl_output*>(wl_registry_bind(registry, name, &wl_output_interface, knows_scale));
          wl_output_add_listener(monitor, &monitor_events, monitors);
          static_cast<Monitors*>(monitors)->all.push_back(monitor);
        },
    .global_remove = [](auto...) {},
};

}  // namespace

int finest_wayland_scale() {
  auto* display = wl_display_connect(nullptr);
  if (!display) return 0;
  Monitors monitors;
  auto* registry = wl_display_get_registry(display);
  wl_registry_add_listener(registry, &registry_events, &monitors);
  wl_display_roundtrip(display);  // lists the monitors
  wl_display_roundtrip(display);  // describes them
  for (auto* monitor : monitors.all) wl_output_destroy(monitor);
  wl_registry_destroy(registry);
  wl_display_disconnect(display);
  return monitors.finest;
}

}  // namespace vostel::desk
