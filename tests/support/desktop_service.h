#pragma once

#include <gio/gio.h>

#include <functional>

namespace vostel::test {

/// A desktop service on a message bus of its own. This process uses that bus until the object is destroyed.
class DesktopService {
 public:
  /// `answer` is called for each call, on a thread of GIO, and must send() the reply.
  DesktopService(const char* name, std::function<void(GDBusMessage* call)> answer)
      : answer_(std::move(answer)) {
    g_test_dbus_up(bus_);
    auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    connection_ = g_dbus_connection_new_for_address_sync(g_test_dbus_get_bus_address(bus_), flags, nullptr,
                                                         nullptr, nullptr);
    g_dbus_connection_add_filter(connection_, take, this, nullptr);
    GVariant* owned = g_dbus_connection_call_sync(
        connection_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
        g_variant_new("(su)", name, 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr);
    g_variant_unref(owned);
  }
  ~DesktopService() {
    g_dbus_connection_close_sync(connection_, nullptr, nullptr);
    g_object_unref(connection_);
    g_test_dbus_down(bus_);
    g_object_unref(bus_);
  }

  /// Takes ownership of the reply.
  void send(GDBusMessage* reply) {
    g_dbus_connection_send_message(connection_, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
    g_object_unref(reply);
  }
  void emit(const char* path, const char* interface, const char* signal, GVariant* values) {
    g_dbus_connection_emit_signal(connection_, nullptr, path, interface, signal, values, nullptr);
  }

 private:
  static GDBusMessage* take(GDBusConnection*, GDBusMessage* message, gboolean incoming, gpointer self) {
    if (!incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
      return message;
    static_cast<DesktopService*>(self)->answer_(message);
    g_object_unref(message);
    return nullptr;
  }

  const std::function<void(GDBusMessage*)> answer_;
  GTestDBus* const bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
  GDBusConnection* connection_ = nullptr;
};

}  // namespace vostel::test
