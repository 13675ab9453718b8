#pragma once

#include <boost/url/url.hpp>
#include <string_view>

#include "base/result.h"

namespace vostel::platform {

/// Reads an address like "https://example.org/path?query". People write the same one in many ways, with
/// capitals, blanks at its ends and letters of any script; all of them give the same result here: ASCII, the
/// scheme and the host in small letters, no port that goes without saying, and a path of at least "/".
///
/// Whatever the program sends to, compares or keeps has been through this. The error is the parser's reason.
Result<boost::urls::url> read_web_address(std::string_view text);

}  // namespace vostel::platform
