#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/bytes.h"

namespace vostel::sessions {

/// Returns the modes that a control sequence switches. Pass it without its introducer and its final
/// character, such as "?1;1049".
std::vector<int> modes_in(std::string_view sequence);

/// Whether a mode switches to the alternate screen.
constexpr bool is_second_screen(int mode) { return mode == 47 || mode == 1047 || mode == 1049; }

/// The modes that programs have switched in a terminal, such as the alternate screen, mouse reports and
/// bracketed paste. They are read from its output, which may arrive in pieces of any size.
class TerminalModes {
 public:
  void read(ByteView output);

  /// Whether a program runs in the shell: the alternate screen is on, or bracketed paste was turned off.
  /// Shells turn that on while they wait for a command, and off when they run one.
  bool program_runs() const;
  /// Whether the shell uses bracketed paste, as far as it has printed anything.
  bool know_prompts() const;

  /// Returns the sequences that set a new terminal to the same modes.
  std::string sequences() const;
  /// Returns the sequences that set a terminal with these modes back to its defaults.
  std::string resets() const;

  bool operator==(const TerminalModes& other) const { return switched_ == other.switched_; }

 private:
  enum class Inside { text, escape, sequence };
  void end_sequence(char final);
  void reset() { switched_.clear(); }

  Inside inside_ = Inside::text;
  std::string sequence_;          ///< the current one, without its introducer
  std::map<int, bool> switched_;  ///< by number, in the order in which they are restored
};

}  // namespace vostel::sessions
