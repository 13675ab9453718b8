#pragma once

#include <string>
#include <vector>

#include "agents/mirror/escape_reader.h"

namespace vostel::agents {

/// The text on a terminal's screen, drawn from what its programs print. It knows what xterm knows of moving
/// text and the cursor about, and nothing of colours. Whatever a server sends, it takes no more than a few
/// megabytes and no longer than the text is. (libvterm, which Debian has, never returns from three bytes.)
class Screen {
 public:
  static constexpr size_t usual_rows = 24, usual_columns = 80;
  static constexpr size_t most_rows = 500, most_columns = 1000;

  Screen() { reset(); }

  void write(ByteView output) { reader_.read(output, *this); }

  /// 0 stands for the usual size; what is too large is cut.
  void resize(size_t rows, size_t columns);

  struct Position {
    uint16_t row, column;  ///< from 0
  };
  Position cursor() const;
  /// Whether a full-screen program shows its own screen.
  bool alternate() const { return alternate_; }
  /// The rows that are seen, without blanks at their ends and empty rows at the end.
  std::string text() const;

 private:
  friend EscapeReader;
  struct Cell {
    char32_t character = ' ';  ///< 0: the second half of a wide one
    char32_t mark = 0;         ///< on top of it; a second one isn't kept
  };
  using Row = std::vector<Cell>;  ///< as long as what was written to it
  struct Cursor {
    size_t row = 0, column = 0;
    bool wraps = false;    ///< behind the last column: the next character begins a new row
    bool origin = false;   ///< rows are counted from the top of the scrolling part
    bool drawing[2] = {};  ///< G0 and G1 hold lines and corners in place of small letters
    int set = 0;           ///< which of the two is in use
  };

  // What EscapeReader finds.
  void print(char32_t character);
  void control(char control);
  void escape(char intermediate, char final);
  void sequence(const Sequence& sequence);

  void reset();
  void set_mode(const Sequence& sequence, bool on);
  void show_alternate(bool on, bool clear);
  void move_to(size_t row, size_t column);
  void move_by(const Sequence& sequence);
  void next_row();
  void tab(size_t count, bool forward);
  void scroll(size_t top, size_t count, bool up);
  void erase_cells(size_t row, size_t from, size_t to);
  void erase_in_screen(unsigned part);
  void erase_in_row(unsigned part);
  void insert_cells(size_t count);
  void delete_cells(size_t count);
  Row& row() { return rows_[cursor_.row]; }

  EscapeReader reader_;
  size_t height_ = usual_rows, width_ = usual_columns;
  std::vector<Row> rows_, other_rows_;    ///< of the screen that is seen, and of the other one
  Cursor cursor_, saved_[2];              ///< for each screen its own
  size_t top_ = 0, bottom_ = usual_rows;  ///< the part that scrolls; `bottom_` isn't in it
  std::vector<bool> tabs_;
  bool alternate_ = false, autowrap_ = true, insert_ = false, newline_ = false;
  char32_t last_printed_ = 0;
};

}  // namespace vostel::agents
