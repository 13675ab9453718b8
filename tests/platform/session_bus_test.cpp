#include "platform/session_bus.h"

#include <gio/gio.h>
#include <gtest/gtest.h>

namespace vostel::platform {
namespace {

/// Ends the session bus while it is in use.
void lose_bus() {
  GTestDBus* bus = g_test_dbus_new(G_TEST_DBUS_NONE);
  g_test_dbus_up(bus);
  outlive_session_bus();
  GDBusConnection* used = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
  bool lost = false;
  auto hear = [](GDBusConnection*, gboolean, GError*, gpointer lost) { *static_cast<bool*>(lost) = true; };
  g_signal_connect(used, "closed", G_CALLBACK(+hear), &lost);
  g_test_dbus_stop(bus);
  while (!lost) g_main_context_iteration(nullptr, true);  // GLib's own handler is called last
  std::_Exit(0);
}

TEST(SessionBus, DoesntEndTheProgramWithIt) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(lose_bus(), testing::ExitedWithCode(0), "");
}

}  // namespace
}  // namespace vostel::platform
