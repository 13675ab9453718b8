#pragma once

#include <string>

#include "base/bytes.h"

namespace vostel {

bool is_utf8(ByteView bytes);

/// Bytes from elsewhere as text: what isn't UTF-8 becomes U+FFFD.
std::string valid_text(std::string bytes);

/// Whether every character is one of A-Z, a-z, 0-9, "-" and "_".
bool is_url_safe(std::string_view text);

/// Without the white space of any script at both ends.
std::string_view trimmed(std::string_view text);

/// In small letters, of whatever script; the same in every language.
std::string lower_case(std::string_view text);

/// Unicode's compatibility decomposition (NFKD): what looks like the same text becomes the same bytes.
std::string decomposed(std::string_view text);

}  // namespace vostel
