#pragma once

#include <boost/url/url.hpp>
#include <string_view>

#include "base/result.h"

namespace vostel::wire::web {

/// Reads an address like "https://example.org/path?query". Users write the same address in many ways: with
/// capital letters, blanks at the ends, and letters of any script. The result is always the same: ASCII, the
/// scheme and the host in lower case, no default port, and a path of at least "/".
///
/// Use this for every address that the program connects to, compares or stores. The error is the parser's
/// reason.
Result<boost::urls::url> read_web_address(std::string_view text);

}  // namespace vostel::wire::web
