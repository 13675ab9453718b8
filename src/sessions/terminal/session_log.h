#pragma once

#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>

#include "rt/signal.h"
#include "sessions/terminal/log_file.h"

namespace vostel::sessions {

/// Writes a terminal session's output to its log. Opens and writes the files on a thread of its own, so that
/// a disk that hangs blocks nothing but the log:
///
///     SessionLog log(back_end, [] { return LogFile::create(...); });
///     while (log.state().file.empty()) co_await log.changed().wait();
///     bool goes_on = co_await log.write(output);
///
/// Destroying it finishes the log. Used on the back end's thread.
class SessionLog {
 public:
  /// `open` runs on the log's thread.
  SessionLog(const rt::Executor& back_end, std::move_only_function<Result<LogFile>()> open);
  SessionLog(const SessionLog&) = delete;
  ~SessionLog();

  struct State {
    fs::path file;                       ///< the current part; empty until the first one is open
    std::optional<std::string> failure;  ///< why the log ends early, for the user
    bool done = false;                   ///< all files are closed and the thread is gone
  };
  State state() const;
  /// Notified when state() may have changed.
  rt::Signal& changed() { return *changed_; }

  /// Queues output for the log. If much is waiting for a slow disk, waits for up to 30 seconds. Returns false
  /// if the log accepts no more output, also because the disk has taken none for that long.
  Task<bool> write(Bytes output);
  /// Does the same without waiting, for the end of a session.
  bool write_at_end(Bytes output);

  void finish();   ///< writes the queued output and ends
  void stop();     ///< ends without writing the queued output
  void discard();  ///< stops, and removes the file if it is empty

  /// Ends all use of the back end's thread, even if the log's thread is still running.
  void let_go();

 private:
  struct Shared;
  enum class Order { go_on, finish, stop, discard };
  void end(Order order);
  enum class Put { taken, full, late, ended };
  Put put(Bytes& output);
  Task<Put> put_when_there_is_room(Bytes& output);
  void give_up(std::string_view when, std::string reason);

  std::shared_ptr<rt::Signal> changed_;
  std::shared_ptr<Shared> shared_;
};

}  // namespace vostel::sessions
