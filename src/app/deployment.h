#pragma once

/// Addresses that belong to whoever runs the service, without a slash at their end.
namespace vostel::app {

inline constexpr char production_api[] = "https://api.vostel.invalid";
inline constexpr char staging_api[] = "https://api.staging.vostel.invalid";

}  // namespace vostel::app
