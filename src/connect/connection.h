#pragma once

#include <span>

#include "connect/inputs.h"
#include "connect/known_hosts.h"
#include "vault/host.h"
#include "wire/ssh/connection.h"

namespace vostel::connect {

/// Whether a server is known to refuse requests that it doesn't support. Those of some network devices end
/// the whole connection instead, and the user's session with it.
bool is_tolerant(const wire::ssh::Connection& server);

/// A signed-in connection to a host, with the connections to the jump hosts that it runs through. Its users
/// share it. Destroying it closes all of them.
///
///     auto shell = CO_TRY(co_await connection->ssh().open_session());
class Connection {
 public:
  ~Connection();

  /// The connection to the host itself. Its host_key() and end_reason() are shown by pages.
  wire::ssh::Connection& ssh() const { return *connections_.back(); }

  /// The input with which it was opened.
  const ConnectInput& input() const { return input_; }

  /// Whether a server on the way asked for a one-time code. It will ask for another one next time.
  bool took_code() const { return took_code_; }

  /// Where it leads.
  const Server& server() const { return server_; }
  /// The address, as in the host's entry at that time.
  const std::string& hostname() const { return hostname_; }
  uint16_t port() const { return port_; }
  /// The user name on the host.
  const std::string& username() const { return server_.users.back(); }

  /// Whether the user has confirmed the host's key on this device. A key that was trusted silently when
  /// connecting isn't enough for sending a password.
  Task<Result<bool>> key_is_confirmed(KnownHostsStore& known_hosts) const;
  /// Called when the user has confirmed it.
  Task<Result<void>> confirm_key(KnownHostsStore& known_hosts);

  /// Adds the route to an error that happened on the host.
  std::string describe(std::string_view error) const { return context_ + std::string(error); }

  /// For callers that may still have to clean up on the host, or to finish a file there: disconnect() waits
  /// until they have released the returned pointer, for at most 6 seconds.
  std::shared_ptr<const void> stay() const { return stay_; }

  /// Disconnects from the host and then from the jump hosts, the last one first, for at most 5 seconds each.
  /// Fails if the disconnect message couldn't be sent to the host. A timeout isn't a failure.
  Task<Result<void>> disconnect(std::string text = {}, std::string language = {});

 private:
  friend class RouteWalk;  // see connect_route()
  Connection() = default;
  std::vector<std::unique_ptr<wire::ssh::Connection>> connections_;  ///< the host's own is last
  std::string context_;
  ConnectInput input_;
  Server server_;
  std::string hostname_;
  uint16_t port_ = 0;
  bool took_code_ = false;
  bool key_is_confirmed_ = false;  ///< also if this device can't save known hosts
  std::shared_ptr<const void> stay_ = std::make_shared<char>();
};

/// Releases a shared connection. The last user disconnects from the host.
Task<Result<void>> leave(std::shared_ptr<Connection> connection);

/// Disconnects from jump hosts, the last one first, as each connection runs through those before it.
Task<> close_jump_sessions(std::span<const std::unique_ptr<wire::ssh::Connection>> connections);

}  // namespace vostel::connect
