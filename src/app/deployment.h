#pragma once

#include <string_view>

/// The settings of those who run the service and publish releases. Addresses have no slash at their end.
namespace vostel::app {

inline constexpr char production_api[] = "https://api.vostel.invalid";
inline constexpr char staging_api[] = "https://api.staging.vostel.invalid";

/// The key-transparency log of each service. `vrf_key` has 64 hexadecimal digits; while it is empty, the
/// service's accounts have no log. Epochs are certified for `domain`.
struct ServiceLog {
  std::string_view origin, vrf_key, domain;
};
inline constexpr ServiceLog key_logs[] = {{production_api, "", ""}, {staging_api, "", ""}};
static_assert(key_logs[0].vrf_key.empty() || !key_logs[0].domain.empty(),
              "without a domain nobody vouches for what the log shows");

// See update/program.h. A build without these keys accepts no updates.
inline constexpr char updater_key[] = "";
inline constexpr char manifest_keys[] = "";

}  // namespace vostel::app
