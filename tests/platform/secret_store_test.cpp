#include "platform/secret_store.h"

#include <gio/gio.h>
#include <gtest/gtest.h>
#include <libsecret/secret.h>

#include <cstdlib>

#include "support/desktop_service.h"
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
  explicit LockedSecretService(bool hides) : hides_(hides) {}
  ~LockedSecretService() { secret_service_disconnect(); }

 private:
  void answer(GDBusMessage* call) {
    std::string_view method = g_dbus_message_get_member(call);
    const char* body = "()";
    if (method == "GetAll") body = "({'Locked': <true>},)";
    if (method == "OpenSession") body = "(<''>, objectpath '/session')";
    if (method == "ReadAlias") body = "(objectpath '/collection',)";
    if (method == "SearchItems")
      body = hides_ ? "(@ao [], @ao [])" : "(@ao [], [objectpath '/collection/item'])";
    if (method == "Unlock") {
      body = "(@ao [], objectpath '/prompt')";
      outcome_ = "(true, <@ao []>)";
    }
    if (method == "CreateItem") {
      body = "(objectpath '/', objectpath '/prompt')";
      outcome_ = "(true, <objectpath '/'>)";
    }
    // The session's own encryption is more than this service can do.
    bool too_much = g_str_has_prefix(g_dbus_message_get_arg0(call) ?: "", "dh-");
    auto* reply = too_much ? g_dbus_message_new_method_error_literal(
                                 call, "org.freedesktop.DBus.Error.NotSupported", "")
                           : g_dbus_message_new_method_reply(call);
    if (!too_much) g_dbus_message_set_body(reply, g_variant_new_parsed(body));
    desktop_.send(reply);
    if (method == "Prompt")
      desktop_.emit("/prompt", "org.freedesktop.Secret.Prompt", "Completed", g_variant_new_parsed(outcome_));
  }

  const bool hides_;
  const char* outcome_ = "()";  ///< of the next question
  test::DesktopService desktop_{"org.freedesktop.secrets", [this](auto* call) { answer(call); }};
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
