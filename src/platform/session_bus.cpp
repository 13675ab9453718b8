#include "platform/session_bus.h"

#include <gio/gio.h>

namespace vostel::platform {

void outlive_session_bus() {
  // Never released: GLib would open a new connection for its next user, and end the process with that one.
  static GDBusConnection* const bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
  if (bus) g_dbus_connection_set_exit_on_close(bus, false);
}

}  // namespace vostel::platform
