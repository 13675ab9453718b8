#pragma once

#include <array>
#include <optional>
#include <ranges>
#include <string_view>

namespace vostel::people {

/// What stands between the colons of a stored text, if it has exactly so many parts.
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
