#pragma once

#include <array>
#include <optional>
#include <ranges>
#include <string_view>

namespace vostel::people {

/// Splits a stored text at its colons. Returns nothing unless it has exactly N parts.
template <size_t N>
std::optional<std::array<std::string_view, N>> parts_of(std::string_view text) {
  std::array<std::string_view, N> parts;
  size_t count = 0;
  for (auto part : std::views::split(text, ':')) {
    if (count == N) return std::nullopt;
    parts[count++] = std::string_view(part);
  }
  if (count != N) return std::nullopt;
  return parts;
}

}  // namespace vostel::people
