#pragma once

#include <deque>

#include "sessions/terminal/passing_lines.h"

namespace vostel::sessions {

/// A terminal's output that is waiting for its page. If more arrives than the page can draw, drops lines that
/// the output after them would push out of the scroll-back anyway, so that the page ends up showing the same.
class Backlog {
 public:
  /// A line that is followed by this many others is no longer in the scroll-back, wherever on the screen they
  /// begin: pages keep 10,000 lines above the screen, and no screen has 600 rows.
  static constexpr size_t enough_lines = 10'000 + 2 * 600;
  explicit Backlog(size_t lines_that_hide_others = enough_lines)
      : lines_that_hide_others_(lines_that_hide_others) {}

  /// Must be called for output that is sent without waiting. That is only allowed while the backlog is empty.
  void pass(ByteView output) { lines_.read(output); }
  void push(ByteView output);

  bool empty() const { return bytes_ == 0; }
  /// Whether more output should be read. Always true after short lines, since old ones can be dropped for new
  /// ones.
  bool has_room() const;
  /// Whether some of the waiting output may still be dropped.
  bool may_shrink() const { return !passing_.empty(); }
  /// Removes and returns the oldest output: at least `enough` bytes, or everything if there is less.
  Bytes take(size_t enough);

  void set_rows(uint32_t rows) { lines_.set_rows(rows); }  ///< of the terminal's screen

 private:
  struct Lines {
    Bytes text;
    size_t count;
  };
  void add(ByteView block);
  void settle();
  void settle(Bytes text);
  void settle_left_out();
  void leave_out();
  Bytes pop_lines();
  Bytes take_next();

  size_t lines_that_hide_others_;
  PassingLines lines_;
  // In the order in which they were printed:
  std::deque<Bytes> settled_;  ///< will be sent in any case
  Switched left_out_;          ///< colors and character sets that dropped lines have switched
  std::deque<Lines> passing_;
  Bytes begun_;  ///< an incomplete line that may become a passing one

  size_t bytes_ = 0;  ///< of all of them
  size_t count_ = 0;  ///< of the passing lines
};

}  // namespace vostel::sessions
