#pragma once

#include <optional>
#include <string>

#include "base/result.h"

/// To which server an account belongs. Servers are told apart by their origin: scheme, host and port.
namespace vostel::account {

/// The service that this build belongs to. None for a build of somebody else's.
struct Service {
  std::optional<std::string> origin;
};

/// "https://Example.org:443/path" gives "https://example.org"; a WebSocket's address that of its web server.
Result<std::string> origin_of(std::string_view url);

/// How an account is recorded: with the service, or with a server that somebody runs.
struct ServerDescription {
  std::string auth_origin;
  std::string server_mode;                     ///< "cloud" or "standalone"
  std::optional<std::string> self_hosted_url;  ///< of a standalone one: where its paths are appended
};
/// Decides about the addresses that somebody gave for an account, once, when they are recorded. However they
/// were written, what comes back can be asked and compared as it stands.
Result<ServerDescription> check_server_mode(std::string_view auth_url, std::string server_mode,
                                            std::optional<std::string> self_hosted_url);

}  // namespace vostel::account
