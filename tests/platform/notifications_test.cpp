#include "platform/notifications.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "support/desktop_service.h"

namespace vostel::platform {
namespace {

/// A desktop that shows notices, and whose user chooses each at once.
class NotificationService {
 public:
  std::string shown, removed;

 private:
  void answer(GDBusMessage* call) {
    char* text = g_variant_print(g_dbus_message_get_body(call), FALSE);
    bool is_new = std::string_view(g_dbus_message_get_member(call)) == "Notify";
    (is_new ? shown : removed) = text;
    g_free(text);
    auto* reply = g_dbus_message_new_method_reply(call);
    if (is_new) g_dbus_message_set_body(reply, g_variant_new("(u)", 7));
    desktop_.send(reply);
    if (is_new)
      desktop_.emit("/org/freedesktop/Notifications", "org.freedesktop.Notifications", "ActionInvoked",
                    g_variant_new("(us)", 7, "default"));
  }

  test::DesktopService desktop_{"org.freedesktop.Notifications", [this](auto* call) { answer(call); }};
};

TEST(Notifications, ReachTheDesktopAndItsUserUs) {
  NotificationService service;
  auto notifications = desktop_notifications();
  std::mutex mutex;
  std::condition_variable changed;
  bool chosen = false;
  notifications->on_chosen([&] {
    std::lock_guard lock(mutex);
    chosen = true;
    changed.notify_all();
  });
  EXPECT_EQ(notifications->show("Agent", "on <b>host</b>").value(), 7);
  EXPECT_NE(service.shown.find("'Agent', 'on &lt;b&gt;host&lt;/b&gt;'"), std::string::npos) << service.shown;
  std::unique_lock lock(mutex);
  EXPECT_TRUE(changed.wait_for(lock, std::chrono::seconds(5), [&] { return chosen; }));
  lock.unlock();
  notifications->remove(7);
  EXPECT_EQ(service.removed, "(7,)");
}

TEST(Notifications, FailWhereNobodyShowsThem) {
  setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
  EXPECT_FALSE(desktop_notifications()->show("a", "b"));
}

}  // namespace
}  // namespace vostel::platform
