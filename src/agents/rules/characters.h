#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vostel::agents {

/// One character of a text: its code point, and its bytes there.
struct Character {
  char32_t code;
  std::string_view bytes;
};

/// The characters of a text; what isn't UTF-8 counts as U+FFFD, byte by byte.
std::vector<Character> characters(std::string_view text);

/// The words between white space of any script.
std::vector<std::string_view> words(std::string_view text);

/// The first `limit` characters, and "…" when there are more.
std::string shortened(std::string_view text, size_t limit);

bool is_white_space(char32_t character);
bool is_combining_mark(char32_t character);

/// U+0000 to U+001F and U+007F to U+009F.
bool is_control(char32_t character);

/// Whether a character leaves no trace, or no trace that tells what it is, where a text is shown. Space, tab
/// and line ends are none of these.
bool is_invisible(char32_t character);

}  // namespace vostel::agents
