/*
 * Writes a session's output to a log file on a separate thread, so that a slow disk doesn't block
 * the back end. write() and write_at_end() put pieces into a queue in Shared, from which run() and
 * write_queue() take them. The thread reports path, failure and completion through the shared
 * state, and wakes waiting tasks by posting to the back end. finish() lets the queue drain first,
 * while stop() and discard() leave the rest unwritten.
 */
#include "sessions/terminal/session_log.h"

#include <pthread.h>

#include <boost/asio/post.hpp>
#include <system_error>
#include <thread>

#include "base/log.h"
#include "rt/race.h"

namespace vostel::sessions {
namespace {

constexpr Log log{"vostel_lib::ssh::session_log::writer"};

using Clock = std::chrono::steady_clock;

// Checked before a piece is added, so the queue may exceed this by one piece.
constexpr size_t most_waiting_bytes = 4 << 20;  // then the terminal waits for the disk
constexpr std::chrono::seconds longest_wait_for_disk{30};

}  // namespace

/// The state that the back end and the log's thread share.
struct SessionLog::Shared {
  // These run on the log's thread.
  void run(std::move_only_function<Result<LogFile>()> open);
  Result<void> write_queue(LogFile& file);

  void end_early(std::string reason);
  /// Wakes tasks that wait on the back end's thread. Call it with `guard` locked.
  void tell() {
    // The posted task holds its own reference, so the signal still exists when it runs, even if
    // the log was destroyed meanwhile.
    if (changed) rt::asio::post(back_end, [changed = changed] { changed->notify_all(); });
  }

  std::mutex guard;  ///< protects all members below
  std::condition_variable news;
  std::deque<Bytes> queue;
  size_t waiting_bytes = 0;         ///< in the queue
  Clock::time_point waiting_since;  ///< when the disk was last ready for more
  Order order = Order::go_on;
  State state;
  bool room_wanted = false;
  rt::Executor back_end;
  std::shared_ptr<rt::Signal> changed;  ///< null after let_go()
};

SessionLog::SessionLog(const rt::Executor& back_end, std::move_only_function<Result<LogFile>()> open)
    : changed_(std::make_shared<rt::Signal>(back_end)), shared_(std::make_shared<Shared>()) {
  shared_->back_end = back_end;
  shared_->changed = changed_;
  try {
    // The thread shares ownership of the state, because it is detached and may outlive this
    // object.
    std::thread thread(
        [shared = shared_, open = std::move(open)]() mutable { shared->run(std::move(open)); });
    pthread_setname_np(thread.native_handle(), "session-log");
    thread.detach();  // the disk may never respond
  } catch (const std::system_error& error) {
    // Without a thread nothing would ever empty the queue, so the log starts out as failed and
    // done, and put() returns Put::ended.
    shared_->state = {{}, log_io_error(error.code().value()).text, true};
  }
}

SessionLog::~SessionLog() {
  // The thread may go on writing the queue after this; letting go of the signal only ends its
  // notifications.
  finish();
  let_go();
}

SessionLog::State SessionLog::state() const {
  std::lock_guard lock(shared_->guard);
  return shared_->state;
}

Task<bool> SessionLog::write(Bytes output) {
  Put put = this->put(output);
  if (put == Put::full) {
    auto waited = co_await rt::within(longest_wait_for_disk, put_when_there_is_room(output));
    put = waited.value_or(Put::late);
  }
  if (put == Put::late) give_up("", "The disk did not keep up with the session, so its log ends here.");
  co_return put == Put::taken;
}

bool SessionLog::write_at_end(Bytes output) {
  Put put = this->put(output);
  // This can't wait for room as write() does, so a full queue ends the log at once.
  if (put == Put::full || put == Put::late)
    give_up(" at the end", "The disk did not keep up with the end of the session, so its log ends early.");
  return put == Put::taken;
}

Task<SessionLog::Put> SessionLog::put_when_there_is_room(Bytes& output) {
  for (;;) {
    Put put = this->put(output);
    // put() moves from the output only when it takes it, so a refused piece is still intact for
    // the next try.
    if (put != Put::full) co_return put;
    co_await changed_->wait();
  }
}

SessionLog::Put SessionLog::put(Bytes& output) {
  std::lock_guard lock(shared_->guard);
  if (shared_->order != Order::go_on || shared_->state.failure) return Put::ended;
  // Restarts the clock after a quiet time. Otherwise the first piece after a minute without output
  // would seem 60 seconds late.
  if (shared_->queue.empty()) shared_->waiting_since = Clock::now();
  // Applies even when there is room: if pieces wait and the thread has taken none for over 30
  // seconds, the disk counts as stuck.
  if (Clock::now() - shared_->waiting_since > longest_wait_for_disk) return Put::late;
  // Tells the thread to notify when it next takes a piece, which spares a notification per piece
  // while nobody waits.
  shared_->room_wanted = shared_->waiting_bytes >= most_waiting_bytes;
  if (shared_->room_wanted) return Put::full;
  shared_->waiting_bytes += output.size();
  shared_->queue.push_back(std::move(output));
  shared_->news.notify_one();
  return Put::taken;
}

void SessionLog::give_up(std::string_view when, std::string reason) {
  log.warn("[SessionLog] The disk did not keep up{}; the log ends here", when);
  // Records the failure before finishing, so put() refuses more output while the thread may still
  // write what is queued. Both calls lock the guard, so it must not be held here.
  shared_->end_early(std::move(reason));
  finish();
}

void SessionLog::finish() { end(Order::finish); }
void SessionLog::stop() { end(Order::stop); }
void SessionLog::discard() { end(Order::discard); }

void SessionLog::end(Order order) {
  std::lock_guard lock(shared_->guard);
  // Orders only ever rise, so a later call can't replace a higher one.
  shared_->order = std::max(shared_->order, order);
  shared_->news.notify_one();
  // Also wakes a write() that waits for room; its next put() then sees the order and returns
  // Put::ended.
  changed_->notify_all();
}

void SessionLog::let_go() {
  std::lock_guard lock(shared_->guard);
  shared_->changed = nullptr;
}

void SessionLog::Shared::end_early(std::string reason) {
  std::lock_guard lock(guard);
  // The first reason stays, even if the disk reports another error later.
  if (!state.failure) state.failure = std::move(reason);
  tell();
}

void SessionLog::Shared::run(std::move_only_function<Result<LogFile>()> open) {
  auto set = [this](auto change) {
    std::lock_guard lock(guard);
    change();
    tell();
    return order;
  };
  if (auto file = open()) {
    set([&] { state.file = file->path(); });
    auto written = write_queue(*file);
    if (written) written = file->close();
    if (!written) {
      log.warn("[SessionLog] Writing the log failed: {}", written.error().detail);
      end_early(written.error().text);
    }
    // Drops what a stop or a failed write left behind. The order is read under the same lock, and
    // decides whether an empty file is removed.
    if (set([&] { queue.clear(); }) == Order::discard) file->remove_if_empty();
  } else {
    end_early(file.error().text);
  }
  set([&] { state.done = true; });
}

Result<void> SessionLog::Shared::write_queue(LogFile& file) {
  std::unique_lock lock(guard);
  // The file's path may change while it is written, so the shared state is updated after a flush
  // or write. Needs the lock.
  auto note_part = [&] {
    if (state.file.native() == file.path().native()) return;
    state.file = file.path();
    tell();
  };
  for (;;) {
    if (queue.empty()) {
      // The disk is used without the lock, so that put() and state() don't block the back end
      // meanwhile. Output that arrives during the flush is noticed by the wait's condition.
      lock.unlock();
      TRY(file.flush());
      lock.lock();
      note_part();
      news.wait(lock, [this] { return !queue.empty() || order != Order::go_on; });
    }
    // Comes before the queue is looked at, so stopping skips the remaining pieces. A failed flush
    // is only logged here.
    if (order >= Order::stop) {
      lock.unlock();
      if (auto flushed = file.flush(); !flushed)
        log.warn("[SessionLog] Last flush before the stop failed: {}", flushed.error().detail);
      return {};
    }
    // Reached with an empty queue only after finish(), since the wait above doesn't end otherwise.
    if (queue.empty()) return {};

    Bytes output = std::move(queue.front());
    queue.pop_front();
    waiting_bytes -= output.size();
    // Taking a piece shows progress, so the 30 seconds start again for the pieces behind it.
    waiting_since = Clock::now();
    if (std::exchange(room_wanted, false)) tell();
    lock.unlock();
    TRY(file.write(output));
    lock.lock();
    note_part();
  }
}

}  // namespace vostel::sessions
