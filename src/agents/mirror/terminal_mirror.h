#pragma once

#include <memory>
#include <unordered_map>

#include "agents/mirror/plain_output.h"
#include "agents/mirror/screen.h"
#include "rt/signal.h"

namespace vostel::agents {

/// An agent's view of a terminal: its screen, and the output since the agent's last read.
class TerminalMirror {
 public:
  static constexpr size_t most_unread = 256 * 1024;

  explicit TerminalMirror(const rt::Executor& back_end) : changed_(back_end) {}

  /// Adds output from before the mirror existed. It appears on the screen but not as new output.
  void replay(ByteView output) { screen_.write(output); }

  void feed(ByteView output);
  void resize(size_t rows, size_t columns) { screen_.resize(rows, columns); }
  /// Marks the end of the output: the session has ended, or the terminal no longer belongs to the agent.
  void end();
  bool ended() const { return ended_; }

  Screen::Line cursor_line() const { return screen_.cursor_line(); }
  Screen::Typed typed() const { return screen_.typed(); }
  /// For how long output hasn't changed that line.
  std::chrono::steady_clock::duration calm() const {
    return std::chrono::steady_clock::now() - line_changed_;
  }

  struct Reading {
    std::string output;  ///< as plain text
    uint64_t dropped;    ///< bytes that weren't read in time; the newest are always kept
    std::optional<std::string> screen;
    Screen::Position cursor;
    bool alternate_screen, ended;
  };
  /// Returns the unread output and marks it as read.
  Reading read(bool with_screen);
  /// Whether all output and the end have been read.
  bool read_to_end() const { return read_to_end_; }

  /// Waits until there is something to read, at most for `limit`.
  Task<> wait_for_news(std::chrono::milliseconds limit);

 private:
  Task<> news();

  rt::Signal changed_;
  Screen screen_;
  Screen::Line line_ = screen_.cursor_line();
  std::chrono::steady_clock::time_point line_changed_ = std::chrono::steady_clock::now();
  PlainOutput plain_;
  Bytes unread_;
  uint64_t dropped_ = 0;
  bool ended_ = false, read_to_end_ = false;
};

/// The mirrors of all sessions with an agent's terminal. Used on the back end's thread.
class TerminalMirrors {
 public:
  void attach(std::string session, std::shared_ptr<TerminalMirror> mirror) {
    mirrors_[std::move(session)] = std::move(mirror);
  }
  void detach(const std::string& session) { mirrors_.erase(session); }

  // Called for the events of all sessions. Most have no mirror.
  void printed(const std::string& session, ByteView output);
  void resized(const std::string& session, uint32_t columns, uint32_t rows);
  void ended(const std::string& session);

 private:
  std::unordered_map<std::string, std::shared_ptr<TerminalMirror>> mirrors_;
};

}  // namespace vostel::agents
