#pragma once

#include "desk/events.h"
#include "sessions/terminal/end_reason.h"
#include "sessions/terminal/log_registry.h"
#include "sessions/terminal/terminal.h"

namespace vostel::sessions {

/// What a terminal has printed last, and how it ended if it has.
struct SessionHistory {
  static constexpr std::string_view typescript = "{ chunks: number[][]; ended: SessionEnd | null }";
  const OutputHistory* output;  ///< good until the next wait
  record::Nullable<SessionEnd> ended;
};

/// Carries the output of the open terminals to their pages, their histories and their logs, and keeps what
/// the last few that ended by themselves have printed. Goes with the account.
///
/// A shell's output reaches the page as "ssh-data-ID", its end as "ssh-disconnected-ID".
/// "ssh-sessions-running" lists the terminals in which a program runs.
class Terminals {
 public:
  Terminals(account::Scope& scope, const desk::Events& events, Sessions& sessions, SessionLogRegistry& logs)
      : scope_(scope), events_(events), sessions_(sessions), logs_(logs) {}

  /// Who follows what goes on; each function may be empty. For those who live as long as this.
  struct Watcher {
    std::function<void(const std::string& session_id)> began;
    std::function<void(const std::string& session_id, ByteView output)> printed;
    std::function<void(const std::string& session_id, uint32_t columns, uint32_t rows)> resized;
    /// `end` is nothing when this side has ended it.
    std::function<void(const std::string& session_id, const std::optional<SessionEnd>& end)> ended;
    /// There never was one.
    std::function<void(const std::string& session_id, const Error& why)> failed;
  };
  void watch(Watcher watcher) { watchers_.push_back(std::move(watcher)); }

  /// Hands on the output of an open terminal, from its beginning, until it ends. `log` may be null.
  void run(Place place, std::shared_ptr<Terminal> terminal, std::shared_ptr<SessionLog> log);

  /// Sends what waits for the page, before something that must come after it.
  void send_backlog(const std::string& session_id, Terminal& terminal) const;

  /// A terminal couldn't be opened; its id is still taken.
  void note_failure(const std::string& session_id, const Error& why) const;

  Task<Result<void>> resize(std::string session_id, uint32_t columns, uint32_t rows);

  Result<SessionHistory> history(const std::string& session_id) const;
  Result<void> clear_history(const std::string& session_id);
  /// Forgets one that has ended; false when there is none.
  bool forget(const std::string& session_id);

  void close() { ended_.clear(), busy_told_.reset(); }

 private:
  /// Tells the pages when programs begin and end, see TerminalModes::program_runs().
  void note_program(const std::string& session_id, bool runs);
  struct Ended {
    std::string session_id;
    OutputHistory history;
    SessionEnd end;
  };
  Task<> follow(Place place, std::shared_ptr<Terminal> terminal, std::shared_ptr<SessionLog> log);
  Task<SessionEnd> pump(const std::string& session_id, Terminal& terminal, std::shared_ptr<SessionLog> feed);
  /// Sends output to the page, or has it wait while the page is behind.
  void print(const std::string& session_id, Terminal& terminal, Bytes output) const;
  /// Sends what waits, as the page can draw it. Never ends.
  Task<> feed_page(const std::string& session_id, Terminal& terminal) const;
  void send(const std::string& session_id, Terminal& terminal, Bytes output) const;
  void keep(const std::string& session_id, Terminal& terminal, const SessionEnd& end);

  account::Scope& scope_;
  const desk::Events& events_;
  Sessions& sessions_;
  SessionLogRegistry& logs_;
  std::vector<Watcher> watchers_;
  std::deque<Ended> ended_;  ///< the oldest first
  std::set<std::string> busy_;
  desk::Events::Standing busy_told_;
};

}  // namespace vostel::sessions

/// As numbers in lists. Written straight to text, since a value for each byte would take 200 MB.
template <>
std::string vostel::record::to_text(const vostel::sessions::SessionHistory& history);
