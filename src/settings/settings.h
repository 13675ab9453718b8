#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "settings/store_file.h"

namespace vostel::settings {

/// What to do with the key of a server that isn't known yet.
enum class HostKeyPolicy { password, always, refuse };

/// What the user chose in `settings.local.json`, as far as the back end minds it. Read anew at every call, so
/// a change counts from the next connection on; a missing or senseless value gives the default, which for a
/// senseless policy is the careful one.
class Settings {
 public:
  explicit Settings(const StoreFile& file) : file_(file) {}

  HostKeyPolicy host_key_policy() const;
  std::optional<std::chrono::seconds> keepalive() const;  ///< none: the user wants no keep-alive
  bool session_log(std::string_view user_id) const;       ///< whether this account logs its terminal sessions
  std::optional<std::string> self_hosted_url() const;     ///< the base address of the account's own server

 private:
  std::optional<std::string_view> text(std::string_view key) const;

  const StoreFile& file_;
};

}  // namespace vostel::settings
