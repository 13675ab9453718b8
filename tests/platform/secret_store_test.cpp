#include "platform/secret_store.h"

#include <gio/gio.h>
#include <gtest/gtest.h>
#include <libsecret/secret.h>

#include <cstdlib>

#include "support/temp_folder.h"

namespace vostel::platform {
namespace {

class NoSecretService : public testing::Test {
 protected:
  void SetUp() override { setenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=/nowhere", 1); }
  test::TempFolder folder_;
};

TEST_F(NoSecretService, OwnerOnlyFilesStandIn) {
  auto path = folder_ / "secrets";
  auto store = open_secret_store(path);
  EXPECT_EQ(store->read("a").value(), std::nullopt);
  ASSERT_TRUE(store->write("a", SecureString("text")));
  EXPECT_EQ(open_secret_store(path)->read("a").value()->view(), "text");
  EXPECT_EQ(fs::status(path / "a").permissions(), fs::perms::owner_read | fs::perms::owner_write);
  ASSERT_TRUE(store->remove("a"));
  ASSERT_TRUE(store->remove("a"));
  EXPECT_EQ(store->read("a").value(), std::nullopt);
}

TEST_F(NoSecretService, SecretsOfAServiceThatIsAwayAreNotAbsent) {
  ASSERT_TRUE(write_file(folder_ / "in-secret-service", {}));
  auto read = open_secret_store(folder_.path())->read("a");
  ASSERT_FALSE(read);
  EXPECT_EQ(read.error().kind, SecretStoreError::Kind::unavailable);
}

/// A desktop whose secret service keeps one text in a locked collection, and whose user dismisses every
/// question that the service asks. Some services `hide` what is in a locked collection.
class LockedSecretService {
 public:
  explicit LockedSecretService(bool hides) : hides_(hides) {
    g_test_dbus_up(bus_);
    auto flags = static_cast<GDBusConnectionFlags>(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                   G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    connection_ = g_dbus_connection_new_for_address_sync(g_test_dbus_get_bus_address(bus_), flags, nullptr,
                                                         nullptr, nullptr);
    g_dbus_connection_add_filter(connection_, answer, this, nullptr);
    GVariant* owned = g_dbus_connection_call_sync(
        connection_, "org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus", "RequestName",
        g_variant_new("(su)", "org.freedesktop.secrets", 0), nullptr, G_DBUS_CALL_FLAGS_NONE, -1, nullptr,
        nullptr);
    g_variant_unref(owned);
  }
  ~LockedSecretService() {
    secret_service_disconnect();
    g_dbus_connection_close_sync(connection_, nullptr, nullptr);
    g_object_unref(connection_);
    g_test_dbus_down(bus_);
    g_object_unref(bus_);
  }

 private:
  static GDBusMessage* answer(GDBusConnection* connection, GDBusMessage* message, gboolean incoming,
                              gpointer self) {
    if (!incoming || g_dbus_message_get_message_type(message) != G_DBUS_MESSAGE_TYPE_METHOD_CALL)
      return message;
    auto& service = *static_cast<LockedSecretService*>(self);
    std::string_view method = g_dbus_message_get_member(message);
    const char* body = "()";
    if (method == "GetAll") body = "({'Locked': <true>},)";
    if (method == "OpenSession") body = "(<''>, objectpath '/session')";
    if (method == "ReadAlias") body = "(objectpath '/collection',)";
    if (method == "SearchItems")
      body = service.hides_ ? "(@ao [], @ao [])" : "(@ao [], [objectpath '/collection/item'])";
    if (method == "Unlock") {
      body = "(@ao [], objectpath '/prompt')";
      service.outcome_ = "(true, <@ao []>)";
    }
    if (method == "CreateItem") {
      body = "(objectpath '/', objectpath '/prompt')";
      service.outcome_ = "(true, <objectpath '/'>)";
    }
    // The session's own encryption is more than this service can do.
    bool too_much = g_str_has_prefix(g_dbus_message_get_arg0(message) ?: "", "dh-");
    GDBusMessage* reply = too_much ? g_dbus_message_new_method_error_literal(
                                         message, "org.freedesktop.DBus.Error.NotSupported", "")
                                   : g_dbus_message_new_method_reply(message);
    if (!too_much) g_dbus_message_set_body(reply, g_variant_new_parsed(body));
    g_dbus_connection_send_message(connection, reply, G_DBUS_SEND_MESSAGE_FLAGS_NONE, nullptr, nullptr);
    g_object_unref(reply);
    g_object_unref(message);
    if (method == "Prompt")
      g_dbus_connection_emit_signal(connection, nullptr, "/prompt", "org.freedesktop.Secret.Prompt",
                                    "Completed", g_variant_new_parsed(service.outcome_), nullptr);
    return nullptr;
  }

  GTestDBus* bus_ = g_test_dbus_new(G_TEST_DBUS_NONE);
  GDBusConnection* connection_ = nullptr;
  bool hides_;
  const char* outcome_ = "()";  ///< of the next question
};

TEST(LockedSecrets, AreNeitherAbsentNorReplaced) {
  for (bool hides : {false, true}) {
    SCOPED_TRACE(hides);
    test::TempFolder folder;
    LockedSecretService service(hides);
    auto store = open_secret_store(folder / "secrets");
    auto read = store->read("a");
    ASSERT_FALSE(read);
    EXPECT_EQ(read.error().kind, SecretStoreError::Kind::unavailable);
    EXPECT_FALSE(store->write("a", SecureString("text")));
  }
}

}  // namespace
}  // namespace vostel::platform
