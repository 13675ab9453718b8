#pragma once

#include "connect/inputs.h"
#include "connect/route.h"

namespace vostel::connect {

/// Why a host couldn't be connected to.
struct ConnectError {
  enum class Kind {
    account_changed,
    host_not_loaded,  ///< the reason is its id
    credential_unusable,
    credential_not_loaded,
    credential_refused,
    hardware_key,  ///< the host's team takes nothing else
    route,         ///< there is no way to the host, or a jump host on it has no credential
    connection,    ///< what happened on the network, with host keys or at sign-in
    cancelled,
  };
  Kind kind;
  std::string reason;

  std::string user_text() const;
  operator Error() const { return {user_text(), {}}; }
};

/// All that a connection needs, gathered before the network is touched.
struct ConnectPlan {
  uint64_t epoch;  ///< of the account that connects: what comes of it is for that one only
  Purpose purpose;
  vault::SharedHost host;
  Route route;
  std::shared_ptr<const KnownHostsStore> known_hosts;
  std::map<std::string, std::string> identities;  ///< chosen for this connection, by host
  std::optional<std::chrono::seconds> keep_alive;
  settings::HostKeyPolicy policy;
};

/// The one road to a host, for terminals, file sessions, tunnels and agents:
///
///     auto attempt = connections.register_connection(input.connectionId.value_or(new_id()));
///     auto planned = co_await attempt.run(connector.plan(input, Purpose::terminal));  // may wait for a key
///     if (!planned) co_return cancelled;
///     auto plan = CO_TRY(std::move(*planned));
///     auto host = CO_TRY(co_await connector.connect(plan, attempt, session_id));
///     auto shell = co_await attempt.run(open_pty_shell(host.connection()));  // can still be cancelled
///
/// Who keeps the connection checks first that `plan.epoch` is still the account's. Used on the back end's
/// thread.
class Connector {
 public:
  struct States {
    const desk::Events& events;
    settings::Settings settings;
    const account::KeyManagerState& accounts;
    vault::HostManagerState& hosts;
    vault::VaultManagerState& vault;
    KnownHostsStores& known_hosts;
    SignWithSecurityKey sign;
  };
  explicit Connector(States states) : states_(std::move(states)) {}

  Task<Result<ConnectPlan, ConnectError>> plan(ConnectInput input, Purpose purpose) const;

  /// Connects and signs in for a user who can answer questions and cancel. The events of the host's sign-in
  /// name `session_id`. Plan and attempt outlive the task.
  Task<Result<HostConnection, ConnectError>> connect(const ConnectPlan& plan,
                                                     ConnectionManager::Attempt& attempt,
                                                     std::string session_id) const;

  /// The same with nobody there: `check_host_key` decides alone.
  Task<Result<HostConnection, ConnectError>> connect_unattended(const ConnectPlan& plan,
                                                                CheckHostKey check_host_key) const;

 private:
  /// Where a server stands on the way, and which identity was chosen for it.
  struct Stop {
    record::Nullable<HopPosition> hop;
    std::optional<std::string> identity;
  };
  Task<Result<RouteServer, ConnectError>> prepare(const ConnectInput& input, Purpose purpose, Stop stop,
                                                  std::string host_id, vault::SharedHost host) const;
  void keep_parsed_key(const Credential::Key& key, wire::PrivateKey parsed) const;

  States states_;
};

/// Opens a terminal and a shell in it. What the server says to both comes among the channel's events.
Task<wire::ssh::Result<std::unique_ptr<wire::ssh::Channel>>> open_pty_shell(
    wire::ssh::Connection& connection);

}  // namespace vostel::connect
