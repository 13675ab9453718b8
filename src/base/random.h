#pragma once

#include <array>
#include <span>
#include <string>

#include "base/bytes.h"

namespace vostel {

/// Random bytes from the operating system. Ends the process if the system has none, since nothing is secure
/// without them.
void fill_random(std::span<uint8_t> bytes);

Bytes random_bytes(size_t count);

/// A unique name: the prefix and 32 random hexadecimal digits.
std::string random_hex(std::string_view prefix = {});

/// A marker that a script prints so that we can find it in the output, such as "VOSTEL_READY_" and 24 random
/// hexadecimal digits. It needs no quotes in a shell.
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
