#pragma once

#include "connect/connection.h"
#include "connect/inputs.h"
#include "settings/settings.h"

namespace vostel::connect {

class KnownHostsStore;

/// Why a host couldn't be connected to.
struct ConnectError {
  enum class Kind {
    account_changed,
    host_not_loaded,  ///< the reason is its id
    credential_unusable,
    credential_not_loaded,
    credential_refused,
    hardware_key,  ///< the host's team takes nothing else
    touch,         ///< a security key signs in, and nobody is there to touch it
    route,         ///< there is no way to the host, or a jump host on it has no credential
    refused,       ///< the user hasn't trusted a server's key, or a server hasn't taken the user
    connection,    ///< what happened on the network
    cancelled,
  };
  Kind kind;
  std::string reason;
  ErrorKind told = ErrorKind::other;

  std::string user_text() const;
  operator Error() const { return {user_text(), {}, told}; }
};

/// Whom to connect to, as whom, and what for.
struct Wish {
  ConnectInput input;
  Purpose purpose;
};

/// The one road to a host, for terminals, file sessions, tunnels and agents:
///
///     auto connection = CO_TRY(co_await connections.open({input, Purpose::terminal}, asker));
///
/// Goes with the account: a switch closes all connections, whoever uses them.
class Connections {
 public:
  struct States {
    settings::Settings settings;
    vault::HostManagerState& hosts;
    vault::VaultManagerState& vault;
    KnownHostsStore& known_hosts;
    SignWithSecurityKey sign;
  };
  Connections(account::Scope& scope, States states) : scope_(scope), states_(std::move(states)) {}

  /// Connects and signs in. Always makes a new connection; who wants to share one passes it on. The asker
  /// outlives the task.
  Task<Result<std::shared_ptr<Connection>, ConnectError>> open(Wish wish, Asker& asker);

  /// Opens another connection like this one, which outlives the task, without asking the user anything. Fails
  /// when it would lead to another server or account, as the host's entry may have changed.
  Task<Result<std::shared_ptr<Connection>, ConnectError>> open_another(const Connection& like);

  /// Takes leave of all hosts, in the background, side by side, and for five seconds at most.
  void close();

 private:
  /// Where a server stands on the way, and which identity was chosen for it.
  struct Stop {
    record::Nullable<HopPosition> hop;
    std::optional<std::string> identity;
  };
  Task<Result<Route, ConnectError>> plan(const Wish& wish, Asker& asker) const;
  Task<Result<RouteServer, ConnectError>> prepare(const Wish& wish, Asker& asker, Stop stop,
                                                  std::string host_id, vault::SharedHost host) const;
  Task<Result<std::shared_ptr<Connection>, ConnectError>> connect(const Wish& wish, Asker& asker);

  account::Scope& scope_;
  States states_;
  std::vector<std::weak_ptr<Connection>> open_;
  KnownKeyAlgorithms known_key_algorithms_;
};

/// Opens a terminal and a shell in it, with this computer's locale if the server accepts it. What the server
/// says to both comes among the channel's events.
Task<wire::ssh::Result<std::unique_ptr<wire::ssh::Channel>>> open_pty_shell(
    wire::ssh::Connection& connection);

}  // namespace vostel::connect
