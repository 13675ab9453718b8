#pragma once

#include "bridge/events.h"
#include "connect/connection_manager.h"
#include "sessions/forwards/tunnel.h"

namespace vostel::sessions {

/// One forward of a tunnel, for pages.
struct ForwardRecord {
  std::string id;
  std::optional<std::string> name;
  uint16_t localPort;
  std::string targetHost;
  uint16_t targetPort;
  bool sticksToSession;                 ///< whether it stops when a terminal closes
  record::Nullable<std::string> error;  ///< why the host refused the last connection through it
};
BOOST_DESCRIBE_STRUCT(ForwardRecord, (),
                      (id, name, localPort, targetHost, targetPort, sticksToSession, error))

/// The running forwards of a host. They share a connection.
struct TunnelRecord {
  std::string hostId, hostName;
  TunnelState state;
  record::Nullable<std::string> error;
  std::vector<ForwardRecord> forwards;
};
BOOST_DESCRIBE_STRUCT(TunnelRecord, (), (hostId, hostName, state, error, forwards))

/// A forward whose local port couldn't be opened.
struct FailedForward {
  std::string id, message;
  uint16_t localPort;
};
BOOST_DESCRIBE_STRUCT(FailedForward, (), (id, message, localPort))

struct TunnelStartInput : connect::ConnectInput {
  static constexpr std::string_view field_order[] = {"hostEntryId", "connectionId", "forwards"};
  record::OrDefault<std::vector<vault::ForwardSpec>> forwards;
  std::optional<std::string> sessionId;  ///< of the terminal with which the forwards end
};
BOOST_DESCRIBE_STRUCT(TunnelStartInput, (connect::ConnectInput), (forwards, sessionId))

struct TunnelStartResult {
  std::vector<TunnelRecord> tunnels;  ///< all running tunnels
  std::vector<FailedForward> failed;
  bool opened;  ///< whether this opened the connection to the host
};
BOOST_DESCRIBE_STRUCT(TunnelStartResult, (), (tunnels, failed, opened))

/// The port forwards of all hosts. Belongs to one account and is closed with it. Every change is sent to all
/// windows as "tunnels-changed", with the whole list.
class Tunnels {
 public:
  struct States {
    const bridge::Events& events;
    Sessions& sessions;
    connect::ConnectionManager& attempts;
    LastingConnection::States connection;
  };
  explicit Tunnels(States states, LastingConnection::Pace pace = {});

  /// Starts and stops take effect in the order in which they take their turns. Take one before any checks for
  /// a start, so that no later stop misses it.
  using Turn = rt::Mutex::Lock;
  Task<Turn> turn() { return starting_.lock(); }

  /// Starts forwards of a host, updates those that run already, and connects to the host if necessary. A port
  /// that can't be opened fails without affecting the others. The turn ends once the ports are open.
  Task<Result<TunnelStartResult>> start(TunnelStartInput input, Turn turn);

  // These ignore forwards that don't run. Stopping a host's last forward also ends its tunnel.
  Task<> stop(std::string host_id, std::string forward_id);
  Task<> stop_host(std::string host_id);
  /// Ends the forwards that depended on this terminal alone.
  void session_ended(const std::string& session_id);

  std::vector<TunnelRecord> list() const;
  size_t count() const { return tunnels_.size(); }
  size_t count_forwards() const;

  void close();

 private:
  /// The forwards of a call, compared with those that run.
  struct Plan {
    std::set<std::string> kept;  ///< the ids of unchanged forwards that run already
    std::vector<vault::ForwardSpec> to_start;
    std::map<std::string, std::string> failed;  ///< the errors, by id
  };
  Result<Plan> plan(const std::string& host_id, const std::vector<vault::ForwardSpec>& wanted) const;
  /// Returns an error if another forward listens on this one's port.
  std::optional<std::string> port_taken(const std::string& host_id, const vault::ForwardSpec& spec) const;
  std::shared_ptr<Tunnel> find(const std::string& host_id) const;
  Result<std::shared_ptr<Tunnel>> find_or_open(const std::string& host_id);
  struct Started {
    std::shared_ptr<Tunnel> tunnel;
    std::set<std::string> new_forwards;  ///< their ids
    std::vector<FailedForward> failed;
  };
  /// Opens the ports that aren't open yet.
  Task<Result<Started>> start_forwards(const TunnelStartInput& input, Turn turn);
  Task<Result<bool>> connect(Tunnel& tunnel, const TunnelStartInput& input);
  /// Returns a terminal's connection to the host if a new one would need another one-time code.
  std::shared_ptr<connect::Connection> find_shared(const connect::ConnectInput& input) const;
  Task<> run(ReservedId reserved, std::shared_ptr<Tunnel> tunnel);
  Task<> stop_with(std::string session_id);
  /// Closes a tunnel and removes it from the list.
  void end(Tunnel& tunnel);
  void tell() const;

  States states_;
  LastingConnection::Pace pace_;
  std::vector<std::shared_ptr<Tunnel>> tunnels_;
  rt::Mutex starting_;  ///< so that two calls never take the same port
};

}  // namespace vostel::sessions
