#pragma once

#include "connect/connector.h"
#include "connect/unattended_asker.h"
#include "platform/network_watch.h"

namespace vostel::sessions {

enum class TunnelState { connecting, open, reconnecting, lost };
BOOST_DESCRIBE_ENUM(TunnelState, connecting, open, reconnecting, lost)

/// A connection to a host that is restored automatically. The caller opens the first one, which may ask the
/// user. When it breaks, or when the host's entry is changed and leads elsewhere, this class reconnects
/// without questions until it succeeds, or until it would need the user: then the state is `lost`. If that
/// was because of another host key, it tries again when the network has changed.
class LastingConnection {
 public:
  struct Pace {
    /// The pause between attempts, which grows from the first to the longest value. It stays at the first
    /// while a program is waiting and the server doesn't respond.
    std::chrono::milliseconds first_wait{1'000}, longest_wait{60'000};
    /// How long the server may be silent after a change of the network before the connection counts as lost.
    /// Also the minimum time for an attempt to connect.
    std::chrono::milliseconds silence{2'000};
    /// How long the server may be silent while a program waits for a channel, before a new connection is
    /// opened.
    std::chrono::milliseconds silence_when_wanted{5'000};
  };
  struct States {
    account::Scope& scope;
    settings::Settings settings;
    vault::HostManagerState& hosts;
    connect::KnownHostsStore& known_hosts;
    connect::Connector& connector;
    const platform::NetworkWatch& network;
  };
  /// `changed` is called whenever the state or the error has changed.
  LastingConnection(States states, Pace pace, std::function<void()> changed)
      : states_(std::move(states)),
        pace_(pace),
        changed_(std::move(changed)),
        news_(states_.scope.back_end()) {}

  TunnelState state() const { return state_; }
  const std::optional<std::string>& error() const { return error_; }
  void set_state(TunnelState state, std::optional<std::string> error = {});

  /// Sets how to connect from the next attempt on.
  void set_input(connect::ConnectInput input) { input_ = std::move(input); }
  /// Uses a new connection, and releases the one before.
  void replace(std::shared_ptr<connect::Connection> connection);
  bool is_connected() const { return connection_ != nullptr; }
  /// Whether it's connected with the identities that `input` names, and to where the host's entry now leads.
  bool is_connected_as(const connect::ConnectInput& input) const;
  std::shared_ptr<connect::Connection> take() { return std::exchange(connection_, nullptr); }

  /// Waits for a connection and speeds up the next attempt. Returns null if reconnecting would need the user.
  Task<std::shared_ptr<connect::Connection>> wait();
  /// Runs until the server has been silent for too long. From then on, programs get a new connection. Those
  /// that use this one keep it, as the server may only have stalled.
  Task<> replace_when_silent(std::shared_ptr<connect::Connection> connection);
  /// Runs until the host's entry leads elsewhere than this connection, which may have been replaced already.
  Task<> leads_elsewhere(std::shared_ptr<connect::Connection> connection);

  /// Reconnects whenever necessary. Runs until it's cancelled.
  Task<> keep_connected();

 private:
  struct Failure {
    std::string text;
    bool needs_user;
  };
  using Attempt = Result<std::shared_ptr<connect::Connection>, Failure>;

  Task<> watch_connection();
  Task<> watch_network();
  Task<> watch_hosts();
  Task<> reconnect();
  Task<Attempt> connect(connect::ConnectInput input, connect::UnattendedAsker& asker);
  std::optional<std::string> needs_touch(const connect::ConnectInput& input) const;
  Task<> reason_to_hurry();
  Task<> better_chance(const connect::UnattendedAsker& asker, std::chrono::milliseconds patience);
  /// Whether new programs may use the connection.
  bool leads_to_host() const { return connection_ && states_.connector.is_current(*connection_); }
  bool has_new_way() const;
  Task<> replaced(std::shared_ptr<connect::Connection> connection);
  void release(std::shared_ptr<connect::Connection> connection);

  States states_;
  Pace pace_;
  std::function<void()> changed_;
  TunnelState state_ = TunnelState::connecting;
  std::optional<std::string> error_;
  std::shared_ptr<connect::Connection> connection_;
  connect::ConnectInput input_;
  std::optional<connect::Server> tried_;  ///< where the last attempt led
  rt::Signal news_;                       ///< notified of every change here, and of the vault's hosts
  int waiting_ = 0;                       ///< programs that wait for the connection
  bool wanted_ = false;  ///< another program has started to wait since the last attempt began
  bool network_changed_ = false;
  bool met_other_key_ = false;  ///< the last attempt failed because of another host key
};

}  // namespace vostel::sessions
