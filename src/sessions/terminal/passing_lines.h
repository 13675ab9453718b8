#pragma once

#include <array>
#include <string>

#include "base/bytes.h"

namespace vostel::sessions {

/// Finds the lines in a terminal's output that only pass over its screen: text and colours, ended by CR LF.
/// Once enough others have scrolled after it, nothing tells whether such a line was ever printed, but for
/// what it has switched. Takes the output in whatever pieces it comes.
///
/// All that isn't known to be harmless ends a row of such lines: whatever moves the cursor elsewhere, erases
/// other lines, asks something, switches modes. While a program has the second screen or lets only a part of
/// the screen scroll, no line passes.
class PassingLines {
 public:
  /// The last row of whole passing lines in a piece. It goes on from the piece before when it begins at 0;
  /// else nothing that was printed before `begin` belongs to it.
  struct Row {
    size_t begin, end, count;
    bool operator==(const Row&) const = default;
  };
  Row read(ByteView piece);

  /// The next line belongs to no row: a part of it is elsewhere.
  void end_row() { in_row_ = false; }
  void set_rows(uint32_t rows) { rows_ = rows; }  ///< of the terminal's screen

 private:
  enum class Inside { text, line_end, two_bytes, escape, charset, sequence, title, unknown };
  enum class Step { goes_on, line_ends, row_ends };
  Step step(uint8_t sign);
  Step in_text(uint8_t sign);
  Step after_escape(uint8_t sign);
  Step in_sequence(uint8_t sign);
  Step end_sequence(uint8_t final);
  Step lost();

  Inside inside_ = Inside::text;
  std::string sequence_;  ///< between its introducer and its last sign
  bool in_row_ = true, second_screen_ = false, scrolls_whole_ = true;
  uint32_t rows_ = UINT32_MAX;
};

/// What passing lines have switched and leave so: colours, and the set of characters.
class Switched {
 public:
  void read(ByteView passing_lines);
  bool empty() const { return sequences_.empty(); }
  size_t count() const { return sequences_.size(); }
  /// What switches the same. Nothing is switched any more afterwards.
  Bytes take();

 private:
  std::vector<std::string> sequences_;  ///< each once, where it came last: that switches the same
};

}  // namespace vostel::sessions
