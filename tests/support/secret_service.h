#pragma once

#include <libsecret/secret.h>

#include <string>
#include <string_view>

#include "support/desktop_service.h"

namespace vostel::test {

/// The desktop's secret service with one collection for one secret text. Change its state only while it has
/// no call to answer.
class SecretService {
 public:
  ~SecretService() {
    secret_service_disconnect();
    if (secret_) g_variant_unref(secret_);
  }

  bool has_collection = true;  ///< where new texts go
  bool locked = false;
  bool hides = false;     ///< shows nothing of what is in a locked collection
  bool declines = false;  ///< the user dismisses each question that the service asks

 private:
  /// The reply's body, in GVariant's text format. `outcome_` is set when the user is asked first.
  std::string answer(std::string_view method, GVariant* arguments) {
    bool shown = secret_ && !(locked && hides);
    if (method == "GetAll")
      return locked ? "({'Locked': <true>},)" : "({'Locked': <false>, 'Items': <@ao []>},)";
    if (method == "OpenSession") return "(<''>, objectpath '/session')";
    if (method == "ReadAlias") return has_collection ? "(objectpath '/collection',)" : "(objectpath '/',)";
    if (method == "SearchItems") {
      if (!shown) return "(@ao [], @ao [])";
      return locked ? "(@ao [], [objectpath '/collection/item'])"
                    : "([objectpath '/collection/item'], @ao [])";
    }
    if (method == "Unlock") {
      GVariant* wanted = g_variant_get_child_value(arguments, 0);
      bool wants_nothing = g_variant_n_children(wanted) == 0;
      g_variant_unref(wanted);
      if (wants_nothing) return "(@ao [], objectpath '/')";
      if (declines) return ask("<@ao []>", "(@ao [], objectpath '/prompt')");
      locked = false;
      return "([objectpath '/collection', objectpath '/collection/item'], objectpath '/')";
    }
    if (method == "CreateCollection") {
      // Without its question, since libsecret never frees that one.
      if (declines) return "(objectpath '/', objectpath '/')";
      has_collection = true;
      return "(objectpath '/collection', objectpath '/')";
    }
    if (method == "CreateItem") {
      if (locked) return ask("<objectpath '/'>", "(objectpath '/', objectpath '/prompt')");
      secret_ = g_variant_get_child_value(arguments, 1);
      return "(objectpath '/collection/item', objectpath '/')";
    }
    if (method == "GetSecrets") {
      char* text = g_variant_print(secret_, true);
      auto secrets = "({objectpath '/collection/item': " + std::string(text) + "},)";
      g_free(text);
      return secrets;
    }
    return "()";
  }
  std::string ask(std::string_view dismissed, std::string reply) {
    outcome_ = "(true, " + std::string(dismissed) + ")";
    return reply;
  }

  void take(GDBusMessage* call) {
    std::string_view method = g_dbus_message_get_member(call);
    const char* refusal = nullptr;
    // The session's own encryption is more than this service can do.
    if (g_str_has_prefix(g_dbus_message_get_arg0(call) ?: "", "dh-"))
      refusal = "org.freedesktop.DBus.Error.NotSupported";
    if (g_dbus_message_get_path(call) == std::string_view("/"))
      refusal = "org.freedesktop.DBus.Error.UnknownObject";
    if (method == "CreateItem" && !has_collection) refusal = "org.freedesktop.Secret.Error.NoSuchObject";
    if (refusal) return desktop_.send(g_dbus_message_new_method_error_literal(call, refusal, ""));

    auto* reply = g_dbus_message_new_method_reply(call);
    auto body = answer(method, g_dbus_message_get_body(call));
    g_dbus_message_set_body(reply, g_variant_new_parsed(body.c_str()));
    desktop_.send(reply);
    if (method == "Prompt")
      desktop_.emit("/prompt", "org.freedesktop.Secret.Prompt", "Completed",
                    g_variant_new_parsed(outcome_.c_str()));
  }

  std::string outcome_;  ///< of the next question
  GVariant* secret_ = nullptr;
  DesktopService desktop_{"org.freedesktop.secrets", [this](auto* call) { take(call); }};
};

}  // namespace vostel::test
