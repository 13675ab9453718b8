#pragma once

#include "base/log.h"
#include "bridge/events.h"
#include "platform/network_watch.h"
#include "sessions/terminal/end_reason.h"
#include "sessions/terminal/log_registry.h"
#include "sessions/terminal/terminal.h"

namespace vostel::sessions {

/// Logs the beginning and the end of sessions.
inline constexpr Log sessions_log{"vostel_lib::ssh::session"};

/// A terminal's last output, and how it ended if it has.
struct SessionHistory {
  static constexpr std::string_view typescript = "{ chunks: number[][]; ended: SessionEnd | null }";
  const OutputHistory* output;  ///< valid until the next wait
  record::Nullable<SessionEnd> ended;
};

/// Sends the output of open terminals to their pages, histories and logs. Keeps the histories of the last few
/// terminals that ended without being closed by the user. Belongs to one account and is closed with it.
///
/// A shell's output reaches the page as "ssh-data-ID", its end as "ssh-disconnected-ID".
class Terminals {
 public:
  Terminals(account::Scope& scope, const bridge::Events& events, Sessions& sessions, SessionLogRegistry& logs,
            const platform::NetworkWatch& network)
      : scope_(scope), events_(events), sessions_(sessions), logs_(logs), network_(network) {}

  /// Callbacks for events in terminals; each may be empty. What they use must outlive this object.
  struct Watcher {
    std::function<void(const std::string& session_id, const connect::Server& server)> began;
    std::function<void(const std::string& session_id, ByteView output)> printed;
    std::function<void(const std::string& session_id, uint32_t columns, uint32_t rows)> resized;
    /// `end` is empty if the session was closed on this side.
    std::function<void(const std::string& session_id, const std::optional<SessionEnd>& end)> ended;
    /// The host has stopped to respond, or responds again.
    std::function<void(const std::string& session_id, bool silent)> silent;
    /// The terminal couldn't be opened.
    std::function<void(const std::string& session_id, const Error& why)> failed;
  };
  void watch(Watcher watcher) { watchers_.push_back(std::move(watcher)); }

  /// Processes the output of an open terminal, from its beginning to its end. `log` may be null.
  void run(ReservedId reserved, std::shared_ptr<Terminal> terminal, std::shared_ptr<SessionLog> log);

  /// Sends all waiting output to the page. Call this before sending something that must come after it.
  void send_backlog(const std::string& session_id, Terminal& terminal) const;

  /// Reports that a terminal couldn't be opened. Call this while its id is still reserved.
  void note_failure(const std::string& session_id, const Error& why) const;

  Task<Result<void>> resize(std::string session_id, uint32_t columns, uint32_t rows);

  Result<SessionHistory> history(const std::string& session_id) const;
  /// Passes the output of an ended terminal on to the session that is about to replace it. It keeps the
  /// output even if it can't be opened.
  void pass_history(const std::string& former, const std::string& next);
  Result<void> clear_history(const std::string& session_id);
  /// Deletes the history of an ended terminal. Returns false if there is none.
  bool forget(const std::string& session_id);

  void close() { ended_.clear(); }

 private:
  struct Ended {
    std::string session_id;
    OutputHistory history;
    record::Nullable<SessionEnd>
        end;  ///< empty if it has only the output of the one before: see pass_history()
  };
  Task<> follow(ReservedId reserved, std::shared_ptr<Terminal> terminal, std::shared_ptr<SessionLog> log);
  /// Reads the shell's output until the shell has ended, and passes it on.
  Task<SessionEnd> pump(const std::string& session_id, Terminal& terminal, std::shared_ptr<SessionLog> log);
  /// Waits for the shell's next message. `limit` is set once the shell is ending: returns nothing after it.
  Task<std::optional<wire::ssh::Result<wire::ssh::ChannelEvent>>> next_message(
      const std::string& session_id, Terminal& terminal,
      std::optional<std::chrono::steady_clock::duration> limit) const;
  /// Passes output to the history, the watchers and the page.
  void pass_on(const std::string& session_id, Terminal& terminal, Bytes output);
  /// Sends output to the page, or queues it while the page is behind.
  void print(const std::string& session_id, Terminal& terminal, Bytes output) const;
  /// Serves the page and watches the connection. Runs until it's cancelled.
  Task<> attend(const std::string& session_id, Terminal& terminal) const;
  /// Checks whether the host still responds when there is a reason for doubt.
  Task<> watch_host(const std::string& session_id, Terminal& terminal) const;
  /// Sends queued output as fast as the page can draw it. Runs until it's cancelled.
  Task<> feed_page(const std::string& session_id, Terminal& terminal) const;
  void send(const std::string& session_id, Terminal& terminal, Bytes output) const;
  void keep(const std::string& session_id, Terminal& terminal, const SessionEnd& end);

  account::Scope& scope_;
  const bridge::Events& events_;
  Sessions& sessions_;
  SessionLogRegistry& logs_;
  const platform::NetworkWatch& network_;
  std::vector<Watcher> watchers_;
  std::deque<Ended> ended_;  ///< the oldest first
};

}  // namespace vostel::sessions

/// Writes each byte as a number in a list. Writes the text directly, since a JSON value for each byte would
/// take 200 MB.
template <>
std::string vostel::record::to_text(const vostel::sessions::SessionHistory& history);
