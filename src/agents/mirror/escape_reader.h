#pragma once

#include <array>

#include "agents/mirror/character_stream.h"

namespace vostel::agents {

/// A control sequence: ESC [ and its parameters.
struct Sequence {
  char mark = 0;          ///< before the numbers: "?" for private modes
  char intermediate = 0;  ///< before the last character
  char final = 0;
  std::array<unsigned, 16> numbers{};  ///< 0 where a number is missing
  size_t count = 0;

  unsigned at(size_t index, unsigned otherwise = 0) const {
    return index < count && numbers[index] ? numbers[index] : otherwise;
  }
};

/// Parses the output of a terminal and calls the functions of `Screen`: print(), control(), escape() and
/// sequence(). Titles and other strings for the terminal program are skipped.
class EscapeReader {
 public:
  template <class Screen>
  void read(ByteView output, Screen& screen) {
    characters_.feed(output, [&](char32_t character) { take(character, screen); });
  }

 private:
  enum class Inside { text, escape, sequence, broken_sequence, string, string_escape };

  template <class Screen>
  void take(char32_t c, Screen& screen) {
    // A line end also ends a string. Otherwise, all output after an unterminated string would be hidden.
    if (c == '\n' && (inside_ == Inside::string || inside_ == Inside::string_escape)) inside_ = Inside::text;
    if (inside_ == Inside::string || inside_ == Inside::string_escape) {
      bool ends = c == 0x07 || c == 0x18 || c == 0x1A || (inside_ == Inside::string_escape && c == '\\');
      inside_ = ends ? Inside::text : c == 0x1B ? Inside::string_escape : Inside::string;
    } else if (c == 0x1B) {
      inside_ = Inside::escape;
      intermediate_ = 0;
    } else if (c == 0x18 || c == 0x1A) {
      inside_ = Inside::text;
    } else if (c < 0x20) {
      screen.control(static_cast<char>(c));
    } else if (inside_ == Inside::text) {
      if (c < 0x7F || c > 0x9F) screen.print(c);
    } else if (c >= 0x7F) {
      return;  // not part of any sequence
    } else if (inside_ == Inside::escape) {
      take_escape(static_cast<char>(c), screen);
    } else {
      take_sequence(static_cast<char>(c), screen);
    }
  }

  template <class Screen>
  void take_escape(char c, Screen& screen) {
    if (c < '0') {
      intermediate_ = c;
    } else if (c == '[' && !intermediate_) {
      inside_ = Inside::sequence;
      sequence_ = {};
    } else {
      bool begins_string = !intermediate_ && std::string_view("]PX^_").contains(c);
      inside_ = begins_string ? Inside::string : Inside::text;
      if (!begins_string) screen.escape(intermediate_, c);
    }
  }

  template <class Screen>
  void take_sequence(char c, Screen& screen) {
    if (c >= '@') {
      sequence_.final = c;
      if (inside_ == Inside::sequence) screen.sequence(sequence_);
      inside_ = Inside::text;
    } else if (!add(c)) {
      inside_ = Inside::broken_sequence;
    }
  }

  bool add(char c);

  CharacterStream characters_;
  Inside inside_ = Inside::text;
  char intermediate_ = 0;
  Sequence sequence_;
};

}  // namespace vostel::agents
