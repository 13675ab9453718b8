/*
 * Follows a terminal's output and records which of its modes were last switched on or off. read()
 * is a small state machine whose state and collected sequence survive between calls, so a sequence
 * may be split across pieces. At a final character, end_sequence() parses the parameters through
 * modes_in() and stores those that matter. The other methods answer from that record or turn it
 * back into escape sequences.
 */
#include "sessions/terminal/modes.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>

namespace vostel::sessions {
namespace {

constexpr int line_wrap = 7, cursor = 25, bracketed_paste = 2004;
constexpr size_t longest_mode_sequence = 64;  // longer ones switch nothing

/// Whether a mode changes what a terminal shows or sends.
constexpr bool matters(int mode) {
  // Keep these in ascending order, since the binary search relies on it.
  constexpr std::array modes = {1,    5,    6,    7,    9,    25,   47,   1000, 1002, 1003,
                                1004, 1005, 1006, 1015, 1016, 1047, 1049, 2004, 2026};
  return std::ranges::binary_search(modes, mode);
}

}  // namespace

std::vector<int> modes_in(std::string_view sequence) {
  std::vector<int> modes;
  if (!sequence.starts_with('?')) return modes;
  for (const char *at = sequence.data() + 1, *end = sequence.data() + sequence.size(); at < end;) {
    int mode = 0;
    // from_chars stops at the first character that isn't a digit, and the 1 skips that separator:
    // "?1;1049" yields 1, then 1049. An empty parameter before a separator counts as 0.
    at = std::from_chars(at, end, mode).ptr + 1;
    modes.push_back(mode);
  }
  return modes;
}

void TerminalModes::read(ByteView output) {
  constexpr char escape = '\x1b';
  auto text = as_text(output);
  for (size_t at = 0; at < text.size();) {
    // Skips text quickly: all of a terminal's output passes here, and most of it is text.
    if (inside_ == Inside::text && (at = text.find(escape, at)) == text.npos) return;
    char sign = text[at++];
    if (sign == escape) {
      inside_ = Inside::escape;
    } else if (inside_ == Inside::escape) {
      inside_ = sign == '[' ? Inside::sequence : Inside::text;
      sequence_.clear();
      if (sign == 'c') reset();
    } else if (sign >= '@' && sign <= '~') {
      inside_ = Inside::text;
      end_sequence(sign);
    } else if (sequence_.size() < longest_mode_sequence) {
      sequence_ += sign;
    }
  }
}

void TerminalModes::end_sequence(char final) {
  if (final != 'h' && final != 'l') return;
  for (int mode : modes_in(sequence_))
    if (matters(mode)) switched_[mode] = final == 'h';
}

bool TerminalModes::program_runs() const {
  auto paste = switched_.find(bracketed_paste);
  // A missing entry differs from one that is off: until bracketed paste has been switched, it says
  // nothing about a running program.
  return (paste != switched_.end() && !paste->second) || std::ranges::any_of(switched_, [](auto& mode) {
           return mode.second && is_second_screen(mode.first);
         });
}

bool TerminalModes::know_prompts() const { return switched_.contains(bracketed_paste); }

namespace {
std::string set_mode(int mode, bool on) { return fmt::format("\x1b[?{}{}", mode, on ? 'h' : 'l'); }
}  // namespace

std::string TerminalModes::sequences() const {
  std::string text;
  for (auto [mode, on] : switched_) text += set_mode(mode, on);
  return text;
}

std::string TerminalModes::resets() const {
  std::string text;
  // Only modes that differ from their default need a sequence: a hidden cursor (25 off) gives
  // "\x1b[?25h", while 2004 off gives nothing.
  for (auto [mode, on] : switched_)
    if (bool by_default = mode == line_wrap || mode == cursor; on != by_default)
      text += set_mode(mode, by_default);
  return text + "\x1b[!p";  // also resets colors and the like
}

}  // namespace vostel::sessions
