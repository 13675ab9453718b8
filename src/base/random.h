#pragma once

#include <array>
#include <span>
#include <string>

#include "base/bytes.h"

namespace vostel {

/// Random bytes from the operating system. The process ends when it has none: nothing here can go on without.
void fill_random(std::span<uint8_t> bytes);

Bytes random_bytes(size_t count);

/// A name that nobody else has: the prefix and 32 hexadecimal digits.
std::string random_hex(std::string_view prefix = {});

/// What a script prints for us to find again in its output, as "VOSTEL_READY_" and 24 hexadecimal digits. A
/// shell takes it without quotes.
std::string random_marker(std::string_view name);

/// A new id for an entry, a connection or a session: a random UUID.
std::string new_id();

template <size_t N>
std::array<uint8_t, N> random_array() {
  std::array<uint8_t, N> bytes;
  fill_random(bytes);
  return bytes;
}

}  // namespace vostel
