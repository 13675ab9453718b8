#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace vostel::agents {

/// Prepares a command, a path or a part of a file for the user. Invisible characters are named, as in
/// "ls⟨U+200B⟩", so that an agent can't hide anything from the user who allows it.
std::string visible_text(std::string_view text);

/// Terminal input, prepared for the user. It has one line, and shows keys as symbols: "ls⏎".
struct VisibleInput {
  std::string text;
  /// Where the symbols of keys begin, as the same characters may also be typed: "^U". Counts UTF-16 units, as
  /// pages do.
  std::vector<uint32_t> keys;
};
VisibleInput visible_input(std::string_view input);

}  // namespace vostel::agents
