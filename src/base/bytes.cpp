/*
 * Gathers every differing bit before judging, so only unequal lengths end the comparison early.
 */
#include "base/bytes.h"

namespace vostel {

bool equal_in_constant_time(ByteView a, ByteView b) {
  if (a.size() != b.size()) return false;
  volatile uint8_t difference = 0;
  for (size_t i = 0; i < a.size(); ++i) difference = difference | (a[i] ^ b[i]);
  return difference == 0;
}

}  // namespace vostel
