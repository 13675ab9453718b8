#pragma once

#include <deque>

#include "connect/connection.h"
#include "rt/mutex.h"
#include "sessions/session.h"
#include "sessions/terminal/backlog.h"
#include "sessions/terminal/modes.h"
#include "sessions/terminal/output_flow.h"

namespace vostel::sessions {

/// The last output of a terminal.
class OutputHistory {
 public:
  static constexpr size_t most_bytes = 8 << 20;

  /// Takes a piece, and drops the oldest ones that are too much. The newest always stays.
  void push(Bytes chunk);
  const std::deque<Bytes>& chunks() const { return chunks_; }
  void clear();

  /// What draws the terminal anew: all of it that can still be seen, after the modes in which that began.
  Bytes whole() const;
  bool is_cut() const { return is_cut_; }                ///< whether something has been dropped
  const TerminalModes& modes() const { return modes_; }  ///< now
  /// Whether what the program shows may have been dropped: the prompt after clear(), or a part of a full
  /// screen. Only the program can draw it again.
  bool lacks_screen() const { return is_cleared_ || (is_cut_ && modes_.program_runs()); }

 private:
  std::deque<Bytes> chunks_;
  size_t bytes_ = 0;
  bool is_cut_ = false, is_cleared_ = false;
  TerminalModes modes_, modes_before_;
};

/// A shell on a host, in a terminal.
class Terminal final : public Session {
 public:
  Terminal(const rt::Executor& back_end, std::shared_ptr<connect::Connection> connection,
           std::unique_ptr<wire::ssh::Channel> shell)
      : connection_(std::move(connection)),
        shell_(std::move(shell)),
        input_(back_end),
        flow_(back_end),
        backlog_changed_(back_end),
        closed_(back_end) {}

  /// Null once it has ended. Who uses it beyond the next wait keeps a copy.
  const std::shared_ptr<connect::Connection>& connection() const { return connection_; }
  wire::ssh::Channel& shell() const { return *shell_; }

  OutputHistory& history() { return history_; }
  OutputFlow& flow() { return flow_; }  ///< how far its page is behind
  Backlog& backlog() { return backlog_; }
  rt::Signal& backlog_changed() { return backlog_changed_; }

  /// What is typed and how large the terminal is reach the shell in the order of the calls. The errors have
  /// no words yet on what was tried.
  Task<Result<void>> write(SecretBytes data);
  Task<Result<void>> resize(uint32_t columns, uint32_t rows);
  /// Has a program with the whole screen paint it again: it does that when the size changes.
  Task<> repaint();

  /// Thrown when this side ends the session: what still goes on in it gives up.
  const rt::Cancel& closed() const { return closed_; }
  void close() override;
  /// Closes it, and takes leave of the host unless somebody else uses the connection too.
  Task<Result<void>> disconnect();

 private:
  template <class Send>
  Task<Result<void>> in_turn(Send send, std::string_view failure);

  std::shared_ptr<connect::Connection> connection_;
  std::unique_ptr<wire::ssh::Channel> shell_;
  OutputHistory history_;
  rt::Mutex input_;
  OutputFlow flow_;
  Backlog backlog_;
  rt::Signal backlog_changed_;
  uint32_t columns_ = 80, rows_ = 24;
  rt::Cancel closed_;
};

}  // namespace vostel::sessions
