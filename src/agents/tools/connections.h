#pragma once

#include "agents/access/settings.h"
#include "agents/access/window_bridge.h"
#include "agents/tools/permits.h"
#include "connect/connector.h"
#include "connect/known_hosts.h"
#include "connect/programs/program_room.h"
#include "connect/programs/remote_command.h"
#include "wire/sftp/client.h"

namespace vostel::agents {

using SftpClient = std::shared_ptr<wire::sftp::Client>;

/// A connection that all agents on a host share. The last user to release it disconnects from the host.
class AgentConnection {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr size_t commands_at_once = 4;  ///< OpenSSH runs 10 programs on a connection, also for files

  AgentConnection(const rt::Executor& back_end, connect::Connector& connector,
                  connect::KnownHostsStore& known_hosts, std::shared_ptr<connect::Connection> connection,
                  std::vector<std::string> teams);
  ~AgentConnection() { end(); }

  wire::ssh::Connection& ssh() const { return connection_->ssh(); }
  const connect::Server& server() const { return connection_->server(); }
  const std::string& username() const { return connection_->username(); }
  /// See connect::Connection.
  std::shared_ptr<const void> stay() const { return connection_->stay(); }
  Task<Result<bool>> key_is_confirmed() const { return connection_->key_is_confirmed(known_hosts_); }
  Task<Result<void>> confirm_key() { return connection_->confirm_key(known_hosts_); }
  /// The teams of the host and of its jump hosts.
  const std::vector<std::string>& teams() const { return teams_; }

  /// Whether new work may use this connection, which leads to where the host's entry now does. If the route
  /// goes through a team's hosts, the window must confirm it again every five minutes.
  bool is_good() const;
  /// The same, and whether the host still responds on it: after a change of the network, it may be dead
  /// without any error.
  Task<bool> is_alive() const;
  /// Notes why something couldn't start. New work uses another connection if this one opens no channel.
  void note_failure(const connect::RemoteFailure& failure);
  void touch() { last_used_ = Clock::now(); }
  bool idle_for(Clock::duration time) const { return Clock::now() - last_used_ >= time; }

  Permits& commands() { return commands_; }
  connect::ProgramRoom& programs() { return programs_; }

  /// A channel for files: one for the login user and one for root. Each is empty until its first use. The
  /// mutex is held while it is being opened, and while nobody else may begin to use it.
  struct FileChannel {
    rt::Mutex taken;
    SftpClient client;
  };
  FileChannel files, root_files;
  /// Returns the login user's channel, and opens it if necessary.
  Task<Result<SftpClient>> open_files();
  /// Drops a channel, so that the next call opens a new one. Returns its place, or null if it was dropped
  /// before.
  FileChannel* forget(const SftpClient& client);

  /// Closes the connection immediately, even while it is in use.
  void end();

 private:
  rt::Executor back_end_;
  connect::Connector& connector_;
  connect::KnownHostsStore& known_hosts_;
  std::shared_ptr<connect::Connection> connection_;
  std::vector<std::string> teams_;
  Clock::time_point opened_ = Clock::now(), last_used_ = opened_;
  Permits commands_;
  connect::ProgramRoom programs_;
  bool ended_ = false, gave_up_ = false;
};

/// The connections of all agents, one per host. The user's own connections are never used. Belongs to the
/// account.
class AgentConnections {
 public:
  struct States {
    settings::Settings settings;
    vault::HostManagerState& hosts;
    connect::KnownHostsStore& known_hosts;
    connect::Connector& connector;
    AgentSettings& rights;
    WindowBridge& window;
  };
  AgentConnections(const rt::Executor& back_end, States states)
      : back_end_(back_end), states_(std::move(states)) {}

  /// Returns the host's connection. If a new one is needed, the window chooses the identity. Calls for the
  /// same host run one after another, so that later ones find the connection that the first has opened.
  Task<Result<std::shared_ptr<AgentConnection>>> prepare(Agent agent, std::string host_id);

  /// Makes new work use a new connection. Running work can finish.
  void replace(const std::string& host_id) { slots_.erase(host_id); }
  /// Closes the connections for which `concerned` returns true, with everything that runs on them.
  void end(const std::function<bool(const std::string& host_id, const AgentConnection&)>& concerned);
  void end_all();

  /// Closes connections that weren't used for 10 minutes.
  void sweep();

  /// Returns the teams of a host and of its jump hosts, without duplicates.
  std::vector<std::string> teams_of(const std::string& host_id) const;

 private:
  struct Slot {
    rt::Mutex preparing;
    std::shared_ptr<AgentConnection> connection;
  };
  Task<Result<std::shared_ptr<AgentConnection>>> open(Agent agent, std::string host_id);

  rt::Executor back_end_;
  States states_;
  std::map<std::string, std::shared_ptr<Slot>> slots_;                         ///< by host
  std::vector<std::pair<std::string, std::weak_ptr<AgentConnection>>> alive_;  ///< including replaced ones
};

/// Returns a client that keeps its connection alive.
SftpClient with_connection(SftpClient client, std::shared_ptr<connect::Connection> connection);

/// Returns what agents may do on a host. Without a share, that is the minimum.
Limits levels_of(const std::optional<EffectiveShare>& share);

}  // namespace vostel::agents
