#include "desk/gtk/wayland_scale.h"

#include <gtest/gtest.h>
#include <wayland-server.h>

#include <thread>

#include "support/temp_folder.h"

namespace vostel::desk {
namespace {

/// A Wayland desktop with two monitors and nothing else.
class Desktop {
 public:
  Desktop() {
    ::setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), true);
    ::setenv("WAYLAND_DISPLAY", wl_display_add_socket_auto(display_), true);
    for (auto& scale : scales_) wl_global_create(display_, &wl_output_interface, 2, &scale, describe);
    thread_ = std::thread(wl_display_run, display_);
  }
  ~Desktop() {
    wl_display_terminate(display_);
    thread_.join();
    wl_display_destroy(display_);
    ::unsetenv("WAYLAND_DISPLAY");
    ::unsetenv("XDG_RUNTIME_DIR");
  }

 private:
  static void describe(wl_client* client, void* scale, uint32_t version, uint32_t id) {
    auto* monitor = wl_resource_create(client, &wl_output_interface, int(version), id);
    wl_output_send_scale(monitor, *static_cast<int*>(scale));
    wl_output_send_done(monitor);
  }

  test::TempFolder folder_;
  int scales_[2] = {3, 1};
  wl_display* display_ = wl_display_create();
  std::thread thread_;
};

TEST(WaylandScale, IsThatOfTheFinestMonitor) {
  Desktop desktop;
  EXPECT_EQ(finest_wayland_scale(), 3);
}

}  // namespace
}  // namespace vostel::desk
