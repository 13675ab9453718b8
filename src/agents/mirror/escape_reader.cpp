#include "agents/mirror/escape_reader.h"

#include <algorithm>

namespace vostel::agents {

/// Adds a character before the final one of a sequence. Returns false if it isn't allowed there.
bool EscapeReader::add(char c) {
  constexpr unsigned largest = 9999;
  auto& [mark, intermediate, final, numbers, count] = sequence_;
  if (c >= '0' && c <= '9') {
    if (count == 0) count = 1;
    auto& number = numbers[count - 1];
    number = std::min(number * 10 + static_cast<unsigned>(c - '0'), largest);
  } else if (c == ';' || c == ':') {
    if (count == 0) count = 1;
    if (count == numbers.size()) return false;
    ++count;
  } else if (c >= '<') {
    if (count > 0 || mark) return false;
    mark = c;
  } else {
    intermediate = c;
  }
  return true;
}

}  // namespace vostel::agents
