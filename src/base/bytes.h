#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace vostel {

using Bytes = std::vector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline ByteView as_bytes(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}
inline std::string_view as_text(ByteView bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
inline Bytes to_bytes(ByteView bytes) { return {bytes.begin(), bytes.end()}; }
inline Bytes to_bytes(std::string_view text) { return to_bytes(as_bytes(text)); }
inline void append(Bytes& to, ByteView more) { to.insert(to.end(), more.begin(), more.end()); }

/// Returns the bytes as an array if there are exactly N of them: `from_hex(text).and_then(exactly<32>)`.
template <size_t N>
std::optional<std::array<uint8_t, N>> exactly(ByteView bytes) {
  std::array<uint8_t, N> array;
  if (bytes.size() != N) return std::nullopt;
  std::ranges::copy(bytes, array.begin());
  return array;
}

/// Compares in a time that doesn't depend on where the difference is.
bool equal_in_constant_time(ByteView a, ByteView b);

}  // namespace vostel
