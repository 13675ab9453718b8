#pragma once

#include <string_view>

namespace vostel {

/// The text of a file that #embed has put into an array.
template <size_t size>
constexpr std::string_view embedded(const char (&file)[size]) {
  return {file, size};
}

}  // namespace vostel
