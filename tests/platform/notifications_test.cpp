#include "platform/notifications.h"

#include <gtest/gtest.h>

#include <condition_variable>
#include <cstdlib>
#include <mutex>

#include "support/desktop_service.h"

namespace vostel::platform {
namespace {

/// A desktop that shows notices, and whose user chooses each at once, after one of another program.
class NotificationService {
 public:
  // Declared before desktop_, so they exist before the first call can arrive and are destroyed
  // after the service.
  std::string shown, removed;

  void choose(uint32_t number) {
    desktop_.emit("/org/freedesktop/Notifications", "org.freedesktop.Notifications", "ActionInvoked",
                  g_variant_new("(us)", number, "default"));
  }

 private:
  void answer(GDBusMessage* call) {
    char* text = g_variant_print(g_dbus_message_get_body(call), FALSE);
    bool is_new = std::string_view(g_dbus_message_get_member(call)) == "Notify";
    (is_new ? shown : removed) = text;
    g_free(text);
    auto* reply = g_dbus_message_new_method_reply(call);
    if (is_new) g_dbus_message_set_body(reply, g_variant_new("(u)", 7));
    desktop_.send(reply);
    // The choice follows directly after the reply with the number 7, so the client gets it at the
    // earliest moment at which it can know the number.
    if (is_new) choose(8), choose(7);
  }

  test::DesktopService desktop_{"org.freedesktop.Notifications", [this](auto* call) { answer(call); }};
};

TEST(Notifications, ReachTheDesktopAndItsUserUs) {
  NotificationService service;
  auto notifications = desktop_notifications();
  std::mutex mutex;
  std::condition_variable changed;
  int chosen = 0;
  notifications->on_chosen([&] {
    std::lock_guard lock(mutex);
    ++chosen;
    changed.notify_all();
  });
  EXPECT_EQ(notifications->show("Agent", "on <b>host</b>").value(), 7);
  // The body is escaped because desktops may read it as markup; the host's name would otherwise be
  // shown as bold text.
  EXPECT_NE(service.shown.find("'Agent', 'on &lt;b&gt;host&lt;/b&gt;'"), std::string::npos) << service.shown;
  std::unique_lock lock(mutex);
  EXPECT_TRUE(changed.wait_for(lock, std::chrono::seconds(5), [&] { return chosen > 0; }));
  EXPECT_EQ(chosen, 1) << "a notice of another program is none of ours";
  // The callback needs this mutex, so it is released before the next choices are made.
  lock.unlock();
  // Signals from one sender arrive in order. Once 7 has been counted, 8 has been dealt with too,
  // so a count of 2 shows that it was passed over.
  service.choose(8), service.choose(7);
  lock.lock();
  EXPECT_TRUE(changed.wait_for(lock, std::chrono::seconds(5), [&] { return chosen > 1; }));
  EXPECT_EQ(chosen, 2);
  lock.unlock();
  notifications->remove(7);
  EXPECT_EQ(service.removed, "(7,)");
}

TEST(Notifications, FailWhereNobodyShowsThem) {
  // Points the session bus at a socket that does not exist, and stays set for the rest of the
  // process.
  setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1);
  EXPECT_FALSE(desktop_notifications()->show("a", "b"));
}

}  // namespace
}  // namespace vostel::platform
