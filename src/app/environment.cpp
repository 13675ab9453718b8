/*
 * Derives everything that depends on the deployment from the build's identifier or from the
 * constants in deployment.h: service addresses, key logs, publisher, the script for pages and the
 * credential name. The functions share no state and can be called in any order.
 */
#include "app/environment.h"

#include "app/deployment.h"
#include "base/encoding.h"

namespace vostel::app {

std::optional<Environment> environment_of(std::string_view identifier) {
  auto of = [](std::string name, std::string url, record::Nullable<std::string> channel, std::string scheme) {
    return Environment{std::move(name), url, url, std::move(channel), std::move(scheme)};
  };
  if (identifier == "com.corvane.vostel") return of("prod", production_api, {}, "vostel");
  if (identifier == "com.corvane.vostel.test") return of("staging", staging_api, "test", "vostel-test");
  return {};
}

people::KnownLogs service_logs() {
  people::KnownLogs logs;
  for (auto& [origin, vrf_key, domain] : key_logs) {
    // A key that doesn't decode to exactly 32 bytes leaves its service out of the result.
    auto key = from_hex(vrf_key).and_then(exactly<32>);
    if (!key) continue;
    people::KtLog log{*key, {}};
    if (!domain.empty()) log.domain = domain;
    logs.emplace(origin, std::move(log));
  }
  return logs;
}

update::Publisher publisher_of(std::string_view identifier) {
  // Unknown identifiers get the production address here, whereas `environment_of` returns nothing
  // for them.
  return {identifier == "com.corvane.vostel.test" ? staging_api : production_api, updater_key, manifest_keys};
}

std::string environment_script(const std::optional<Environment>& environment) {
  return "Object.defineProperty(window, \"__VOSTEL_ENVIRONMENT__\", { value: Object.freeze(" +
         record::to_text(environment) + "), writable: false, configurable: false });";
}

std::string credential_name(std::string_view identifier) {
  constexpr std::string_view ours = "com.corvane.vostel";
  // "com.corvane.vostel.test" becomes "com.vostel.vault.test". A changed result would no longer
  // find records stored under the earlier name.
  if (identifier.starts_with(ours)) return "com.vostel.vault" + std::string(identifier.substr(ours.size()));
  return std::string(identifier) + ".vault";
}

}  // namespace vostel::app
