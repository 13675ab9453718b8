#pragma once

#include "agents/mirror/character_stream.h"

namespace vostel::agents {

/// Makes plain text of what a terminal prints: without colours, movements of the cursor and titles, with
/// plain line ends. What a piece of output leaves unfinished goes on with the next.
class PlainOutput {
 public:
  std::string convert(ByteView output);

 private:
  enum class Inside { text, escape, sequence, string, string_escape, one_more };
  void take(std::string& text, char32_t character);

  CharacterStream characters_;
  Inside inside_ = Inside::text;
};

}  // namespace vostel::agents
