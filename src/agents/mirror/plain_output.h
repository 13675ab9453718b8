#pragma once

#include "agents/mirror/escape_reader.h"

namespace vostel::agents {

/// Converts the output of a terminal to plain text: without colors, cursor movements and titles, and with
/// plain line ends. A sequence may continue in the next piece of output.
class PlainOutput {
 public:
  std::string convert(ByteView output);

 private:
  EscapeReader reader_;
};

}  // namespace vostel::agents
