#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "settings/store_file.h"

namespace vostel::settings {

/// What to do with the key of an unknown host.
enum class HostKeyPolicy { password, always, refuse };

/// The settings in `settings.local.json` that the back end uses. Each call reads the current value, so
/// changes apply to the next connection. A missing or invalid value results in the default; an invalid host
/// key policy in `always`, the safer choice.
class Settings {
 public:
  explicit Settings(const StoreFile& file) : file_(file) {}

  HostKeyPolicy host_key_policy() const;
  std::optional<std::chrono::seconds> keepalive() const;  ///< empty if the user turned it off
  bool session_log(std::string_view user_id) const;       ///< whether this account logs its terminal sessions
  std::optional<std::string> self_hosted_url() const;     ///< the base address of the account's own server

 private:
  std::optional<std::string_view> text(std::string_view key) const;

  const StoreFile& file_;
};

}  // namespace vostel::settings
