#pragma once

#include "sessions/terminal/log_registry.h"
#include "sessions/terminal/output_flow.h"
#include "sessions/terminal/session.h"

namespace vostel::sessions {

/// What a terminal has printed last, and how it ended if it has.
struct SessionHistory {
  const std::deque<Bytes>* chunks;  ///< good until the next wait
  record::Nullable<SessionEnd> ended;
};

/// Carries what goes on in the open terminals: from the shell to its page, the history and the log, and from
/// the page to the shell. Keeps what the last few that ended have printed. Used on the back end's thread.
///
/// A shell's output reaches the page as "ssh-data-ID", its end as "ssh-disconnected-ID".
class Terminals {
 public:
  /// Who else is concerned; each may be empty.
  struct Watchers {
    std::function<void(const std::string& session_id, ByteView output)> printed;
    std::function<void(const std::string& session_id, uint32_t columns, uint32_t rows)> resized;
    std::function<void(const std::string& session_id)> output_ended;
    std::function<Task<>(std::string session_id)> stop_session_bound_forwards;
  };

  Terminals(const rt::Executor& back_end, const desk::Events& events, SshSessionManager& sessions,
            SessionLogRegistry& logs)
      : back_end_(back_end), events_(events), sessions_(sessions), logs_(logs), changed_(back_end) {}

  void watch(Watchers watchers) { watchers_ = std::move(watchers); }

  /// Hands on the output of a session, from its beginning, until it ends. The session manager holds the
  /// session already. `log` may be null.
  void run(std::string session_id, std::shared_ptr<SshSession> session, std::shared_ptr<SessionLog> log);

  /// What the page sends: what is typed and how large the terminal is reach the shell in the order of the
  /// calls. The errors have no words yet on what was tried.
  Task<Result<void>> send_session_data(std::string session_id, SecretBytes data);
  Task<Result<void>> resize(std::string session_id, uint32_t columns, uint32_t rows);
  /// See OutputFlow::acknowledge().
  void acknowledge(const std::string& session_id, uint64_t bytes);

  /// Ends a session, or forgets one that has ended.
  Task<Result<void>> remove_session(std::string session_id);

  Result<SessionHistory> history(const std::string& session_id) const;
  Result<void> clear_history(const std::string& session_id);

  /// For the account switch; the session manager closes the sessions.
  void clear(uint64_t epoch);

  /// Ends all terminals, without a word to their hosts, and their logs: for the end of the program.
  Task<> end_all(std::chrono::milliseconds limit = std::chrono::seconds(2));

 private:
  struct Terminal {
    Terminal(const rt::Executor& back_end, std::shared_ptr<SshSession> session)
        : session(std::move(session)), input(back_end), flow(back_end) {}
    std::shared_ptr<SshSession> session;
    rt::Mutex input;
    OutputFlow flow;
  };
  struct Ended {
    std::string session_id;
    OutputHistory history;
    SessionEnd end;
  };

  Task<> run_output_pump(std::string session_id, std::shared_ptr<Terminal> terminal,
                         std::shared_ptr<SessionLog> log);
  Task<SessionEnd> pump(const std::string& session_id, Terminal& terminal, std::shared_ptr<SessionLog> feed);
  bool end_session(const std::string& session_id, const Terminal& terminal, const SessionEnd& end);
  Task<bool> all_ended();
  Task<Result<void>> remove(const std::string& session_id);
  template <class Send>
  Task<Result<void>> send(std::string session_id, Send send, std::string_view failure);

  rt::Executor back_end_;
  const desk::Events& events_;
  SshSessionManager& sessions_;
  SessionLogRegistry& logs_;
  Watchers watchers_;
  std::unordered_map<std::string, std::shared_ptr<Terminal>> terminals_;  ///< whose output hasn't ended
  std::deque<Ended> ended_;                                               ///< the oldest first
  rt::Signal changed_;                                                    ///< when one leaves terminals_
};

}  // namespace vostel::sessions

/// As numbers in lists. Written straight to text, since a value for each byte would take 200 MB.
template <>
std::string vostel::record::to_text(const vostel::sessions::SessionHistory& history);
