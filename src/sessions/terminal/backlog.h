#pragma once

#include <deque>

#include "sessions/terminal/passing_lines.h"

namespace vostel::sessions {

/// A terminal's output that waits for its page. When more comes than the page can draw, lines are left out
/// that would have scrolled out of its scroll-back by the end of this: what it shows then is the same.
class Backlog {
 public:
  /// A line that is followed by so many others is gone, wherever on the screen they begin: the pages keep
  /// 10,000 lines that have scrolled away, and no screen has 600 rows.
  static constexpr size_t enough_lines = 10'000 + 2 * 600;
  explicit Backlog(size_t lines_that_hide_others = enough_lines)
      : lines_that_hide_others_(lines_that_hide_others) {}

  /// Output that needn't wait goes by. It must be told of all the same, and only while nothing waits.
  void pass(ByteView output) { lines_.read(output); }
  void push(ByteView output);

  bool empty() const { return bytes_ == 0; }
  /// Whether more should come. Short lines always may, since old ones go for them.
  bool has_room() const;
  /// Whether some of it may still be left out.
  bool may_shrink() const { return !passing_.empty(); }
  /// The oldest output: all, or a little more than `enough` bytes.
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
  std::deque<Bytes> settled_;  ///< goes to the page, whatever comes
  Switched left_out_;          ///< what lines that have been left out have switched
  std::deque<Lines> passing_;
  Bytes begun_;  ///< the beginning of a line that may become a passing one

  size_t bytes_ = 0;  ///< of all of them
  size_t count_ = 0;  ///< of the passing lines
};

}  // namespace vostel::sessions
