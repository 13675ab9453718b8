#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "people/transparency/known_logs.h"
#include "record/record.h"
#include "update/program.h"

namespace vostel::app {

/// The deployment that this build talks to, as its pages see it.
struct Environment {
  std::string environment;
  std::string apiUrl;
  std::string releaseApiUrl;
  record::Nullable<std::string> buildChannel;
  std::string deeplinkScheme;
};
BOOST_DESCRIBE_STRUCT(Environment, (), (environment, apiUrl, releaseApiUrl, buildChannel, deeplinkScheme))

/// What the build's identifier stands for; nothing for one that isn't ours.
std::optional<Environment> environment_of(std::string_view identifier);

/// The key-transparency logs of all deployments.
people::KnownLogs service_logs();

/// Who makes the releases of the build with this identifier.
update::Publisher publisher_of(std::string_view identifier);

/// Gives every page the environment as a frozen global, or null.
std::string environment_script(const std::optional<Environment>& environment);

/// The name under which the credential store keeps this build's record.
std::string credential_name(std::string_view identifier);

}  // namespace vostel::app
