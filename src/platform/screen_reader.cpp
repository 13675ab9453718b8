/*
 * Asks the desktop's accessibility service for the address of its own bus, connects there and
 * looks through the events that programs have registered for. Only a listener for things that
 * begin to show counts as a screen reader. A failure to connect or to get an answer gives false.
 */
#include "platform/screen_reader.h"

#include <gio/gio.h>

#include <string_view>

#include "platform/gobject.h"

namespace vostel::platform {
namespace {

constexpr int longest_wait = 5000;  // milliseconds

/// Returns null if there is no bus, or nobody who responds.
GVariant* ask(GDBusConnection* bus, const char* service, const char* path, const char* interface,
              const char* method) {
  if (!bus) return nullptr;
  // Without auto-start, the question doesn't itself start the service it asks about.
  return g_dbus_connection_call_sync(bus, service, path, interface, method, nullptr, nullptr,
                                     G_DBUS_CALL_FLAGS_NO_AUTO_START, longest_wait, nullptr, nullptr);
}

}  // namespace

bool has_screen_reader() {
  GObjectRef<GDBusConnection> session(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr));
  auto* found = ask(session.get(), "org.a11y.Bus", "/org/a11y/bus", "org.a11y.Bus", "GetAddress");
  if (!found) return false;
  const char* address = nullptr;
  g_variant_get(found, "(&s)", &address);
  auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                    G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
  GObjectRef<GDBusConnection> bus(
      g_dbus_connection_new_for_address_sync(address, flags, nullptr, nullptr, nullptr));
  // Freed only now, because address points into it.
  g_variant_unref(found);

  constexpr auto* registry = "org.a11y.atspi.Registry";
  auto* events = ask(bus.get(), registry, "/org/a11y/atspi/registry", registry, "GetRegisteredEvents");
  if (!events) return false;
  // Magnifiers and keyboards on the screen only follow the focus.
  bool hears = false;
  // The answer is a tuple whose first member is the array of listener and event pairs.
  auto* list = g_variant_get_child_value(events, 0);
  for (gsize i = 0; i < g_variant_n_children(list); i++) {
    const char *listener, *event;
    // Both strings are borrowed from list, so they aren't freed here and must not be used after it
    // is released.
    g_variant_get_child(list, i, "(&s&s)", &listener, &event);
    hears = hears || std::string_view(event).starts_with("Object:StateChanged:Showing");
  }
  g_variant_unref(list);
  g_variant_unref(events);
  return hears;
}

}  // namespace vostel::platform
