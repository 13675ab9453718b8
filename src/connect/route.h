#pragma once

#include "connect/authentication.h"
#include "connect/host_key.h"

namespace vostel::connect {

/// A server to sign in at: a jump host, or the host at the end of the way.
struct RouteServer {
  HostKeyTarget target;
  Credential credential;
};

/// The way to a host: the jump hosts in their order, and the host itself as the last.
using Route = std::vector<RouteServer>;

/// A host that one is signed in at, with the connections to the jump hosts that carry it. Dropping it closes
/// them all.
///
///     auto shell = CO_TRY(co_await host.connection().open_session());
class HostConnection {
 public:
  HostConnection(HostConnection&&) = default;
  HostConnection& operator=(HostConnection&&) = default;
  ~HostConnection();

  /// The one to the host itself. Its host_key() and end_reason() tell what pages want to know.
  wire::ssh::Connection& connection() const { return *connections_.back(); }

  /// An error that happened at the host, told with the way that leads there.
  std::string describe(std::string_view error) const { return context_ + std::string(error); }

  /// Takes leave of the host and then of the jump hosts, the last one first, for at most 5 seconds each.
  /// Fails when the host's connection couldn't take it; that it didn't answer in time is fine.
  Task<Result<void>> disconnect(std::string text = {}, std::string language = {});

 private:
  friend class RouteWalk;
  HostConnection() = default;
  std::vector<std::unique_ptr<wire::ssh::Connection>> connections_;  ///< the host's own is the last
  std::string context_;
};

enum class JumpStage { connecting, verified, signedIn };
BOOST_DESCRIBE_ENUM(JumpStage, connecting, verified, signedIn)

struct RouteOptions {
  std::optional<std::chrono::seconds> keep_alive;
  CheckHostKey check_host_key;
  std::function<SignInContext(const RouteServer&)> sign_in;
  /// Gets every private key that had to be read to sign in.
  std::function<void(const Credential::Key&, wire::PrivateKey)> key_parsed;
  /// Told of every step on a way with jump hosts; may be empty.
  std::function<void(const RouteServer&, JumpStage)> progress = {};
};

/// Connects to each server through the one before it, checks its key and signs in. A failure names the server
/// where it happened, if there are several; its detail tells all causes. The route outlives the task.
Task<Result<HostConnection>> connect_route(const Route& route, RouteOptions options);

}  // namespace vostel::connect
