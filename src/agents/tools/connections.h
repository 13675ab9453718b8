#pragma once

#include "agents/access/settings.h"
#include "agents/access/window_bridge.h"
#include "agents/tools/permits.h"
#include "connect/connections.h"
#include "connect/known_hosts.h"
#include "wire/sftp/client.h"

namespace vostel::agents {

using SftpClient = std::shared_ptr<wire::sftp::Client>;

/// A connection on which agents work, shared by all who do. The last one to let go of it takes leave of the
/// host.
class AgentConnection {
 public:
  using Clock = std::chrono::steady_clock;
  static constexpr size_t commands_at_once = 4;

  AgentConnection(const rt::Executor& back_end, std::shared_ptr<connect::Connection> connection,
                  std::vector<std::string> teams);
  ~AgentConnection() { end(); }

  wire::ssh::Connection& ssh() const { return connection_->ssh(); }
  const std::string& username() const { return connection_->username(); }
  /// Those of the host and of its jump hosts.
  const std::vector<std::string>& teams() const { return teams_; }

  /// Whether the next one may use it too. A way through a team's hosts is asked for anew every five minutes.
  bool is_good() const;
  void touch() { last_used_ = Clock::now(); }
  bool idle_for(Clock::duration time) const { return Clock::now() - last_used_ >= time; }

  Permits& commands() { return commands_; }

  /// A channel for files, one for the login user and one for root; each is empty until somebody has opened
  /// it. Whoever opens one holds the mutex.
  struct FileChannel {
    explicit FileChannel(const rt::Executor& back_end) : opening(back_end) {}
    rt::Mutex opening;
    SftpClient client;
  };
  FileChannel files, root_files;
  /// Opens the login user's, unless it's there.
  Task<Result<SftpClient>> open_files();
  /// Lets go of a channel that has failed, so that the next one is new.
  void forget(const SftpClient& failed);

  /// Ends it at once, whoever uses it.
  void end();

 private:
  rt::Executor back_end_;
  std::shared_ptr<connect::Connection> connection_;
  std::vector<std::string> teams_;
  Clock::time_point opened_ = Clock::now(), last_used_ = opened_;
  Permits commands_;
  bool ended_ = false;
};

/// The connections of all agents, one for each host and never the user's own. Goes with the account.
class AgentConnections {
 public:
  struct States {
    settings::Settings settings;
    vault::HostManagerState& hosts;
    connect::KnownHostsStore& known_hosts;
    connect::Connections& connections;
    AgentSettings& rights;
    WindowBridge& window;
  };
  AgentConnections(const rt::Executor& back_end, States states)
      : back_end_(back_end), states_(std::move(states)) {}

  /// The host's connection. When a new one is needed, the window says as whom to sign in. Calls for one host
  /// take their turn, so that the second finds what the first has opened.
  Task<Result<std::shared_ptr<AgentConnection>>> prepare(Agent agent, std::string host_id);

  /// New work gets a new connection; what runs may end.
  void replace(const std::string& host_id) { slots_.erase(host_id); }
  /// Ends those for which this is true, and all that runs on them.
  void end(const std::function<bool(const std::string& host_id, const AgentConnection&)>& concerned);
  void end_all();

  /// Closes what nobody has used for a while.
  void sweep();

  /// The teams of a host and of those on the way to it, each once.
  std::vector<std::string> teams_of(const std::string& host_id) const;

 private:
  struct Slot {
    explicit Slot(const rt::Executor& back_end) : preparing(back_end) {}
    rt::Mutex preparing;
    std::shared_ptr<AgentConnection> connection;
  };
  Task<Result<std::shared_ptr<AgentConnection>>> open(Agent agent, std::string host_id);

  rt::Executor back_end_;
  States states_;
  std::map<std::string, std::shared_ptr<Slot>> slots_;  ///< by host
  std::vector<std::pair<std::string, std::weak_ptr<AgentConnection>>>
      alive_;  ///< also those that were replaced
};

/// What agents may do on a host, as windows are told. Without a share that's the least.
json::object levels_of(const std::optional<EffectiveShare>& share);

}  // namespace vostel::agents
