#pragma once

#include <string>

#include "base/bytes.h"

namespace vostel {

bool is_utf8(ByteView bytes);

/// Returns bytes as valid text: replaces invalid UTF-8 by U+FFFD.
std::string valid_text(std::string bytes);

/// The number of characters, as users count them in a password.
size_t count_characters(std::string_view utf8);

/// Whether every character is one of A-Z, a-z, 0-9, "-" and "_".
bool is_url_safe(std::string_view text);

/// The text without white space (as Unicode defines it) at both ends.
std::string_view trimmed(std::string_view text);

/// The letter in lower case if it is one of A-Z, and any other byte as it is.
constexpr char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c; }

/// The text in lower case, for letters of any script and independent of the user's language.
std::string lower_case(std::string_view text);

/// Unicode's compatibility decomposition (NFKD): different encodings of the same text become the same bytes.
std::string decomposed(std::string_view text);

}  // namespace vostel
