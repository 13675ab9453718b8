#pragma once

#include <deque>

#include "connect/connection.h"
#include "rt/mutex.h"
#include "rt/race.h"
#include "sessions/session.h"
#include "sessions/terminal/backlog.h"
#include "sessions/terminal/modes.h"
#include "sessions/terminal/output_flow.h"
#include "sessions/terminal/prompt.h"

namespace vostel::sessions {

/// The last output of a terminal.
class OutputHistory {
 public:
  static constexpr size_t most_bytes = 8 << 20;

  /// Adds a piece, and drops the oldest ones beyond `most_bytes`. Always keeps the newest.
  void push(Bytes chunk);
  const std::deque<Bytes>& chunks() const { return chunks_; }  ///< only of this session
  const Bytes& former() const { return former_; }              ///< what precedes it
  void clear();
  /// Shows the output of another session before this one's.
  void begin_with(const OutputHistory& former);

  /// Returns the output that redraws the terminal, without lines that can no longer be seen: the former
  /// session's, the modes in which the history begins, and the history.
  Bytes whole() const;
  bool is_cut() const { return is_cut_; }                ///< whether old output has been dropped
  const TerminalModes& modes() const { return modes_; }  ///< the current ones
  /// Whether something that the program shows may be missing: the prompt after clear(), or a part of a full
  /// screen. Only the program can draw it again.
  bool lacks_screen() const { return is_cleared_ || (is_cut_ && modes_.program_runs()); }

 private:
  Bytes former_;
  std::deque<Bytes> chunks_;
  size_t bytes_ = 0;
  bool is_cut_ = false, is_cleared_ = false;
  TerminalModes modes_, modes_before_;
};

/// A shell on a host, in a terminal.
class Terminal final : public Session {
 public:
  Terminal(const rt::Executor& back_end, std::shared_ptr<connect::Connection> connection,
           std::unique_ptr<wire::ssh::Channel> shell, uint32_t columns, uint32_t rows)
      : back_end_(back_end),
        connection_(std::move(connection)),
        shell_(std::move(shell)),
        flow_(back_end),
        backlog_changed_(back_end),
        typed_(back_end),
        columns_(columns),
        rows_(rows),
        pasting_(back_end),
        closed_(back_end) {}

  /// Null once the session has ended. Ask again after a wait.
  std::shared_ptr<connect::Connection> connection() const { return connection_; }
  wire::ssh::Channel& shell() const { return *shell_; }

  OutputHistory& history() { return history_; }
  OutputFlow& flow() { return flow_; }  ///< how far its page is behind
  Backlog& backlog() { return backlog_; }
  rt::Signal& backlog_changed() { return backlog_changed_; }

  /// Input and size changes reach the shell in the order of the calls. The errors don't say yet what was
  /// tried.
  Task<Result<void>> write(SecretBytes data);
  /// The same for what a page sends: keys, and responses of its screen. Ctrl+C also discards what the host
  /// hasn't taken yet of a long text: some devices need minutes for it.
  Task<Result<void>> type(SecretBytes data);
  /// How often anyone has written or typed text.
  uint64_t inputs() const { return inputs_; }
  /// Whether the user has typed the latest text, so that what runs may be theirs.
  bool is_in_users_hands() const { return inputs_ > 0 && inputs_ == users_input_; }
  Task<Result<void>> resize(uint32_t columns, uint32_t rows);
  /// Waits until typed text has had no response for so long that the connection may be dead.
  Task<> doubts();
  /// The host has printed something.
  void note_response(ByteView output) {
    ++responses_;
    unanswered_since_.reset();
    prompt_.printed(output);
  }
  /// Whether a program runs that closing the session would stop, as far as its output tells. Those that wait
  /// for a command don't count, except for an open transaction.
  bool runs_program() const;
  /// Makes a full-screen program redraw its screen, by changing the terminal's size for a moment.
  Task<> repaint();

  /// Cancelled when the session is closed on this side, to stop all that still runs for it.
  const rt::Cancel& closed() const { return closed_; }
  void close() override;
  /// Closes the session, and its connection too unless something else uses that.
  Task<Result<void>> disconnect();

 private:
  Task<Result<void>> send(SecretBytes data);
  template <class Send>
  Task<Result<void>> in_turn(Send send, std::string_view failure, rt::Cancel until);

  rt::Executor back_end_;
  std::shared_ptr<connect::Connection> connection_;
  std::unique_ptr<wire::ssh::Channel> shell_;
  OutputHistory history_;
  Prompt prompt_;
  rt::Mutex input_;
  OutputFlow flow_;
  Backlog backlog_;
  rt::Signal backlog_changed_;
  rt::Signal typed_;
  std::optional<std::chrono::steady_clock::time_point> unanswered_since_;  ///< when text was typed
  uint32_t columns_, rows_;
  uint64_t inputs_ = 0, users_input_ = 0, responses_ = 0;
  int pastes_ = 0;      ///< long texts that the host hasn't taken yet
  rt::Cancel pasting_;  ///< cancelled by Ctrl+C
  rt::Cancel closed_;
};

}  // namespace vostel::sessions
