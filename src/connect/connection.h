#pragma once

#include <map>

#include "connect/authentication.h"
#include "connect/inputs.h"

namespace vostel::connect {

/// A server to sign in at: a jump host, or the host at the end of the way.
struct RouteServer {
  HostKeyTarget target;
  Credential credential;
};

/// The way to a host: the jump hosts in their order, and the host itself as the last.
using Route = std::vector<RouteServer>;

/// A signed-in way to a host, with the connections to the jump hosts that carry it. Those who use it share
/// it; dropping it closes all.
///
///     auto shell = CO_TRY(co_await connection->ssh().open_session());
class Connection {
 public:
  ~Connection();

  /// The one to the host itself. Its host_key() and end_reason() tell what pages want to know.
  wire::ssh::Connection& ssh() const { return *connections_.back(); }

  /// What it was made for.
  const ConnectInput& input() const { return input_; }

  /// Who is signed in at the host.
  const std::string& username() const { return username_; }

  /// An error that happened at the host, told with the way that leads there.
  std::string describe(std::string_view error) const { return context_ + std::string(error); }

  /// For those who may still have to clear up on the host: as long as they hold this, disconnect() waits, but
  /// no longer than a second.
  std::shared_ptr<const void> stay() const { return stay_; }

  /// Takes leave of the host and then of the jump hosts, the last one first, for at most 5 seconds each.
  /// Fails when the host's connection couldn't take it; that it didn't answer in time is fine.
  Task<Result<void>> disconnect(std::string text = {}, std::string language = {});

 private:
  friend class RouteWalk;
  Connection() = default;
  std::vector<std::unique_ptr<wire::ssh::Connection>> connections_;  ///< the host's own is the last
  std::string context_;
  ConnectInput input_;
  std::string username_;
  std::shared_ptr<const void> stay_ = std::make_shared<char>();
};

/// Lets go of a connection that one was using. The last user takes leave of the host.
Task<Result<void>> leave(std::shared_ptr<Connection> connection);

/// The signature algorithms of the keys by which servers are known that have several, by host_port_key().
using KnownKeyAlgorithms = std::map<std::string, std::vector<std::string>>;

struct RouteOptions {
  std::optional<std::chrono::seconds> keep_alive;
  vault::VaultManagerState& vault;
  const SignWithSecurityKey& sign;
  KnownKeyAlgorithms& known_key_algorithms;  ///< learned on the way
};

/// Why somebody didn't get to the end of a way.
struct RouteError {
  std::string text;
  bool refused = false;  ///< the server or the user was, so trying again would change nothing
};

/// Connects to each server through the one before it, checks its key and signs in. A failure names the server
/// where it happened, if there are several, and tells all causes. What the arguments refer to outlives the
/// task.
Task<Result<std::shared_ptr<Connection>, RouteError>> connect_route(const Route& route,
                                                                    const ConnectInput& input, Asker& asker,
                                                                    const RouteOptions& options);

}  // namespace vostel::connect
