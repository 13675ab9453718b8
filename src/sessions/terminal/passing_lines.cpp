#include "sessions/terminal/passing_lines.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "sessions/terminal/modes.h"

namespace vostel::sessions {
namespace {

constexpr uint8_t escape = 0x1b, bell = 0x07;
constexpr size_t longest_sequence = 64;

/// The bytes that only print something, or move the cursor within its line or down. C2 isn't one of them: in
/// UTF-8 it begins the control characters from U+0080 to U+009F, so the next byte decides.
constexpr auto harmless = [] {
  std::array<bool, 256> signs{};
  for (size_t sign = 0x20; sign < signs.size(); ++sign) signs[sign] = sign != 0x7f && sign != 0xc2;
  signs['\0'] = signs['\t'] = signs['\n'] = true;
  return signs;
}();

/// Returns how many bytes at the beginning are certainly harmless. All of a terminal's output passes here,
/// and most of it is text, so the loop is written for the compiler to vectorize.
size_t skip_text(ByteView output) {
  constexpr size_t block = 16;
  size_t skipped = 0;
  for (; output.size() - skipped >= block; skipped += block) {
    uint8_t other = 0;
    for (uint8_t sign : output.subspan(skipped).first<block>())
      other |= uint8_t(uint8_t(sign - 1) < 0x1f) | uint8_t(sign == 0x7f) | uint8_t(sign == 0xc2);
    if (other) break;
  }
  return skipped;
}

constexpr bool is_final(uint8_t sign) { return sign >= 0x40 && sign < 0x7f; }

bool only(std::string_view signs, std::string_view text) {
  return text.find_first_not_of(signs) == text.npos;
}

/// Whether the margins "TOP;BOTTOM" include all rows of the screen.
bool is_whole_screen(std::string_view margins, uint32_t rows) {
  uint32_t top = 0, bottom = 0;
  const char *at = margins.data(), *end = at + margins.size();
  at = std::from_chars(at, end, top).ptr;
  if (at < end && *at == ';') at = std::from_chars(at + 1, end, bottom).ptr;
  return at == end && top <= 1 && (bottom == 0 || bottom >= rows);
}

}  // namespace

PassingLines::Row PassingLines::read(ByteView piece) {
  Row none{piece.size(), piece.size(), 0}, row = in_row_ ? Row{} : none;
  for (size_t at = 0; at < piece.size();) {
    if (inside_ == Inside::text) {
      at += skip_text(piece.subspan(at));
      while (at < piece.size() && harmless[piece[at]]) ++at;
      if (at == piece.size()) break;
    }
    auto what = step(piece[at++]);
    if (what == Step::row_ends) {
      in_row_ = false;
      row = none;
    } else if (what == Step::line_ends && in_row_) {
      row.end = at;
      ++row.count;
    } else if (what == Step::line_ends && !second_screen_ && scrolls_whole_) {
      in_row_ = true;
      row = {at, at, 0};
    }
  }
  return row;
}

PassingLines::Step PassingLines::step(uint8_t sign) {
  if (sign == escape) {
    bool cut_short = inside_ == Inside::escape || inside_ == Inside::charset || inside_ == Inside::sequence;
    inside_ = Inside::escape;
    return cut_short ? Step::row_ends : Step::goes_on;
  }
  switch (inside_) {
    case Inside::line_end:
      inside_ = Inside::text;
      return sign == '\n' ? Step::line_ends : in_text(sign);
    case Inside::two_bytes:
      inside_ = Inside::text;
      return sign >= 0x80 && sign < 0xa0 ? lost() : in_text(sign);
    case Inside::text:
      return in_text(sign);
    case Inside::escape:
      return after_escape(sign);
    case Inside::charset:
      if (sign < '0' || sign >= 0x7f) return lost();
      inside_ = Inside::text;
      return Step::goes_on;
    case Inside::sequence:
      return in_sequence(sign);
    case Inside::title:
      // Other control characters may end or cancel the title. Then the next bell belongs to something else.
      if (sign == bell)
        inside_ = Inside::text;
      else if (!harmless[sign])
        return lost();
      return Step::goes_on;
    case Inside::unknown:
      return Step::goes_on;
  }
  std::unreachable();
}

PassingLines::Step PassingLines::in_text(uint8_t sign) {
  if (sign == '\r') inside_ = Inside::line_end;
  if (sign == 0xc2) inside_ = Inside::two_bytes;
  return inside_ != Inside::text || harmless[sign] ? Step::goes_on : Step::row_ends;
}

PassingLines::Step PassingLines::after_escape(uint8_t sign) {
  sequence_.clear();
  if (sign == '[' || sign == '(') {
    inside_ = sign == '[' ? Inside::sequence : Inside::charset;
    return Step::goes_on;
  }
  if (sign < '0' || sign >= 0x7f || std::string_view("PX^_").contains(char(sign))) return lost();
  inside_ = sign == ']' ? Inside::title : Inside::text;
  if (sign == 'c') {
    second_screen_ = false;
    scrolls_whole_ = true;
  }
  return Step::row_ends;
}

PassingLines::Step PassingLines::in_sequence(uint8_t sign) {
  if (is_final(sign)) {
    inside_ = Inside::text;
    return end_sequence(sign);
  }
  if (sign < 0x20 || sign >= 0x7f || sequence_.size() == longest_sequence) return lost();
  sequence_ += char(sign);
  return Step::goes_on;
}

PassingLines::Step PassingLines::end_sequence(uint8_t final) {
  if (final == 'm' && only("0123456789;:", sequence_)) return Step::goes_on;
  if (final == 'K' && only("012", sequence_)) return Step::goes_on;
  if ((final == 'h' || final == 'l') && std::ranges::any_of(modes_in(sequence_), is_second_screen))
    second_screen_ = final == 'h';
  // The alternate screen has its own margins.
  if (final == 'r' && only("0123456789;:", sequence_) && !second_screen_)
    scrolls_whole_ = is_whole_screen(sequence_, rows_);
  return Step::row_ends;
}

/// Ignores everything until the next escape, which ends any unknown sequence.
PassingLines::Step PassingLines::lost() {
  inside_ = Inside::unknown;
  return Step::row_ends;
}

void Switched::read(ByteView passing_lines) {
  auto text = as_text(passing_lines);
  for (size_t at = 0; (at = text.find(char(escape), at)) != text.npos;) {
    size_t last = at + 2;
    if (text[at + 1] == '[')
      while (!is_final(uint8_t(text[last]))) ++last;
    auto sequence = text.substr(at, last + 1 - at);
    at = last + 1;
    if (sequence.starts_with("\x1b[") && sequence.ends_with('K')) continue;
    if (sequence == "\x1b[m" || sequence == "\x1b[0m")
      std::erase_if(sequences_, [](const std::string& other) { return other.starts_with("\x1b["); });
    else
      std::erase(sequences_, sequence);
    sequences_.emplace_back(sequence);
  }
}

Bytes Switched::take() {
  Bytes all;
  for (auto& sequence : std::exchange(sequences_, {})) append(all, as_bytes(sequence));
  return all;
}

}  // namespace vostel::sessions
