#include "platform/notifications.h"

#include <gio/gio.h>
#include <gtest/gtest.h>

#include <condition_variable>
#include <cstdlib>
#include <mutex>

namespace vostel::platform {
namespace {

/// A desktop that shows notices, and whose user chooses each at once.
class NotificationService {
 public:
  NotificationService() {
    g_test_dbus_up(bus_);
    auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    connection_ = g_dbus_connection_new_for_address_sync(g_test_dbus_get_bus_address(bus_), flags, nullptr,
                                                         nullptr, nullptr);
    g_dbus_connection_add_filter(connection_, answer, this, nullptr);
    GVariant* owned = g_dbus_connection_call_sync(
        connection_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
        g_variant_new("(su)", "org.freedesktop.Notifications", 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1,
        nullptr, nullptr);
    g_variant_unref(owned);
  }
  ~NotificationService() {
    g_dbus_connection_close_sync(connection_, nullptr, nullptr);
    g_object_unref(connection_);
    g_test_dbus_down(bus_);
    g_object_unref(bus_);
  }

  std::string shown, removed;

 private:
  static GDBusMessage* answer(GDBusConnection* connection, GDBusMessage* message, gboolean incoming,
                              gpointer self) {
    if (!incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
      return message;
    auto& service = *static_cast<NotificationService*>(self);
    char* text = g_variant_print(g_dbus_message_get_body(message), FALSE);
    bool is_new = std::string_view(g_dbus_message_get_member(message)) == "Notify";
    (is_new ? service.shown : service.removed) = text;
    g_free(text);
    auto* reply = g_dbus_message_new_method_reply(message);
    if (is_new) g_dbus_message_set_body(reply, g_variant_new("(u)", 7));
    g_dbus_connection_send_message(connection, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
    g_object_unref(reply);
    g_object_unref(message);
    if (is_new)
      g_dbus_connection_emit_signal(connection, nullptr, "/org/freedesktop/Notifications",
                                    "org.freedesktop.Notifications", "ActionInvoked",
                                    g_variant_new("(us)", 7, "default"), nullptr);
    return nullptr;
  }

  GTestDBus* bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
  GDBusConnection* connection_ = nullptr;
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
