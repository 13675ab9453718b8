/*
 * Shows notifications through the desktop's D-Bus service and reports clicks on them. show() and
 * remove() go through call(), which blocks for the answer on a connection that connect() opens at
 * first use and again after it was closed. Clicks arrive in hear() on a thread of GLib, possibly
 * before show() knows the number of its notification. The sets and the counter under
 * numbers_mutex_ settle this: such a click is stored, and show() reports it.
 */
#include "platform/notifications.h"

#include <gio/gio.h>

#include <mutex>
#include <set>

namespace vostel::platform {
namespace {

constexpr const char* service = "org.freedesktop.Notifications";
constexpr const char* path = "/org/freedesktop/Notifications";

Error taken(GError* error) {
  Error taken{error->message, error->message};
  g_error_free(error);
  return taken;
}

/// Communicates with the desktop's notification service over a separate connection.
class DesktopNotifications final : public Notifications {
 public:
  ~DesktopNotifications() override {
    if (!bus_) return;
    // The filter has a bare pointer to this object, so it is removed first. The connection can be
    // closed because it isn't the one that the whole process shares.
    g_dbus_connection_remove_filter(bus_, filter_);
    g_dbus_connection_close_sync(bus_, nullptr, nullptr);
    g_object_unref(bus_);
  }

  Result<uint32_t> show(const std::string& title, const std::string& body) override {
    // The service interprets markup in the body, but host names and the like are plain text.
    char* text = g_markup_escape_text(body.c_str(), -1);
    GVariantBuilder actions, hints;
    g_variant_builder_init(&actions, G_VARIANT_TYPE("as"));
    // Actions come in pairs of key and label; the key "default" stands for a click on the
    // notification itself.
    g_variant_builder_add(&actions, "s", "default");
    g_variant_builder_add(&actions, "s", "Open vostel");
    g_variant_builder_init(&hints, G_VARIANT_TYPE("a{sv}"));
    constexpr auto* icon = "";  // vostel installs none, and some desktops draw a broken one for unknown names
    // g_variant_new() consumes both builders and copies the strings, so text can be freed right
    // after. The 0 replaces no earlier notification, and -1 leaves the duration to the desktop.
    auto* arguments =
        g_variant_new("(susssasa{sv}i)", "vostel", 0u, icon, title.c_str(), text, &actions, &hints, -1);
    g_free(text);
    {
      std::lock_guard lock(numbers_mutex_);
      ++being_shown_;
    }
    auto answer = call("Notify", arguments, G_VARIANT_TYPE("(u)"));
    uint32_t number = 0;
    if (answer) {
      g_variant_get(*answer, "(u)", &number);
      g_variant_unref(*answer);
    }
    // note_shown() comes first in the condition because it must also run after a failure, to lower
    // the counter. It has released its lock by the time chosen_ runs.
    if (note_shown(answer ? std::optional(number) : std::nullopt) && chosen_) chosen_();
    if (!answer) return std::unexpected(std::move(answer.error()));
    return number;
  }

  void remove(uint32_t number) override {
    {
      // Forgotten before the call, so that a click that comes meanwhile is ignored.
      std::lock_guard lock(numbers_mutex_);
      ours_.erase(number);
    }
    auto answer = call("CloseNotification", g_variant_new("(u)", number), nullptr);
    if (answer) g_variant_unref(*answer);
  }

 private:
  Result<GVariant*> call(const char* method, GVariant* arguments, const GVariantType* type) {
    // A new variant is floating, owned by nobody. Owning it here frees it even when connect()
    // fails and the call is never made.
    auto* owned = g_variant_ref_sink(arguments);
    struct Release {
      GVariant* value;
      ~Release() { g_variant_unref(value); }
    } release{owned};
    auto* bus = TRY(connect());
    GError* error = nullptr;
    constexpr int longest_wait = 5000;  // milliseconds
    auto* answer = g_dbus_connection_call_sync(bus, service, path, service, method, owned, type,
                                               G_DBUS_CALL_FLAGS_NONE, longest_wait, nullptr, &error);
    if (!answer) return std::unexpected(taken(error));
    return answer;
  }

  Result<GDBusConnection*> connect() {
    std::lock_guard lock(mutex_);
    if (bus_ && !g_dbus_connection_is_closed(bus_)) return bus_;
    GError* error = nullptr;
    char* address = g_dbus_address_get_for_bus_sync(G_BUS_TYPE_SESSION, nullptr, &error);
    if (!address) return std::unexpected(taken(error));
    auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    auto* bus = g_dbus_connection_new_for_address_sync(address, flags, nullptr, nullptr, &error);
    g_free(address);
    if (!bus) return std::unexpected(taken(error));
    if (bus_) g_object_unref(bus_);
    bus_ = bus;
    // Added before the match rule below, without which the bus doesn't pass on these signals, so
    // none can slip by in between.
    filter_ = g_dbus_connection_add_filter(bus_, hear, this, nullptr);
    auto* rule = g_variant_new(
        "(s)", "type='signal',interface='org.freedesktop.Notifications',member='ActionInvoked'");
    if (auto* done = g_dbus_connection_call_sync(bus_, "org.freedesktop.DBus", "/org/freedesktop/DBus",
                                                 "org.freedesktop.DBus", "AddMatch", rule, nullptr,
                                                 G_DBUS_CALL_FLAGS_NONE, -1, nullptr, nullptr))
      g_variant_unref(done);
    return bus_;
  }

  /// Stores the number of a notification that the desktop has shown, if any. Returns whether the user has
  /// already clicked it.
  bool note_shown(std::optional<uint32_t> number) {
    std::lock_guard lock(numbers_mutex_);
    if (number) ours_.insert(*number);
    // If the click on 7 came before the answer, is_ours(7) stored it and returned false; now 7 is
    // found here and show() reports it.
    bool chosen = number && chosen_early_.contains(*number);
    // Early clicks are kept until the last pending show() has its answer, as they may belong to
    // another one.
    if (--being_shown_ == 0) chosen_early_.clear();
    return chosen;
  }

  /// Every program receives the clicks on all notifications. Returns whether this one is ours.
  bool is_ours(uint32_t number) {
    std::lock_guard lock(numbers_mutex_);
    if (ours_.contains(number)) return true;
    if (being_shown_) chosen_early_.insert(number);
    return false;
  }

  static GDBusMessage* hear(GDBusConnection*, GDBusMessage* message, gboolean incoming, gpointer self) {
    bool chosen = incoming && g_dbus_message_get_message_type(message) == G_DBUS_MESSAGE_TYPE_SIGNAL &&
                  std::string_view(g_dbus_message_get_member(message)) == "ActionInvoked";
    auto* body = chosen ? g_dbus_message_get_body(message) : nullptr;
    // Returning the message passes it on; null would drop it. The type is checked because
    // g_variant_get() requires a match.
    if (!body || !g_variant_is_of_type(body, G_VARIANT_TYPE("(us)"))) return message;
    uint32_t number = 0;
    g_variant_get(body, "(u&s)", &number, nullptr);
    auto& notifications = *static_cast<DesktopNotifications*>(self);
    if (notifications.is_ours(number) && notifications.chosen_) notifications.chosen_();
    return message;
  }

  std::mutex numbers_mutex_;  ///< never held while waiting for the desktop
  std::set<uint32_t> ours_;
  size_t being_shown_ = 0;
  std::set<uint32_t> chosen_early_;  ///< clicked while some of our notifications had no number yet

  std::mutex mutex_;
  GDBusConnection* bus_ = nullptr;
  guint filter_ = 0;
};

}  // namespace

std::shared_ptr<Notifications> desktop_notifications() { return std::make_shared<DesktopNotifications>(); }

}  // namespace vostel::platform
