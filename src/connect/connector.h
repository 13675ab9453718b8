#pragma once

#include "connect/route.h"
#include "settings/settings.h"

namespace vostel::connect {

class KnownHostsStore;

/// Why connecting to a host failed.
struct ConnectError {
  enum class Kind {
    account_changed,
    host_not_loaded,  ///< the reason contains its id
    credential_unusable,
    credential_not_loaded,
    credential_refused,
    hardware_key,  ///< the host's team accepts only hardware keys
    touch,         ///< sign-in needs a security key, and nobody is there to touch it
    route,         ///< the route is invalid, or one of its jump hosts has no credential
    refused,       ///< the user rejected a server's key, or a server rejected the user
    connection,    ///< a network failure
    cancelled,
  };
  Kind kind;
  std::string reason;
  ErrorKind told = ErrorKind::other;

  std::string user_text() const;
  operator Error() const { return {user_text(), {}, told}; }
};

/// Opens all connections to hosts: for terminals, file sessions, tunnels and agents:
///
///     auto connection = CO_TRY(co_await connector.open(input, Purpose::terminal, asker));
///
/// Belongs to one account: switching accounts closes all connections, even those in use.
class Connector {
 public:
  struct States {
    settings::Settings settings;
    vault::HostManagerState& hosts;
    vault::VaultManagerState& vault;
    KnownHostsStore& known_hosts;
    SignWithSecurityKey sign;
  };
  Connector(account::Scope& scope, States states) : scope_(scope), states_(std::move(states)) {}

  /// Connects and signs in. Always opens a new connection; a caller that wants to share one passes it on.
  /// Fails if the host's entry leads elsewhere by then. The asker must outlive the task.
  Task<Result<std::shared_ptr<Connection>, ConnectError>> open(ConnectInput input, Purpose purpose,
                                                               Asker& asker);

  /// Opens another connection like this one, without asking the user. `like` must outlive the task. Fails if
  /// it would lead to another server or user, because the host's entry has changed.
  Task<Result<std::shared_ptr<Connection>, ConnectError>> open_another(const Connection& like,
                                                                       Purpose purpose);

  /// Returns where a new connection would lead. Nothing if the host can't be reached, as its entry or one on
  /// the way is missing.
  std::optional<Server> server(const ConnectInput& input) const;
  /// Whether a connection still leads where a new one with its input would. Addresses or user names may have
  /// been changed in the vault since.
  bool is_current(const Connection& connection) const;

  /// Whether a connection can be shared instead of opening one with this input: it's open, was made for the
  /// same host with the same choices, and isn't known to run only one program.
  bool serves(const Connection& connection, const ConnectInput& input) const;
  /// Whether a server runs several programs on one connection, if that's known. Some refuse the second one,
  /// never respond to it, or end the whole connection, and the user's session with it.
  std::optional<bool> runs_several(const Connection& connection) const;
  /// Notes what a server has shown.
  void note_runs_several(const Connection& connection, bool does) {
    run_several_[connection.server().key] = does;
  }

  /// Disconnects from all hosts in the background, in parallel, and for at most five seconds.
  void close();

 private:
  Task<Result<std::shared_ptr<Connection>, ConnectError>> connect(const ConnectInput& input, Purpose purpose,
                                                                  Asker& asker);
  /// Finds the servers on the way to the host, and a credential for each.
  Task<Result<Route, ConnectError>> plan(const ConnectInput& input, Purpose purpose, Asker& asker) const;
  Task<Result<RouteServer, ConnectError>> prepare(const ConnectInput& input, Purpose purpose, Asker& asker,
                                                  record::Nullable<HopPosition> hop, std::string host_id,
                                                  vault::SharedHost host) const;

  account::Scope& scope_;
  States states_;
  std::vector<std::weak_ptr<Connection>> open_;
  KnownKeyAlgorithms known_key_algorithms_;
  SpentCodes spent_codes_;
  std::map<std::string, bool> run_several_;  ///< by host key
};

/// Opens a terminal and a shell in it, with this computer's locale if the server accepts it and
/// `with_locale` is set. The server's responses to both arrive as events of the channel.
Task<wire::ssh::Result<std::unique_ptr<wire::ssh::Channel>>> open_pty_shell(wire::ssh::Connection& connection,
                                                                            uint32_t columns, uint32_t rows,
                                                                            bool with_locale);

}  // namespace vostel::connect
