#include "platform/desktop_style.h"

#include <gtest/gtest.h>

#include "support/desktop_service.h"

namespace vostel::platform {
namespace {

TEST(DesktopStyle, FollowsWhatTheUserChoosesForTheWholeDesktop) {
  test::DesktopService desktop("org.freedesktop.portal.Desktop", [&](GDBusMessage* call) {
    auto* reply = g_dbus_message_new_method_reply(call);
    // The value is wrapped in two variants, as the portal's Read method returns it: "v" boxes its
    // argument, which is a variant already.
    g_dbus_message_set_body(reply, g_variant_new("(v)", g_variant_new_variant(g_variant_new_uint32(1))));
    desktop.send(reply);
  });
  bool changed = false;
  DesktopStyle style([&] { changed = true; });
  auto wait_for_change = [&] {
    while (!std::exchange(changed, false)) g_main_context_iteration(nullptr, true);
  };
  // The first value also arrives through the callback, so is_dark is read after this wait.
  wait_for_change();
  EXPECT_TRUE(style.is_dark());

  auto choose = [&](const char* name, uint32_t value) {
    desktop.emit("/org/freedesktop/portal/desktop", "org.freedesktop.portal.Settings", "SettingChanged",
                 g_variant_new("(ssv)", "org.freedesktop.appearance", name, g_variant_new_uint32(value)));
  };
  choose("contrast", 0), choose("color-scheme", 2);
  wait_for_change();
  EXPECT_FALSE(style.is_dark());
}

}  // namespace
}  // namespace vostel::platform
