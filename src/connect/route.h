#pragma once

#include <map>

#include "connect/authentication.h"
#include "connect/connection.h"

namespace vostel::connect {

/// A server to sign in to: a jump host, or the host at the end of the route.
struct RouteServer {
  HostKeyTarget target;
  Credential credential;
};

/// The route to a host: the jump hosts in order, followed by the host itself.
using Route = std::vector<RouteServer>;

/// For servers with several keys: the signature algorithms of the known key, by Server::place().
using KnownKeyAlgorithms = std::map<std::string, std::vector<std::string>>;

using SpentCodes = std::map<std::string, SpentCode>;  ///< by Server::place()

struct RouteOptions {
  std::optional<std::chrono::seconds> keep_alive;
  vault::HostManagerState& hosts;
  vault::VaultManagerState& vault;
  const SignWithSecurityKey& sign;
  KnownKeyAlgorithms& known_key_algorithms;  ///< extended while connecting
  SpentCodes& spent_codes;                   ///< the same
};

/// Why connecting along a route failed.
struct RouteError {
  std::string text;
  bool refused = false;  ///< the user or a server said no, so retrying is useless
};

/// Connects to each server through the one before it, checks its key and signs in. An error names the server,
/// if there are several, and contains all causes. Everything that the arguments refer to must outlive the
/// task.
Task<Result<std::shared_ptr<Connection>, RouteError>> connect_route(const Route& route,
                                                                    const ConnectInput& input, Asker& asker,
                                                                    const RouteOptions& options);

}  // namespace vostel::connect
