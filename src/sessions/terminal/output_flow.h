#pragma once

#include "rt/signal.h"

namespace vostel::sessions {

/// Tracks how much of a terminal's output its page has yet to draw, and delays further output accordingly.
/// Used on the back end's thread.
class OutputFlow {
 public:
  /// While a page has more than this to draw, no more of its terminal's output is read.
  static constexpr uint64_t most_unacknowledged_bytes = 1 << 20;

  explicit OutputFlow(const rt::Executor& back_end) : changed_(back_end) {}

  /// Counts output for the page. Call this before sending it, since the page may acknowledge it immediately.
  void sent(size_t bytes);
  /// Notes that the page has drawn this many bytes; 0 means all.
  void acknowledge(uint64_t bytes);

  /// Whether the page has so little to draw that even a small piece should be sent immediately.
  bool page_is_idle() const;

  /// Waits until the page has at most this many bytes to draw, but no longer than 200 ms.
  Task<> let_page_draw(uint64_t bytes);

  /// Waits until the page should get more output. If it has more than `window` bytes to draw, waits until it
  /// has fewer. Otherwise, after a small piece, waits for up to 8 ms, so that further small pieces can be
  /// sent as one. Never waits for a page that hasn't acknowledged anything yet.
  ///
  /// Returns false if a page that used to acknowledge output has stopped doing so.
  Task<bool> wait_for_page();

  /// Ends all waits, now and later: the page no longer shows the terminal.
  void page_left();

 private:
  enum class Page { silent, answering, gone };
  Task<> at_most(uint64_t bytes);

  rt::Signal changed_;
  uint64_t unacknowledged_ = 0;
  size_t last_piece_ = 0;
  Page page_ = Page::silent;
};

}  // namespace vostel::sessions
