#pragma once

#include "agents/access/notices.h"
#include "agents/mcp/agent_port.h"
#include "agents/mcp/mcp.h"
#include "agents/tools/toolbox.h"

namespace vostel::agents {

/// The agents of the signed-in account: who they are, what they may do, and what they are doing. Belongs to
/// the account.
///
/// The design assumes four kinds of attackers, and the tests act as each of them:
///
/// A malicious web page tries to pass for an agent, with requests from the browser or through a host name
/// that it has pointed to this computer. Browsers always send the page's origin and that host name, and the
/// page has no access key.
///
/// Another account on this computer listens on the port while vostel is closed, and gets the access key of an
/// agent that calls then. So only programs of the user and of root are served.
///
/// A malicious agent tries to run more than the user has allowed: with shell syntax, with characters that are
/// invisible in a request, with a right that it has just lost, or in terminals of others. Or it floods the
/// user with requests and vostel with work. So rules compare words literally, requests show everything,
/// rights are checked when they are used, and the resources of each access key are limited.
///
/// A malicious server attacks through its output: memory, with endless output, names and screens; time, with
/// repeating sequences; and the user's password, with a fake prompt. So all of that is limited, agents get
/// plain text, and a password is only sent to a prompt that contains a random word from vostel.
class Agents {
 public:
  struct States {
    const bridge::Events& events;
    desk::Desk& desk;
    std::shared_ptr<platform::Notifications> notifications;
    AgentPort& port;
    fs::path data_folder;
    account::CachedDeviceKeys& device_keys;
    settings::Settings settings;
    vault::HostManagerState& hosts;
    connect::KnownHostsStore& known_hosts;
    connect::Connector& connector;
    sessions::Sessions& sessions;
    sessions::Terminals& terminals;
    std::chrono::milliseconds longest_call;  ///< after this, a call returns how to ask for the result
  };
  Agents(account::Scope& scope, States states);

  /// Tells pages to fetch the data about agents again.
  void changed() const { events_.emit(agents_changed(), {}); }

  AgentSettings& rights() { return rights_; }
  ActivityLog& activity() { return activity_; }
  Approvals& approvals() { return approvals_; }
  WindowBridge& window() { return window_; }
  AgentTerminals& terminals() { return terminals_; }
  /// The names of the hosts on which agents are running commands or using files.
  std::vector<std::string> hosts_in_use() const { return errands_.hosts_in_use(); }

  /// Changes what agents may do, and ends work that is no longer allowed.
  template <class Document>
  Task<Result<void>> change_rights(std::function<Result<bool>(Document&)> change) {
    auto before = rights_.in_force();
    CO_TRY(co_await rights_.change<Document>(std::move(change)));
    end_lost_rights(before);
    co_return Result<void>();
  }
  /// Must be called after a change. `before` contains the rights that were in force until then.
  void end_lost_rights(const Shares& before);
  /// Ends what agents are doing on these hosts. They may start again.
  void end_work_on(const std::function<bool(const std::string& host_id,
                                            const std::vector<std::string>& teams)>& concerned);
  /// Ends the work that was started with a revoked key.
  void end_work_of(const std::string& agent_id);

  /// Tells the user that they must sign in to a terminal before an agent can use it. The tab with the
  /// question may be out of sight.
  void ask_to_sign_in(const std::string& request_id, const std::string& tab_id);

  /// Opens or closes the port, according to the settings.
  Task<> follow_settings();
  bool is_listening() const { return listening_; }
  /// Why the port could not be opened the last time.
  const std::optional<std::string>& listen_error() const { return listen_error_; }

  void close();

 private:
  Task<HttpAnswer> serve(HttpRequest request);
  Task<ToolResult> call(Agent agent, std::string call_id, std::string name, json::object arguments);
  void cancel_call(const std::string& agent_id, const std::string& call_id);
  Task<> note_use(std::string key_id, int64_t now);
  Task<> sweep_regularly();
  void end_all();
  void window_answered(const std::string& request_id);

  account::Scope& scope_;
  const bridge::Events& events_;
  AgentPort& port_;
  AgentSettings rights_;
  ApprovalNotices notices_;
  ActivityLog activity_;
  Approvals approvals_;
  std::set<std::string> sign_ins_;  ///< the window's requests that wait for the user
  WindowBridge window_;
  ParkedRequests requests_;
  std::vector<std::weak_ptr<OpenCall>> calls_;
  AgentConnections connections_;
  AgentTerminals terminals_;
  Errands errands_;
  Toolbox box_;
  rt::Cancel closed_;
  bool listening_ = false, sweeping_ = false;
  std::optional<std::string> listen_error_;
};

}  // namespace vostel::agents
