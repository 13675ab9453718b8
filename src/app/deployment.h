#pragma once

#include <string_view>

/// What belongs to whoever runs the service and publishes releases. Addresses have no slash at their end.
namespace vostel::app {

inline constexpr char production_api[] = "https://api.vostel.invalid";
inline constexpr char staging_api[] = "https://api.staging.vostel.invalid";

/// The key-transparency log of each, by the 64 hexadecimal digits of its VRF key. As long as there are none
/// its accounts have no log. Epochs are certified for the domain.
struct ServiceLog {
  std::string_view origin, vrf_key, domain;
};
inline constexpr ServiceLog key_logs[] = {{production_api, "", ""}, {staging_api, "", ""}};
static_assert(key_logs[0].vrf_key.empty() || !key_logs[0].domain.empty(),
              "without a domain nobody vouches for what the log shows");

// See update/program.h. A build without these keys takes no updates.
inline constexpr char updater_key[] = "";
inline constexpr char manifest_keys[] = "";

}  // namespace vostel::app
