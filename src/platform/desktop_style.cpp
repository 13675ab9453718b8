/*
 * Follows the desktop's color scheme through the settings portal on the session bus. The
 * constructor subscribes to changes and asks once for the current value; both ways end in take,
 * which unwraps the value and reports only a real change. Without a session bus, nothing is
 * subscribed and the style stays as it began.
 */
#include "platform/desktop_style.h"

namespace vostel::platform {
namespace {

constexpr auto *portal = "org.freedesktop.portal.Desktop", *place = "/org/freedesktop/portal/desktop",
               *settings = "org.freedesktop.portal.Settings", *group = "org.freedesktop.appearance",
               *name = "color-scheme";
constexpr uint32_t prefers_dark = 1;

}  // namespace

DesktopStyle::DesktopStyle(std::function<void()> changed)
    : changed_(std::move(changed)),
      end_(g_cancellable_new()),
      bus_(g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr)) {
  if (!bus_) return;
  auto hear = [](GDBusConnection*, const char*, const char*, const char*, const char*, GVariant* news,
                 void* self) {
    const char* changed = nullptr;
    GVariant* value = nullptr;
    // The `&` borrows the strings from the message, but `v` hands over a reference, which must be
    // released.
    g_variant_get(news, "(&s&sv)", nullptr, &changed, &value);
    // The subscription filters by group only, so other settings of that group arrive here, too.
    if (std::string_view(changed) == name) static_cast<DesktopStyle*>(self)->take(value);
    g_variant_unref(value);
  };
  // Subscribing before asking ensures that a change in between isn't missed.
  subscription_ = g_dbus_connection_signal_subscribe(bus_.get(), portal, settings, "SettingChanged", place,
                                                     group, G_DBUS_SIGNAL_FLAGS_NONE, hear, this, nullptr);
  auto read = [](GObject* bus, GAsyncResult* result, void* self) {
    auto* answer = g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, nullptr);
    if (!answer) return;  // no such portal, or this object no longer exists
    GVariant* value = nullptr;
    g_variant_get(answer, "(v)", &value);
    static_cast<DesktopStyle*>(self)->take(value);
    g_variant_unref(value);
    g_variant_unref(answer);
  };
  g_dbus_connection_call(bus_.get(), portal, place, settings, "Read", g_variant_new("(ss)", group, name),
                         G_VARIANT_TYPE("(v)"), G_DBUS_CALL_FLAGS_NONE, -1, end_.get(), read, this);
}

DesktopStyle::~DesktopStyle() {
  // A pending call then finishes with an error, even if its answer has already arrived, so its
  // callback returns before it touches this object.
  g_cancellable_cancel(end_.get());
  if (bus_) g_dbus_connection_signal_unsubscribe(bus_.get(), subscription_);
}

void DesktopStyle::take(GVariant* scheme) {
  if (g_variant_is_of_type(scheme, G_VARIANT_TYPE_VARIANT)) {  // an answer has one in another
    auto* inner = g_variant_get_variant(scheme);
    take(inner);
    g_variant_unref(inner);
    return;
  }
  bool dark =
      g_variant_is_of_type(scheme, G_VARIANT_TYPE_UINT32) && g_variant_get_uint32(scheme) == prefers_dark;
  // The new value is stored first, so `changed_` already sees it in is_dark().
  if (std::exchange(is_dark_, dark) != dark) changed_();
}

}  // namespace vostel::platform
