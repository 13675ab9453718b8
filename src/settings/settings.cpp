/*
 * Interprets members of the settings store. Pages can set these to anything, so each reader checks
 * the type and has a fallback.
 */
#include "settings/settings.h"

namespace vostel::settings {

using namespace std::chrono_literals;

std::optional<std::string_view> Settings::text(std::string_view key) const {
  auto* value = file_.find(key);
  if (!value || !value->is_string()) return {};
  // The view points into the store and is valid only until its next change.
  return std::string_view(value->get_string());
}

HostKeyPolicy Settings::host_key_policy() const {
  // Only a missing key means the default; a value that isn't a string ends at `always`.
  if (!file_.find("sshHostKeyPolicy")) return HostKeyPolicy::password;
  auto policy = text("sshHostKeyPolicy");
  if (policy == "password") return HostKeyPolicy::password;
  if (policy == "refuse") return HostKeyPolicy::refuse;
  return HostKeyPolicy::always;  // also if the value is invalid: it is safer to ask
}

std::optional<std::chrono::seconds> Settings::keepalive() const {
  auto interval = text("sshKeepalive");
  if (interval == "off") return {};
  if (interval == "15s") return 15s;
  if (interval == "60s") return 60s;
  // Also for a missing or unknown value, such as "20s".
  return 30s;
}

bool Settings::session_log(std::string_view user_id) const {
  auto* users = file_.find("sessionLogsByUser");
  // The log stays off unless the account's own entry is a boolean.
  auto* chosen = users && users->is_object() ? users->get_object().if_contains(user_id) : nullptr;
  return chosen && chosen->is_bool() && chosen->get_bool();
}

std::optional<std::string> Settings::self_hosted_url() const {
  return text("selfHostedUrl").transform([](auto url) { return std::string(url); });
}

}  // namespace vostel::settings
