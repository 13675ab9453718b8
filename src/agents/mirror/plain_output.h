#pragma once

#include "agents/mirror/escape_reader.h"

namespace vostel::agents {

/// Makes plain text of what a terminal prints: without colours, movements of the cursor and titles, with
/// plain line ends. What a piece of output leaves unfinished goes on with the next.
class PlainOutput {
 public:
  std::string convert(ByteView output);

 private:
  EscapeReader reader_;
};

}  // namespace vostel::agents
