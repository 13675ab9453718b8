#pragma once

#include <optional>
#include <string>

#include "base/bytes.h"

namespace vostel {

std::string to_hex(ByteView bytes);                    ///< lower case
std::optional<Bytes> from_hex(std::string_view text);  ///< accepts upper and lower case

/// The two alphabets of RFC 4648, each with or without its "=" at the end.
enum class Base64 { standard, standard_unpadded, url, url_unpadded };

std::string to_base64(ByteView bytes, Base64 form = Base64::standard);

/// Strict: accepts only this form's alphabet and padding, no white space, and only zeros in unused bits.
std::optional<Bytes> from_base64(std::string_view text, Base64 form = Base64::standard);

}  // namespace vostel
