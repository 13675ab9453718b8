#pragma once

#include "agents/access/notices.h"
#include "agents/mcp/door.h"
#include "agents/mcp/mcp.h"
#include "agents/tools/toolbox.h"

namespace vostel::agents {

/// The agents of the signed-in account: who they are, what they may do, and what they're doing. Goes with the
/// account.
///
/// Three opponents have shaped it, and the tests play them.
///
/// A hostile page in a browser wants to pass for an agent: by a request from where it is, or through a name
/// that it makes lead here. It can't help naming its origin and that name, and it has no key.
///
/// A hostile agent wants to run more than its user meant: by what a shell reads between the words, by
/// characters that don't show in a question, by a right that it had a moment ago, through the terminals of
/// others. Or it wants to wear out its user with questions, and vostel with work. So rules take words as they
/// are, questions hide nothing, rights are looked up when they are used, and all that one key can open has an
/// end.
///
/// A hostile server wants to hurt who reads what it prints: the memory, by output, names and screens without
/// end; the time, by sequences that repeat; the user's password, by a prompt. All of that is bounded, text
/// for agents is plain, and a password goes only to a prompt with a word that we made up.
class Agents {
 public:
  struct States {
    const desk::Events& events;
    desk::Desk& desk;
    std::shared_ptr<platform::Notifications> notifications;
    Door& door;
    fs::path data_folder;
    account::CachedDeviceKeys& device_keys;
    settings::Settings settings;
    vault::HostManagerState& hosts;
    connect::KnownHostsStore& known_hosts;
    connect::Connections& connections;
    sessions::Sessions& sessions;
    sessions::Terminals& terminals;
    std::chrono::milliseconds longest_call;  ///< before an agent hears how to ask again
  };
  Agents(account::Scope& scope, States states);

  /// Tells pages to look again.
  void changed() const { events_.emit(agents_changed(), {}); }

  AgentSettings& rights() { return rights_; }
  ActivityLog& activity() { return activity_; }
  Approvals& approvals() { return approvals_; }
  WindowBridge& window() { return window_; }
  AgentTerminals& terminals() { return terminals_; }

  /// Changes what agents may do, and ends what they may do no longer.
  template <class Document>
  Task<Result<void>> change_rights(std::function<Result<bool>(Document&)> change) {
    auto before = rights_.in_force();
    CO_TRY(co_await rights_.change<Document>(std::move(change)));
    end_lost_rights(before);
    co_return Result<void>();
  }
  /// After a change: `before` is what was in force until then.
  void end_lost_rights(const Shares& before);
  /// Ends what agents do on these hosts; they may begin anew.
  void end_work_on(const std::function<bool(const std::string& host_id,
                                            const std::vector<std::string>& teams)>& concerned);
  /// Ends what was begun with a key that is no more.
  void end_work_of(const std::string& agent_id);

  /// Opens the door or shuts it, as the settings say.
  Task<> follow_settings();
  bool is_listening() const { return listening_; }
  /// Why the door couldn't be opened the last time.
  const std::optional<std::string>& listen_error() const { return listen_error_; }

  void close();

 private:
  Task<HttpAnswer> serve(HttpRequest request);
  Task<> note_use(std::string key_id, int64_t now);
  Task<> keep_house();
  void end_all();

  account::Scope& scope_;
  const desk::Events& events_;
  Door& door_;
  AgentSettings rights_;
  ApprovalNotices notices_;
  ActivityLog activity_;
  Approvals approvals_;
  WindowBridge window_;
  ParkedRequests requests_;
  AgentConnections connections_;
  AgentTerminals terminals_;
  Errands errands_;
  Toolbox box_;
  rt::Cancel closed_;
  bool listening_ = false, keeping_house_ = false;
  std::optional<std::string> listen_error_;
};

}  // namespace vostel::agents
