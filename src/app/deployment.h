#pragma once

#include <string_view>

/// Addresses that belong to whoever runs the service, without a slash at their end.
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

}  // namespace vostel::app
