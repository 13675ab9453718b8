#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "people/transparency/known_logs.h"
#include "record/record.h"
#include "update/program.h"

namespace vostel::app {

/// The deployment that this build uses, for pages.
struct Environment {
  std::string environment;
  std::string apiUrl;
  std::string releaseApiUrl;
  record::Nullable<std::string> buildChannel;
  std::string deeplinkScheme;
};
BOOST_DESCRIBE_STRUCT(Environment, (), (environment, apiUrl, releaseApiUrl, buildChannel, deeplinkScheme))

/// Returns the deployment for a build's identifier, or nothing if the identifier is unknown.
std::optional<Environment> environment_of(std::string_view identifier);

/// The key-transparency logs of all deployments.
people::KnownLogs service_logs();

/// Returns the publisher of the releases for the build with this identifier.
update::Publisher publisher_of(std::string_view identifier);

/// Returns the script that defines the environment, or null, as a frozen global in every page.
std::string environment_script(const std::optional<Environment>& environment);

/// The name under which the credential store keeps this build's record.
std::string credential_name(std::string_view identifier);

}  // namespace vostel::app
