#pragma once

#include "rt/signal.h"

namespace vostel::sessions {

/// How far a page is behind with drawing what its terminal has printed. Used on the back end's thread.
class OutputFlow {
 public:
  static constexpr uint64_t window = 1 << 20;

  explicit OutputFlow(const rt::Executor& back_end) : changed_(back_end) {}

  /// Counts output that goes to the page. Call it first: the page may be quick.
  void sent(size_t bytes);
  /// The page has drawn so much; 0 is all of it.
  void acknowledge(uint64_t bytes);

  /// Whether the page has so little to draw that it should get more at once, however little that is.
  bool page_is_idle() const;

  /// Gives a page that has more than so many bytes to draw a while for it.
  Task<> let_page_draw(uint64_t bytes);

  /// Waits until the page should get more. When it has a lot to draw that is after a while, and when it has
  /// some to draw, what comes in small pieces gets a moment to become larger ones. A page that has never
  /// acknowledged anything is never waited for.
  ///
  /// False when a page that used to acknowledge has stopped.
  Task<bool> wait_for_page();

  /// The page doesn't look any more: nothing waits for it from now on.
  void page_left();

 private:
  enum class Page { silent, answering, gone };
  Task<bool> at_most(uint64_t bytes);

  rt::Signal changed_;
  uint64_t unacknowledged_ = 0;
  size_t last_piece_ = 0;
  Page page_ = Page::silent;
};

}  // namespace vostel::sessions
