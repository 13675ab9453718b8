#pragma once

#include <array>
#include <span>

#include "base/bytes.h"

namespace vostel {

/// Random bytes from the operating system. The process ends when it has none: nothing here can go on without.
void fill_random(std::span<uint8_t> bytes);

Bytes random_bytes(size_t count);

template <size_t N>
std::array<uint8_t, N> random_array() {
  std::array<uint8_t, N> bytes;
  fill_random(bytes);
  return bytes;
}

}  // namespace vostel
