#include "sessions/terminal/terminal.h"

namespace vostel::sessions {

void OutputHistory::push(Bytes chunk) {
  bytes_ += chunk.size();
  chunks_.push_back(std::move(chunk));
  while (chunks_.size() > 1 && (bytes_ > most_bytes || chunks_.size() > most_chunks)) {
    bytes_ -= chunks_.front().size();
    chunks_.pop_front();
  }
}

void OutputHistory::clear() {
  chunks_.clear();
  bytes_ = 0;
}

template <class Send>
Task<Result<void>> Terminal::in_turn(Send send, std::string_view failure) {
  auto sent = co_await closed_.run([](Terminal& terminal, Send send) -> Task<bool> {
    auto turn = co_await terminal.input_.lock();
    co_return (co_await send(*terminal.shell_)).has_value();
  }(*this, std::move(send)));
  if (!sent) co_return fail("The SSH session was closed");
  if (!*sent) co_return fail(std::string(failure));
  co_return Result<void>();
}

Task<Result<void>> Terminal::write(SecretBytes data) {
  return in_turn([data = std::move(data)](wire::ssh::Channel& shell) { return shell.write(data); },
                 "Failed to write data to SSH channel");
}

Task<Result<void>> Terminal::resize(uint32_t columns, uint32_t rows) {
  return in_turn([=](wire::ssh::Channel& shell) { return shell.resize(columns, rows); },
                 "Failed to resize terminal");
}

void Terminal::close() {
  Session::close();
  closed_.cancel();
  flow_.page_left();
  shell_->close();
}

Task<Result<void>> Terminal::disconnect() {
  close();
  return connect::leave(std::exchange(connection_, nullptr));
}

}  // namespace vostel::sessions
