/*
 * Keeps a grid of character cells up to date from parsed terminal output and turns it back into
 * text. EscapeReader calls print(), control(), escape() and sequence(), which change the rows, the
 * cursor, the scroll region and the modes; sequence() hands what it doesn't know to move_by().
 * Rows can be shorter than the screen, so code checks their length before it touches a cell.
 * Between calls the cursor lies inside `height_` and `width_`, and lookups of rows and tab stops
 * rely on that. Numbers from the output are limited before they are used as positions or counts.
 */
#include "agents/mirror/screen.h"

#include <unicode/uchar.h>

#include <algorithm>

namespace vostel::agents {
namespace {

// The early exit below U+0300 also gives a soft hyphen (U+00AD), itself a format character, a cell
// of its own.
bool is_mark(char32_t character) {
  if (character < 0x300) return false;
  auto code = static_cast<UChar32>(character);
  return (U_GET_GC_MASK(code) & (U_GC_MN_MASK | U_GC_ME_MASK | U_GC_CF_MASK)) != 0;
}

// Nothing below U+1100 is wide, so common text skips the lookup. Characters of ambiguous width
// count as narrow.
bool is_wide(char32_t character) {
  if (character < 0x1100) return false;
  auto width = u_getIntPropertyValue(static_cast<UChar32>(character), UCHAR_EAST_ASIAN_WIDTH);
  return width == U_EA_WIDE || width == U_EA_FULLWIDTH;
}

/// The characters that replace "_" to "~" in the line-drawing set.
constexpr std::u32string_view drawings = U" ◆▒␉␌␍␊°±␤␋┘┐┌└┼⎺⎻─⎼⎽├┤┴┬│≤≥π≠£·";

}  // namespace

void Screen::resize(size_t rows, size_t columns) {
  height_ = std::min(rows ? rows : usual_rows, most_rows);
  width_ = std::min(columns ? columns : usual_columns, most_columns);
  for (auto* screen : {&rows_, &other_rows_}) {
    // When the height shrinks, the rows around the cursor stay visible.
    size_t above = screen == &rows_ && cursor_.row >= height_ ? cursor_.row + 1 - height_ : 0;
    screen->erase(screen->begin(), screen->begin() + static_cast<ptrdiff_t>(above));
    // The sum of `passed_` and the cursor's row stays the same, so cursor_line() reports the same
    // number. With the cursor in row 20, a change from 24 to 10 rows drops 11 of them and leaves
    // the cursor in row 9.
    if (screen == &rows_) cursor_.row -= above, passed_ += above;
    screen->resize(height_);
    // Rows aren't wrapped anew, so cells beyond a smaller width are lost.
    for (auto& row : *screen)
      if (row.size() > width_) row.resize(width_);
  }
  // An old `bottom_` beyond the new height would make scroll() run past the end of `rows_`.
  top_ = 0, bottom_ = height_;
  cursor_.column = std::min(cursor_.column, width_ - 1);
  cursor_.wraps = false;
  // Stops beyond a smaller width are kept. Added columns get one at each multiple of 8.
  for (size_t column = tabs_.size(); column < width_; ++column) tabs_.push_back(column % 8 == 0);
}

Screen::Position Screen::cursor() const {
  return {static_cast<uint16_t>(cursor_.row), static_cast<uint16_t>(cursor_.column)};
}

Screen::Line Screen::cursor_line() const {
  return {passed_ + cursor_.row, cursor_.column, shown(rows_[cursor_.row]), takes_pastes_, paste_settings_};
}

Screen::Typed Screen::typed() const {
  // Some shells begin the next row themselves. Full-screen programs fill rows that have nothing in common.
  auto wraps = [&](size_t row) {
    auto& cells = rows_[row];
    return !cells.empty() && (cells.back().wraps || (!alternate_ && cells.size() == width_));
  };
  size_t first = cursor_.row, last = cursor_.row;
  while (first > 0 && wraps(first - 1)) --first;
  while (last + 1 < height_ && wraps(last)) ++last;
  Row before, after;
  // Rows above the cursor's go into `before` whole. The cursor's row and those below it start in
  // `after`, which is split next.
  for (size_t row = first; row <= last; ++row) {
    auto& part = row < cursor_.row ? before : after;
    part.insert(part.end(), rows_[row].begin(), rows_[row].end());
  }
  // With a wrap pending, the cursor still stands on the last character. In 80 columns, 79 + 1 puts
  // that character before the cursor.
  size_t column = cursor_.column + cursor_.wraps;
  // The cursor may stand beyond the written cells. Blanks fill the gap, so that the iterator below
  // stays in range.
  if (after.size() < column) after.resize(column);
  auto cursor = after.begin() + static_cast<ptrdiff_t>(column);
  before.insert(before.end(), after.begin(), cursor);
  after.erase(after.begin(), cursor);
  // Blanks right before the cursor are kept, because they can be part of the input; those at the
  // end are cut.
  return {text_of(before), shown(after)};
}

std::string Screen::text_of(std::span<const Cell> cells) {
  std::string text;
  for (auto& cell : cells) {
    if (cell.character) append_character(text, cell.character);
    if (cell.mark) append_character(text, cell.mark);
  }
  return text;
}

/// Returns the row's text without trailing blanks.
std::string Screen::shown(const Row& row) {
  size_t length = row.size();
  while (length > 0 && row[length - 1].character == ' ' && !row[length - 1].mark) --length;
  return text_of(std::span(row).first(length));
}

std::string Screen::text() const {
  std::string text;
  size_t end = 0;  // of the last row that isn't empty
  for (auto& row : rows_) {
    auto line = shown(row);
    text += line;
    if (!line.empty()) end = text.size();
    text += '\n';
  }
  // `end` was taken before the line feed was added, so rows "a", "", "b" and "" give "a\n\nb".
  text.resize(end);
  return text;
}

void Screen::reset() {
  // The cursor returns to row 0, but its line gets a higher number than any row that was on the
  // screen.
  passed_ += height_;
  rows_.assign(height_, {});
  other_rows_.assign(height_, {});
  cursor_ = saved_[0] = saved_[1] = {};
  top_ = 0, bottom_ = height_;
  tabs_.clear();
  for (size_t column = 0; column < width_; ++column) tabs_.push_back(column % 8 == 0);
  alternate_ = insert_ = newline_ = takes_pastes_ = false;
  autowrap_ = true;
  last_printed_ = 0;
}

// Text

void Screen::print(char32_t character) {
  // "q" is 18 places after "_", so it becomes "─". The active set is chosen by control(), and
  // escape() decides whether it draws lines.
  if (cursor_.drawing[cursor_.set] && character >= '_' && character <= '~')
    character = drawings[character - '_'];
  if (is_mark(character)) {
    // A mark belongs to the character before the cursor, or to the one under it while a wrap is
    // pending. The loop steps from the second half of a wide character to its first.
    size_t column = cursor_.column - (cursor_.column > 0 && !cursor_.wraps);
    while (column > 0 && column < row().size() && !row()[column].character) --column;
    if (column < row().size() && !row()[column].mark) row()[column].mark = character;
    return;
  }
  // On a screen of one column, a wide character has to take one cell: two would never fit, and the
  // row would outgrow `width_`.
  size_t width = is_wide(character) && width_ > 1 ? 2 : 1;
  // A wide character also wraps when only one column is left: 79 + 2 is more than 80.
  if (cursor_.wraps || cursor_.column + width > width_) {
    if (autowrap_) {
      // typed() uses this flag to join the two rows. The row can be empty here if it was erased
      // while the wrap was pending.
      if (!row().empty()) row().back().wraps = true;
      cursor_.column = 0;
      next_row();
    } else {
      cursor_.column = width_ - width;
    }
    cursor_.wraps = false;
  }
  if (insert_) insert_cells(width);
  if (row().size() < cursor_.column + width) row().resize(cursor_.column + width);
  row()[cursor_.column] = {character};
  if (width == 2) row()[cursor_.column + 1] = {0};
  last_printed_ = character;
  cursor_.column += width;
  if (cursor_.column < width_) return;
  // The cursor waits on the last column, so a line of exactly `width_` characters doesn't scroll
  // the screen until another one follows.
  cursor_.column = width_ - 1;
  cursor_.wraps = autowrap_;
}

void Screen::control(char control) {
  switch (control) {
    case '\b':
      cursor_.column -= cursor_.column > 0;
      break;
    case '\t':
      tab(1, true);
      break;
    case '\n':
    case '\v':
    case '\f':
      if (newline_) cursor_.column = 0;
      next_row();
      break;
    case '\r':
      cursor_.column = 0;
      break;
    case 0x0E:
    case 0x0F:
      // This returns instead of breaking, because switching the set doesn't move the cursor and a
      // pending wrap has to last.
      cursor_.set = control == 0x0E;
      return;
    default:
      return;
  }
  cursor_.wraps = false;
}

void Screen::next_row() {
  // Only the last row of the scroll region scrolls. The cursor then keeps its row, and `passed_`
  // makes the line's number grow. Below the region, the cursor just stops at the end of the
  // screen.
  if (cursor_.row + 1 == bottom_)
    scroll(top_, 1, true), ++passed_;
  else if (cursor_.row + 1 < height_)
    ++cursor_.row;
}

// From column 5, one tab forward leads to 8 with the usual stops. Both directions end at the
// screen's edge, so even a count of 9999 costs no more than one pass over the row.
void Screen::tab(size_t count, bool forward) {
  size_t last = width_ - 1;
  for (; count > 0 && cursor_.column != (forward ? last : 0); --count) {
    do cursor_.column += forward ? 1 : -1;
    while (cursor_.column != 0 && cursor_.column != last && !tabs_[cursor_.column]);
  }
}

// Sequences

void Screen::escape(char intermediate, char final) {
  if (intermediate == '(' || intermediate == ')') {
    cursor_.drawing[intermediate == ')'] = final == '0';
    return;
  }
  // Without this, ESC # 8 would be taken for ESC 8 and restore the cursor.
  if (intermediate) return;
  switch (final) {
    case '7':
      saved_[alternate_] = cursor_;
      break;
    case '8':
      cursor_ = saved_[alternate_];
      // The screen may have shrunk since the cursor was saved.
      cursor_.row = std::min(cursor_.row, height_ - 1);
      cursor_.column = std::min(cursor_.column, width_ - 1);
      break;
    case 'D':
      next_row();
      break;
    case 'E':
      cursor_.column = 0;
      next_row();
      break;
    case 'H':
      tabs_[cursor_.column] = true;
      break;
    case 'M':
      // The reverse of next_row(): at the top of the region the text moves down instead of the
      // cursor.
      if (cursor_.row == top_)
        scroll(top_, 1, false);
      else if (cursor_.row > 0)
        --cursor_.row;
      break;
    case 'c':
      reset();
      break;
  }
}

void Screen::sequence(const Sequence& sequence) {
  // This comes before the check for marks, since private modes have the mark "?".
  if (sequence.final == 'h' || sequence.final == 'l') return set_mode(sequence, sequence.final == 'h');
  // A mark or an intermediate character gives the same final one another meaning, so "ESC [ ? r"
  // must not set the scroll region.
  if (sequence.mark || sequence.intermediate) {
    bool selective_erase = sequence.mark == '?' && !sequence.intermediate;
    if (selective_erase && sequence.final == 'J') erase_in_screen(sequence.at(0));
    if (selective_erase && sequence.final == 'K') erase_in_row(sequence.at(0));
    return;
  }
  size_t count = sequence.at(0, 1);
  size_t columns_left = width_ - cursor_.column;
  // Outside the region, rows are neither inserted nor deleted. Below it, `bottom_ - top` in
  // scroll() could wrap around.
  bool scrolls = cursor_.row >= top_ && cursor_.row < bottom_;
  switch (sequence.final) {
    case '@':
      return insert_cells(std::min(count, columns_left));
    case 'P':
      return delete_cells(std::min(count, columns_left));
    case 'X':
      return erase_cells(cursor_.row, cursor_.column, cursor_.column + std::min(count, columns_left));
    case 'J':
      return erase_in_screen(sequence.at(0));
    case 'K':
      return erase_in_row(sequence.at(0));
    case 'L':
      if (scrolls) scroll(cursor_.row, count, false);
      return;
    case 'M':
      if (scrolls) scroll(cursor_.row, count, true);
      return;
    case 'S':
      return scroll(top_, count, true);
    case 'T':
      return scroll(top_, count, false);
    case 'I':
      return tab(count, true);
    case 'Z':
      return tab(count, false);
    case 'b':
      // `last_printed_` is already translated, and line-drawing characters lie outside "_" to "~",
      // so print() doesn't translate it twice.
      if (last_printed_)
        for (count = std::min(count, width_); count > 0; --count) print(last_printed_);
      return;
    case 'g':
      if (sequence.at(0) == 0) tabs_[cursor_.column] = false;
      if (sequence.at(0) == 3) tabs_.assign(tabs_.size(), false);
      return;
    case 'r': {
      // Rows in the sequence count from 1 and include the last, while `bottom_` is exclusive:
      // "5;10" gives 4 and 10, which means rows 4 to 9. A region needs at least two rows;
      // otherwise the old one stays.
      size_t top = sequence.at(0, 1) - 1;
      size_t bottom = std::min<size_t>(sequence.at(1, static_cast<unsigned>(height_)), height_);
      if (top + 1 >= bottom) return;
      top_ = top, bottom_ = bottom;
      return move_to(cursor_.origin ? top_ : 0, 0);
    }
    case 's':
      return escape(0, '7');
    case 'u':
      return escape(0, '8');
    default:
      return move_by(sequence);
  }
}

/// Sequences that only move the cursor.
void Screen::move_by(const Sequence& sequence) {
  size_t count = sequence.at(0, 1);
  auto [row, column] = std::pair(cursor_.row, cursor_.column);
  size_t first = cursor_.origin ? top_ : 0;
  // The region's edges stop the cursor unless it is already past them. With a region of rows 4 to
  // 9 on 24 rows, row 2 can go up to 0 and down to 9, row 12 up to 4 and down to 23.
  size_t highest = row >= top_ ? top_ : 0, lowest = (row < bottom_ ? bottom_ : height_) - 1;
  auto up = [&] { return row - std::min(count, row - highest); };
  auto down = [&] { return std::min(row + count, lowest); };
  switch (sequence.final) {
    case 'A':
      return move_to(up(), column);
    case 'B':
    case 'e':
      return move_to(down(), column);
    case 'C':
    case 'a':
      return move_to(row, column + count);
    case 'D':
      return move_to(row, column - std::min(count, column));
    case 'E':
      return move_to(down(), 0);
    case 'F':
      return move_to(up(), 0);
    case 'G':
    case '`':
      return move_to(row, count - 1);
    case 'd':
      // In origin mode, row 1 of the sequence is the top of the region.
      return move_to(first + count - 1, column);
    case 'H':
    case 'f':
      return move_to(first + count - 1, sequence.at(1, 1) - 1);
  }
}

void Screen::move_to(size_t row, size_t column) {
  // Only the far end is limited here. Callers subtract no more than the position holds, as the
  // values are unsigned.
  cursor_.row = std::min(row, (cursor_.origin ? bottom_ : height_) - 1);
  cursor_.column = std::min(column, width_ - 1);
  cursor_.wraps = false;
}

void Screen::set_mode(const Sequence& sequence, bool on) {
  for (size_t index = 0; index < sequence.count; ++index) {
    unsigned mode = sequence.at(index);
    if (!sequence.mark) {
      if (mode == 4) insert_ = on;
      if (mode == 20) newline_ = on;
    }
    if (sequence.mark != '?') continue;
    switch (mode) {
      case 6:
        cursor_.origin = on;
        move_to(on ? top_ : 0, 0);
        break;
      case 7:
        autowrap_ = on;
        break;
      case 47:
      case 1047:
        // Mode 1047 clears the alternate screen on leaving it, 1049 on entering it, and 47 not at
        // all.
        show_alternate(on, !on && mode == 1047);
        break;
      case 1048:
        escape(0, on ? '7' : '8');
        break;
      case 1049:
        // The slot for the saved cursor depends on `alternate_`, so saving comes before the switch
        // and restoring after it. Both then use the main screen's slot.
        if (on && !alternate_) escape(0, '7');
        show_alternate(on, on);
        if (!on) escape(0, '8');
        break;
      case 2004:
        takes_pastes_ = on;
        // This counts even if the mode was already set, so that cursor_line() differs after each
        // new prompt.
        ++paste_settings_;
        break;
    }
  }
}

void Screen::show_alternate(bool on, bool clear) {
  // On leaving, the alternate rows are cleared while they are still in `rows_`; on entering, only
  // after the swap has put them there.
  if (clear && !on && alternate_) rows_.assign(height_, {});
  if (on != alternate_) std::swap(rows_, other_rows_);
  alternate_ = on;
  if (clear && on) rows_.assign(height_, {});
}

// Changes to what is there

/// Moves the rows from `top` to the end of the scroll region. Rows that move out of it are lost.
void Screen::scroll(size_t top, size_t count, bool up) {
  auto begin = rows_.begin() + static_cast<ptrdiff_t>(top);
  auto end = rows_.begin() + static_cast<ptrdiff_t>(bottom_);
  // A count larger than the region clears all of it. For one row up, the top row rotates to the
  // end and is emptied there, which keeps its memory for reuse.
  auto moved = static_cast<ptrdiff_t>(std::min(count, bottom_ - top));
  if (up) {
    std::rotate(begin, begin + moved, end);
    std::for_each(end - moved, end, [](Row& row) { row.clear(); });
  } else {
    std::rotate(begin, end - moved, end);
    std::for_each(begin, begin + moved, [](Row& row) { row.clear(); });
  }
}

void Screen::erase_cells(size_t row, size_t from, size_t to) {
  auto& cells = rows_[row];
  // Erasing up to the end shortens the row instead of storing blanks. The row may already end
  // before `from`, and must not grow.
  if (to >= cells.size())
    cells.resize(std::min(from, cells.size()));
  else
    std::fill(cells.begin() + static_cast<ptrdiff_t>(from), cells.begin() + static_cast<ptrdiff_t>(to),
              Cell());
}

void Screen::erase_in_row(unsigned part) {
  if (part > 2) return;
  // Part 0 runs from the cursor to the end, 1 from the start through the cursor's own cell, and 2
  // covers the whole row.
  erase_cells(cursor_.row, part == 0 ? cursor_.column : 0, part == 1 ? cursor_.column + 1 : width_);
}

void Screen::erase_in_screen(unsigned part) {
  if (part > 2) return;
  erase_in_row(part);
  // A prompt drawn in the same row after a full erase thus gets a new line number.
  if (part == 2) passed_ += height_;
  if (part != 1)
    for (size_t row = cursor_.row + 1; row < height_; ++row) rows_[row].clear();
  if (part != 0)
    for (size_t row = 0; row < cursor_.row; ++row) rows_[row].clear();
}

void Screen::insert_cells(size_t count) {
  // Behind the last written cell there is nothing to shift.
  if (cursor_.column >= row().size()) return;
  row().insert(row().begin() + static_cast<ptrdiff_t>(cursor_.column), count, Cell());
  if (row().size() > width_) row().resize(width_);
}

void Screen::delete_cells(size_t count) {
  if (cursor_.column >= row().size()) return;
  auto begin = row().begin() + static_cast<ptrdiff_t>(cursor_.column);
  // The cells that become free at the right aren't stored, as missing cells count as blanks.
  row().erase(begin, begin + static_cast<ptrdiff_t>(std::min(count, row().size() - cursor_.column)));
}

}  // namespace vostel::agents
