#pragma once

#include "connect/connector.h"
#include "rt/signal.h"

namespace vostel::connect {

/// Finds room for a session's programs on its host. Servers limit how many run on one connection at a time
/// (OpenSSH by `MaxSessions`), and terminals and file servers count too:
///
///     auto ran = co_await room.run(
///         [&](auto& connection) { return run_script(connection->ssh(), script, limits); });
///
/// A program that is refused waits until another one has ended. When none is running, a new connection is
/// opened for this program and all later ones. If the server runs only one program on a connection, each gets
/// one of its own.
///
/// Used on the back end's thread. `connector` must outlive all calls.
class ProgramRoom {
 public:
  ProgramRoom(const rt::Executor& back_end, Connector& connector, std::shared_ptr<Connection> connection,
              Purpose purpose)
      : connector_(connector), shared_(std::move(connection)), purpose_(purpose), changed_(back_end) {}

  /// Returns the Result of `work(connection)`, which is called again as long as its error has `no_room` set.
  /// What `work` leaves running keeps the connection alive itself. After disconnect(), it gets null.
  template <class Work>
  std::invoke_result_t<Work&, const std::shared_ptr<Connection>&> run(Work work) {
    if (is_full()) co_return co_await run_at_once(std::move(work));
    while (true) {
      Attempt attempt(*this);
      auto done = co_await work(attempt.connection);
      if (done || !done.error().no_room) co_return done;
      auto found = co_await find_room(attempt);
      if (found) continue;
      done.error().text += ". " + found.error().text;
      co_return done;
    }
  }

  /// The same for a program that must not wait for others: if it is refused, a connection is opened for it
  /// alone.
  template <class Work>
  std::invoke_result_t<Work&, const std::shared_ptr<Connection>&> run_at_once(Work work) {
    auto full = current();
    std::string refusal;
    if (!is_full()) {
      Attempt attempt(*this);
      auto done = co_await work(full);
      if (done || !done.error().no_room) co_return done;
      refuse(attempt);
      refusal = done.error().text + ". ";
    }
    auto another = co_await open(std::move(full));
    using Failure = std::invoke_result_t<Work&, const std::shared_ptr<Connection>&>::value_type::error_type;
    if (!another) co_return std::unexpected(Failure{{}, refusal + another.error().text, true});
    auto done = co_await work(*another);
    co_await let_go(std::move(*another));
    co_return done;
  }

  /// The connections that it has opened, as far as they are still in use.
  std::vector<std::shared_ptr<Connection>> opened() const;

  /// Programs that wait for room fail.
  void close();
  /// Releases the connections, and disconnects the one that is only for programs. Call close() first.
  Task<> disconnect();

 private:
  struct Attempt {
    explicit Attempt(ProgramRoom& room)
        : room(room), connection(room.current()), ended(room.ended_), failures(room.failures_) {
      ++room.running_;
    }
    ~Attempt() {
      if (!refused) room.end(connection);
    }
    ProgramRoom& room;
    std::shared_ptr<Connection> connection;
    uint64_t ended, failures;  ///< the room's counts when this attempt started
    bool refused = false;
  };

  bool is_full() const;
  const std::shared_ptr<Connection>& current() const;
  void end(const std::shared_ptr<Connection>& connection);
  void refuse(Attempt& attempt);
  Task<Result<void>> find_room(Attempt& attempt);
  Task<> open_another(std::shared_ptr<Connection> full);
  Task<Result<std::shared_ptr<Connection>>> open(std::shared_ptr<Connection> full);
  static Task<> let_go(std::shared_ptr<Connection> connection);

  Connector& connector_;
  std::shared_ptr<Connection> shared_;  ///< the session's, on which other programs may run too
  std::shared_ptr<Connection> own_;     ///< only for programs; null until it is needed
  std::vector<std::weak_ptr<Connection>> opened_;
  Purpose purpose_;
  bool own_has_served_ = false;
  bool closed_ = false;

  size_t running_ = 0;
  uint64_t ended_ = 0;
  bool opening_ = false;
  uint64_t failures_ = 0;  ///< failed attempts to open another connection
  std::string failure_;    ///< the last failure's text
  rt::Signal changed_;
};

}  // namespace vostel::connect
