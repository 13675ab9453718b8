#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace vostel::agents {

/// One character of a text: its code point and its bytes.
struct Character {
  char32_t code;
  std::string_view bytes;
};

/// Splits a text into characters. Each invalid byte counts as U+FFFD.
std::vector<Character> characters(std::string_view text);

/// Splits a text into words, at white space of any script.
std::vector<std::string_view> words(std::string_view text);

/// Returns the first `limit` characters, followed by "…" if there are more.
std::string shortened(std::string_view text, size_t limit);

bool is_white_space(char32_t character);
bool is_combining_mark(char32_t character);

/// U+0000 to U+001F and U+007F to U+009F.
bool is_control(char32_t character);

/// Whether a character is invisible, or can't be recognized, where a text is shown. Space, tab and line ends
/// don't count.
bool is_invisible(char32_t character);

}  // namespace vostel::agents
