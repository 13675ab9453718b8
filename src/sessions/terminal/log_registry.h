#pragma once

#include <map>
#include <set>

#include "account/scope.h"
#include "bridge/events.h"
#include "sessions/terminal/inputs.h"
#include "sessions/terminal/log_folder.h"
#include "sessions/terminal/session_log.h"
#include "settings/settings.h"

namespace vostel::sessions {

enum class LogState {
  on,       ///< it is being written
  failed,   ///< it ended early or never began
  stopped,  ///< a team forbade it
  closed,   ///< it ended with its session
};
BOOST_DESCRIBE_ENUM(LogState, on, failed, stopped, closed)

/// The state of one session's log, for pages.
struct SessionLogStatus {
  std::string sessionId;
  LogState state;
  record::Nullable<std::string> path;   ///< of the current file, or of the last one
  record::Nullable<std::string> error;  ///< why it failed
};
BOOST_DESCRIBE_STRUCT(SessionLogStatus, (), (sessionId, state, path, error))

/// Decides which sessions are logged, and sends pages each change in the state of a log as "ssh-session-log".
/// Used on the back end's thread.
class SessionLogRegistry {
 public:
  struct States {
    const bridge::Events& events;
    const settings::Settings settings;
    const LogFolders& folders;
  };
  SessionLogRegistry(const rt::Executor& back_end, States states)
      : back_end_(back_end), states_(std::move(states)) {}

  struct Request {
    std::string session_id;
    std::string label;                   ///< for the file's name
    std::optional<std::string> team_id;  ///< of the host
    std::optional<HostChoice> choice;    ///< without one, the user's settings decide
    std::vector<std::string> allowed_teams;
    const account::Scope& scope;  ///< of the account that has connected; must outlive the task
  };
  struct Started {
    SessionLogStatus status;
    std::shared_ptr<SessionLog> session_log;  ///< null if it couldn't be created
  };
  /// Starts a session's log. Returns nothing if the session isn't to be logged. Takes at most 5 seconds.
  Task<std::optional<Started>> start(Request request);

  /// Closes the log of a session that has ended, and sends pages the result. Doesn't wait long for a slow
  /// disk: then the result follows later.
  Task<> close_session_log_entry(std::string session_id);

  /// Returns the states of all logs, in the order of their session ids.
  std::vector<SessionLogStatus> list_session_logs() const;

  /// Replaces the list of teams that forbid logs, and stops the running logs of these teams' hosts.
  void forbid_session_log_teams(std::vector<std::string> team_ids);

  /// Closes all logs. Abandons those that take longer than `limit`.
  Task<> close_session_logs_on_quit(std::chrono::steady_clock::duration limit);

 private:
  struct Entry {
    SessionLogStatus status;
    std::optional<std::string> team_id;
    std::shared_ptr<SessionLog> session_log;
    bool session_ended = false, closed = false;
    bool replaced = false;  ///< another session has this id now, and pages get only the state of its log
  };

  bool allows(const Request& request) const;
  /// Returns the log of the last session that had this id, or null.
  std::shared_ptr<Entry> latest(const std::string& session_id) const;
  bool is_logged(const std::string& session_id) const;
  Task<Result<std::shared_ptr<SessionLog>>> open(std::string user_id, std::string label);
  Task<> follow(std::shared_ptr<Entry> entry);
  void tell(const Entry& entry) const;

  rt::Executor back_end_;
  States states_;
  std::multimap<std::string, std::shared_ptr<Entry>> entries_;  ///< by session id, the latest last
  std::set<std::string> forbidden_teams_;
  bool quitting_ = false;
};

}  // namespace vostel::sessions
