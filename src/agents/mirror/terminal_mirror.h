#pragma once

#include <memory>
#include <unordered_map>

#include "agents/mirror/plain_output.h"
#include "agents/mirror/screen.h"
#include "rt/signal.h"

namespace vostel::agents {

/// What an agent sees of a terminal: its screen, and what was printed since the agent last looked.
class TerminalMirror {
 public:
  static constexpr size_t most_unread = 256 * 1024;

  explicit TerminalMirror(const rt::Executor& back_end) : changed_(back_end) {}

  /// Output from before there was a mirror: it shapes the screen, and the agent doesn't read it.
  void replay(ByteView output) { screen_.write(output); }

  void feed(ByteView output);
  void resize(size_t rows, size_t columns) { screen_.resize(rows, columns); }
  /// There is nothing more to come: the session ended, or the terminal is the agent's no more.
  void end();
  bool ended() const { return ended_; }

  struct Reading {
    std::string output;  ///< as plain text
    uint64_t dropped;    ///< bytes that nobody read in time; the newest always stay
    std::optional<std::string> screen;
    Screen::Position cursor;
    bool alternate_screen, ended;
  };
  /// Takes what is unread.
  Reading read(bool with_screen);
  /// Whether the end has been read, and all that came before it.
  bool read_to_end() const { return read_to_end_; }

  /// Waits until there is something to read, or the time is up.
  Task<> wait_for_news(std::chrono::milliseconds limit);

 private:
  Task<bool> news();

  rt::Signal changed_;
  Screen screen_;
  PlainOutput plain_;
  Bytes unread_;
  uint64_t dropped_ = 0;
  bool ended_ = false, read_to_end_ = false;
};

/// The mirrors of all sessions in which an agent has a terminal. Used on the back end's thread.
class TerminalMirrors {
 public:
  void attach(std::string session, std::shared_ptr<TerminalMirror> mirror) {
    mirrors_[std::move(session)] = std::move(mirror);
  }
  void detach(const std::string& session) { mirrors_.erase(session); }

  // What happens to the sessions; most have no mirror.
  void printed(const std::string& session, ByteView output);
  void resized(const std::string& session, uint32_t columns, uint32_t rows);
  void ended(const std::string& session);

 private:
  std::unordered_map<std::string, std::shared_ptr<TerminalMirror>> mirrors_;
};

}  // namespace vostel::agents
