#pragma once

#include <map>
#include <set>

#include "account/scope.h"
#include "desk/events.h"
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

/// How the log of one session does, as the pages see it.
struct SessionLogStatus {
  std::string sessionId;
  LogState state;
  record::Nullable<std::string> path;   ///< of the file that is written, or was last
  record::Nullable<std::string> error;  ///< why it failed
};
BOOST_DESCRIBE_STRUCT(SessionLogStatus, (), (sessionId, state, path, error))

/// Decides which sessions are logged, and tells the pages ("ssh-session-log") how each log does from its
/// first byte to its last. Used on the back end's thread.
class SessionLogRegistry {
 public:
  struct States {
    const desk::Events& events;
    const settings::Settings settings;
    const LogFolders& folders;
  };
  SessionLogRegistry(const rt::Executor& back_end, States states)
      : back_end_(back_end), states_(std::move(states)) {}

  struct Request {
    std::string session_id;
    std::string label;                   ///< for the file's name
    std::optional<std::string> team_id;  ///< of the host
    std::optional<HostChoice> choice;    ///< the user's settings decide where there is none
    std::vector<std::string> allowed_teams;
    const account::Scope& scope;  ///< of the account that has connected; outlives the task
  };
  struct Started {
    SessionLogStatus status;
    std::shared_ptr<SessionLog> log;  ///< null when it couldn't begin
  };
  /// Begins a session's log; nothing comes back when it isn't to be logged. Takes 5 seconds at most.
  Task<std::optional<Started>> start(Request request);

  /// Ends the log of a session that has ended, and tells how that went. It doesn't wait long for a slow disk;
  /// the pages hear the end of such a log when it comes.
  Task<> close_session_log_entry(std::string session_id);

  /// In the order of their session ids.
  std::vector<SessionLogStatus> list_session_logs() const;

  /// From now on these teams, and no others, want no logs; what runs of them is stopped.
  void forbid_session_log_teams(std::vector<std::string> team_ids);

  /// Finishes all logs; what takes longer is left behind.
  Task<> close_session_logs_on_quit(std::chrono::steady_clock::duration limit);

 private:
  struct Entry {
    SessionLogStatus status;
    std::optional<std::string> team_id;
    std::shared_ptr<SessionLog> log;
    bool session_ended = false, closed = false;
  };

  bool allows(const Request& request) const;
  /// The log of the last session that had this id; null when there is none. What is still being written of
  /// one before it is finished, but no longer told.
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
