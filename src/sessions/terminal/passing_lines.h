#pragma once

#include <array>
#include <string>

#include "base/bytes.h"

namespace vostel::sessions {

/// Finds "passing lines" in a terminal's output: lines of text and colors, ended by CR LF, that only scroll
/// over its screen. Once enough other lines have followed, it makes no difference whether such a line was
/// printed, except for the colors and character sets that it switched. The output may arrive in pieces of any
/// size.
///
/// Everything that isn't known to be harmless ends a row of such lines: what moves the cursor elsewhere,
/// erases other lines, queries the terminal or switches modes. There are none on the alternate screen, or
/// while only a part of the screen scrolls.
class PassingLines {
 public:
  /// The last row of complete passing lines in a piece. If `begin` is 0, it continues the row from the
  /// previous piece. Otherwise the row starts at `begin`.
  struct Row {
    size_t begin, end, count;
    bool operator==(const Row&) const = default;
  };
  Row read(ByteView piece);

  /// Ends the row. The current line won't count, as its beginning may already have been sent.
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
  std::string sequence_;  ///< the current one, without its introducer
  bool in_row_ = true, second_screen_ = false, scrolls_whole_ = true;
  uint32_t rows_ = UINT32_MAX;
};

/// The colors and character sets that passing lines have switched.
class Switched {
 public:
  void read(ByteView passing_lines);
  bool empty() const { return sequences_.empty(); }
  size_t count() const { return sequences_.size(); }
  /// Returns sequences that switch the same, and forgets them.
  Bytes take();

 private:
  std::vector<std::string> sequences_;  ///< each only once, in the order of its last use
};

}  // namespace vostel::sessions
