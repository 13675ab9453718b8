#pragma once

#include "base/bytes.h"

namespace vostel::agents {

/// Decodes UTF-8 that arrives in pieces. Invalid bytes become U+FFFD.
class CharacterStream {
 public:
  /// Calls `use` with every character that is complete.
  template <class Use>
  void feed(ByteView bytes, Use use) {
    for (uint8_t byte : bytes) {
      if (missing_ > 0) {
        if (byte >= lowest_ && byte <= highest_) {
          code_ = (code_ << 6) | (byte & 0x3F);
          lowest_ = 0x80, highest_ = 0xBF;
          if (--missing_ == 0) use(code_);
          continue;
        }
        missing_ = 0;
        use(replacement);
      }
      if (byte < 0x80)
        use(char32_t{byte});
      else if (!begin(byte))
        use(replacement);
    }
  }

 private:
  static constexpr char32_t replacement = 0xFFFD;

  /// Handles the first byte of a longer character. For some first bytes, the second byte has a smaller range,
  /// which excludes overlong encodings, surrogates and values beyond Unicode.
  bool begin(uint8_t byte) {
    if (byte < 0xC2 || byte > 0xF4) return false;
    missing_ = byte < 0xE0 ? 1 : byte < 0xF0 ? 2 : 3;
    code_ = byte & (0x3F >> missing_);
    lowest_ = byte == 0xE0 ? 0xA0 : byte == 0xF0 ? 0x90 : 0x80;
    highest_ = byte == 0xED ? 0x9F : byte == 0xF4 ? 0x8F : 0xBF;
    return true;
  }

  char32_t code_ = 0;
  int missing_ = 0;
  uint8_t lowest_ = 0x80, highest_ = 0xBF;  ///< the range of the next byte
};

/// Adds a character to a text.
void append_character(std::string& text, char32_t character);

}  // namespace vostel::agents
