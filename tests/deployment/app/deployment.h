#pragma once

#include <cstdlib>
#include <string>
#include <vector>

/// Stands in for src/app/deployment.h in the program that tests of the pages update, and in no other: there,
/// whoever starts it says who makes its releases.
namespace vostel::app {

inline std::string named(const char* variable) {
  auto* value = std::getenv(variable);
  return value ? value : "";
}

inline const std::string production_api = named("VOSTEL_TEST_SERVICE"), staging_api;

struct ServiceLog {
  std::string_view origin, vrf_key, domain;
};
inline const std::vector<ServiceLog> key_logs;

inline const std::string updater_key = named("VOSTEL_TEST_UPDATER_KEY"),
                         manifest_keys = named("VOSTEL_TEST_MANIFEST_KEYS");

}  // namespace vostel::app
