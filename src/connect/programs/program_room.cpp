/*
 * Decides which connection a program gets and what a refused one does next: wait for a change, try
 * again, or have a new connection opened. run() copies ended_ and failures_ into an Attempt before
 * the work starts, and find_room() compares them with the current counts, so a change during the
 * work isn't missed. end(), refuse(), close() and the end of an opening notify changed_, which
 * wakes the waiting programs to check again.
 */
#include "connect/programs/program_room.h"

#include "base/log.h"

namespace vostel::connect {
namespace {

constexpr Log log{"vostel_lib::ssh::commands"};

}  // namespace

const std::shared_ptr<Connection>& ProgramRoom::current() const {
  return own_ && own_->ssh().is_open() ? own_ : shared_;
}

bool ProgramRoom::is_full() const { return shared_ && connector_.runs_several(*shared_) == false; }

void ProgramRoom::end(const std::shared_ptr<Connection>& connection) {
  --running_;
  ++ended_;
  // A program had its place here, so a later refusal means that this connection is full, not that
  // the server allows no programs on it.
  if (connection == own_) own_has_served_ = true;
  changed_.notify_all();
}

void ProgramRoom::refuse(Attempt& attempt) {
  // Keeps the destructor from calling end(). Otherwise a refusal would raise ended_, and
  // find_room() would return at once to ask the same full connection again.
  attempt.refused = true;
  --running_;
  changed_.notify_all();
}

Task<Result<void>> ProgramRoom::find_room(Attempt& attempt) {
  refuse(attempt);
  while (ended_ == attempt.ended && current() == attempt.connection && !closed_) {
    if (failures_ != attempt.failures) co_return fail(failure_);
    if (running_ > 0 || opening_)
      co_await changed_.wait();
    else
      co_await open_another(attempt.connection);
  }
  if (closed_) co_return fail("The session was closed");
  co_return Result<void>();
}

Task<> ProgramRoom::open_another(std::shared_ptr<Connection> full) {
  struct Opening {
    ProgramRoom& room;
    explicit Opening(ProgramRoom& room) : room(room) { room.opening_ = true; }
    ~Opening() {
      room.opening_ = false;
      room.changed_.notify_all();
    }
  } opening(*this);

  // Otherwise a server that allows no programs at all would get one connection after the other.
  if (full == own_ && !own_has_served_) {
    failure_ = "Another connection has no room either";
    ++failures_;
    co_return;
  }
  if (auto another = co_await open(std::move(full))) {
    own_has_served_ = false;
    // own_ already holds the new connection while leaving the old one suspends.
    co_await let_go(std::exchange(own_, std::move(*another)));
  } else {
    failure_ = std::move(another.error().text);
    ++failures_;
  }
}

Task<Result<std::shared_ptr<Connection>>> ProgramRoom::open(std::shared_ptr<Connection> full) {
  log.info("[SSH] Host {} runs no more programs on this connection; opening another one",
           full->input().hostEntryId);
  auto another = co_await connector_.open_another(*full, purpose_);
  if (!another) co_return fail("Another connection is needed. " + another.error().user_text());
  if (closed_) co_return fail("The session was closed");
  std::erase_if(opened_, [](auto& connection) { return connection.expired(); });
  opened_.push_back(*another);
  co_return std::move(*another);
}

std::vector<std::shared_ptr<Connection>> ProgramRoom::opened() const {
  std::vector<std::shared_ptr<Connection>> in_use;
  for (auto& known : opened_)
    if (auto connection = known.lock()) in_use.push_back(std::move(connection));
  return in_use;
}

Task<> ProgramRoom::let_go(std::shared_ptr<Connection> connection) {
  if (connection) (void)co_await leave(std::move(connection));
}

void ProgramRoom::close() {
  closed_ = true;
  changed_.notify_all();
}

Task<> ProgramRoom::disconnect() {
  shared_.reset();
  co_await let_go(std::exchange(own_, nullptr));
}

}  // namespace vostel::connect
