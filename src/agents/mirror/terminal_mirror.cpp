/*
 * Gives each piece of output to two consumers: the screen at once, and the unread bytes, which
 * read() later converts to plain text. feed() and end() wake whoever waits in news().
 * TerminalMirrors passes events on by session and ignores sessions without a mirror.
 */
#include "agents/mirror/terminal_mirror.h"

#include "rt/race.h"

namespace vostel::agents {

void TerminalMirror::feed(ByteView output) {
  screen_.write(output);
  // Output that leaves the cursor's line as it was doesn't restart the time that calm() measures.
  if (auto line = screen_.cursor_line(); line != line_) {
    line_ = std::move(line);
    line_changed_ = std::chrono::steady_clock::now();
  }
  append(unread_, output);
  if (unread_.size() > most_unread) {
    size_t too_much = unread_.size() - most_unread;
    // The dropped output is still parsed, so that the rest doesn't begin inside an escape sequence.
    plain_.convert(ByteView(unread_).first(too_much));
    unread_.erase(unread_.begin(), unread_.begin() + static_cast<ptrdiff_t>(too_much));
    dropped_ += too_much;
  }
  changed_.notify_all();
}

void TerminalMirror::end() {
  ended_ = true;
  changed_.notify_all();
}

TerminalMirror::Reading TerminalMirror::read(bool with_screen) {
  // This read takes all that is unread, so nothing is left if the end has already come. Otherwise,
  // another read has to follow it.
  read_to_end_ = ended_;
  return {
      .output = plain_.convert(std::exchange(unread_, {})),
      .dropped = std::exchange(dropped_, 0),
      .screen = with_screen ? std::optional(screen_.text()) : std::nullopt,
      .cursor = screen_.cursor(),
      .alternate_screen = screen_.alternate(),
      .ended = ended_,
  };
}

Task<> TerminalMirror::wait_for_news(std::chrono::milliseconds limit) {
  // With a limit of 0 or less, this returns without waiting.
  if (limit.count() > 0) co_await rt::within(limit, news());
}

Task<> TerminalMirror::news() {
  while (unread_.empty() && !ended_) co_await changed_.wait();
}

void TerminalMirrors::printed(const std::string& session, ByteView output) {
  if (auto found = mirrors_.find(session); found != mirrors_.end()) found->second->feed(output);
}

void TerminalMirrors::resized(const std::string& session, uint32_t columns, uint32_t rows) {
  if (auto found = mirrors_.find(session); found != mirrors_.end()) found->second->resize(rows, columns);
}

void TerminalMirrors::ended(const std::string& session) {
  if (auto found = mirrors_.find(session); found != mirrors_.end()) found->second->end();
}

}  // namespace vostel::agents
