#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "rt/signal.h"
#include "sessions/terminal/log_file.h"

namespace vostel::sessions {

/// A terminal session's output on its way to its log. A thread of its own opens the log's files and writes
/// them, so a disk that hangs holds up the log and nothing else:
///
///     SessionLog log(back_end, [] { return LogFile::create(...); });
///     while (log.state().file.empty()) co_await log.changed().wait();
///     bool goes_on = co_await log.write(output);
///
/// Dropping it finishes it. Used on the back end's thread.
class SessionLog {
 public:
  /// `open` runs on the log's thread.
  SessionLog(const rt::Executor& back_end, std::move_only_function<Result<LogFile>()> open);
  SessionLog(const SessionLog&) = delete;
  ~SessionLog();

  struct State {
    fs::path file;                       ///< the part that is written; empty until the first one is open
    std::optional<std::string> failure;  ///< why the log ends early, for the user
    bool done = false;                   ///< all files are closed and the thread is gone
  };
  State state() const;
  /// Wakes when state() may have changed.
  rt::Signal& changed() { return *changed_; }

  /// Hands output over, after a wait of at most 30 seconds when the disk is slow. False when the log takes no
  /// more, now or ever.
  Task<bool> write(Bytes output);
  /// The same without any wait, for the end of a session.
  bool write_at_end(Bytes output);

  void finish();   ///< writes what it has, and ends
  void stop();     ///< ends without writing what it hasn't written yet
  void discard();  ///< stops, and leaves no file that is empty

  /// From now on nothing here touches the back end's thread, whatever the log's thread still does.
  void let_go();

 private:
  struct Shared;
  enum class Order { go_on, finish, stop, discard };
  void end(Order order);
  enum class Put { taken, full, ended };
  Put put(Bytes& output);
  Task<Put> put_when_there_is_room(Bytes& output);
  void give_up(std::string_view when, std::string reason);

  std::shared_ptr<rt::Signal> changed_;
  std::shared_ptr<Shared> shared_;
};

}  // namespace vostel::sessions
