#pragma once

#include <string>
#include <vector>

#include "agents/mirror/escape_reader.h"

namespace vostel::agents {

/// The text on a terminal's screen, as its programs draw it. It supports the sequences of xterm that move
/// text and the cursor, but no colors. Whatever a server sends, it needs only a few megabytes, and time in
/// proportion to the output. (With Debian's libvterm, three bytes are enough for an endless loop.)
class Screen {
 public:
  static constexpr size_t usual_rows = 24, usual_columns = 80;
  static constexpr size_t most_rows = 500, most_columns = 1000;

  Screen() { reset(); }

  void write(ByteView output) { reader_.read(output, *this); }

  /// 0 means the default size. Sizes above the maximum are reduced.
  void resize(size_t rows, size_t columns);

  struct Position {
    uint16_t row, column;  ///< from 0
  };
  Position cursor() const;
  /// The line with the cursor. Its number also counts the lines that are no longer on the screen.
  struct Line {
    uint64_t number;
    size_t column;  ///< of the cursor
    std::string text;
    bool takes_pastes;  ///< whether the program knows what is pasted, as shells do. Few others do.
    /// How often a program has set that. Shells do it for each command, so a file that draws a prompt can't
    /// pass for the next one.
    uint64_t paste_settings;
    bool operator==(const Line&) const = default;
  };
  Line cursor_line() const;
  /// The text before and after the cursor. A line that is wrapped is whole.
  struct Typed {
    std::string before, after;
  };
  Typed typed() const;
  /// Whether a full-screen program is using the alternate screen.
  bool alternate() const { return alternate_; }
  /// The visible rows, without trailing blanks and without empty rows at the end.
  std::string text() const;

 private:
  friend EscapeReader;
  struct Cell {
    char32_t character = ' ';  ///< 0 for the second half of a wide character
    char32_t mark = 0;         ///< a combining mark; only one is stored
    bool wraps = false;        ///< the text goes on in the next row
  };
  using Row = std::vector<Cell>;  ///< only as long as its last written cell
  struct Cursor {
    size_t row = 0, column = 0;
    bool wraps = false;    ///< the last column was written, so the next character begins a new row
    bool origin = false;   ///< rows are counted from the top of the scroll region
    bool drawing[2] = {};  ///< whether G0 and G1 are line-drawing sets
    int set = 0;           ///< which of the two is active
  };

  // Called by EscapeReader.
  void print(char32_t character);
  void control(char control);
  void escape(char intermediate, char final);
  void sequence(const Sequence& sequence);

  static std::string text_of(std::span<const Cell> cells);
  static std::string shown(const Row& row);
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
  std::vector<Row> rows_, other_rows_;    ///< of the active screen, and of the other one
  Cursor cursor_, saved_[2];              ///< one for each screen
  size_t top_ = 0, bottom_ = usual_rows;  ///< the scroll region; `bottom_` is the row after it
  uint64_t passed_ = 0;                   ///< the number of lines that have left the screen
  std::vector<bool> tabs_;
  bool alternate_ = false, autowrap_ = true, insert_ = false, newline_ = false, takes_pastes_ = false;
  uint64_t paste_settings_ = 0;
  char32_t last_printed_ = 0;
};

}  // namespace vostel::agents
