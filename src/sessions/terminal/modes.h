#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/bytes.h"

namespace vostel::sessions {

/// The modes that a sequence switches, by what stands between its introducer and its last sign: "?1;1049".
std::vector<int> modes_in(std::string_view sequence);

/// Whether a mode gives a program a screen of its own.
constexpr bool is_second_screen(int mode) { return mode == 47 || mode == 1047 || mode == 1049; }

/// The modes that programs have switched in a terminal: its second screen, the mouse, bracketed paste, and
/// the like. Read from its output, in whatever pieces it comes.
class TerminalModes {
 public:
  void read(ByteView output);

  /// Whether something runs besides the shell: it has the second screen, or the shell, which wants pasted
  /// text in brackets while it waits, has stopped waiting.
  bool program_runs() const;

  /// What brings a fresh terminal into the same modes.
  std::string sequences() const;

  bool operator==(const TerminalModes& other) const { return switched_ == other.switched_; }

 private:
  enum class Inside { text, escape, sequence };
  void end_sequence(char final);
  void reset() { switched_.clear(); }

  Inside inside_ = Inside::text;
  std::string sequence_;          ///< between its introducer and its last sign
  std::map<int, bool> switched_;  ///< by number, in the order in which they are restored
};

}  // namespace vostel::sessions
