#pragma once

#include <optional>
#include <string>

#include "base/result.h"

/// Which server an account belongs to. Servers are identified by their origin: scheme, host and port.
namespace vostel::account {

/// The service that this build belongs to. Builds by third parties have none.
struct Service {
  std::optional<std::string> origin;
};

/// "https://Example.org:443/path" gives "https://example.org". The address of a WebSocket gives the origin of
/// its web server.
Result<std::string> origin_of(std::string_view url);

/// How an account's server is recorded: the service, or a self-hosted server.
struct ServerDescription {
  std::string auth_origin;
  std::string server_mode;                     ///< "cloud" or "standalone"
  std::optional<std::string> self_hosted_url;  ///< only of a standalone one: the base of its paths
};
/// Checks and normalizes the addresses that were entered for an account, before they are recorded. The result
/// can be used for requests and comparisons without further changes.
Result<ServerDescription> check_server_mode(std::string_view auth_url, std::string server_mode,
                                            std::optional<std::string> self_hosted_url);

}  // namespace vostel::account
